/*
 * Puts single conditions together with and, or and not, and passes documents that no kill list
 * has. Settings of pools and requests to fetch ahead go down to all operands, while Eval() stops
 * as soon as the result is certain. Operands come as plain pointers and belong to the filter that
 * takes them. Joining and optimizing may replace or delete a filter, so callers go on with the
 * returned pointer alone.
 */
#include "query/filter.h"

#include "query/killed_ids.h"

#include <algorithm>
#include <array>
#include <memory>
#include <optional>

namespace
{
/// Passes what all of its filters pass.
template <typename FILTERS> class AllOf_T : public IVexFilter
{
public:
	void SetMVAStorage ( const uint32_t * pMva, bool bArenaProhibit ) override
	{
		for ( auto & pFilter : m_dFilters )
			pFilter->SetMVAStorage ( pMva, bArenaProhibit );
	}
	void SetStringStorage ( const uint8_t * pStrings ) override
	{
		for ( auto & pFilter : m_dFilters )
			pFilter->SetStringStorage ( pStrings );
	}
	void Prefetch ( const RowTable_c & tRows ) const override
	{
		for ( auto & pFilter : m_dFilters )
			pFilter->Prefetch ( tRows );
	}
	bool ExpectRows ( int64_t iRows ) const override
	{
		bool bTexts = false;
		// All operands must be called even after one said true, since each of them counts its own
		// rows here. Hence |= and no early return.
		for ( auto & pFilter : m_dFilters )
			bTexts |= pFilter->ExpectRows ( iRows );
		return bTexts;
	}
	void PrefetchTexts ( RowList_t dRows ) const override
	{
		for ( auto & pFilter : m_dFilters )
			pFilter->PrefetchTexts ( dRows );
	}
	bool Eval ( const CVexMatch & tMatch ) const override
	{
		// Stops at the first filter that fails, so the later ones are asked for fewer rows. That
		// is why each keeps its own count.
		return std::all_of (
			m_dFilters.begin (), m_dFilters.end (), [&] ( const auto & pFilter ) { return pFilter->Eval ( tMatch ); } );
	}
	bool EvalBlock ( const uint32_t * pMin, const uint32_t * pMax ) const override
	{
		// One operand that can't pass is enough to rule out the block.
		return std::all_of ( m_dFilters.begin (), m_dFilters.end (),
			[&] ( const auto & pFilter ) { return pFilter->EvalBlock ( pMin, pMax ); } );
	}
	// Narrows the run filter by filter, each starting from the first id that the earlier ones
	// left. If one gives 10 to 20 and the next 15 to 30, the result is 15 to 20. If the next gives
	// 25 to 30 instead, that run is taken whole, though the first filter has not been asked about
	// it. This is allowed, because the ids only may pass and nothing before 25 can; Eval() still
	// decides on each.
	IdRun_t GetNextIds ( uint64_t uFrom ) const override
	{
		IdRun_t tCommon = { uFrom, DOCID_MAX };
		for ( auto & pFilter : m_dFilters )
		{
			const IdRun_t tRun = pFilter->GetNextIds ( tCommon.m_uFirst );
			// the earlier ones know nothing of what lies behind theirs
			const bool bBehind = tRun.m_uFirst > tCommon.m_uLast;
			tCommon = { tRun.m_uFirst, bBehind ? tRun.m_uLast : std::min ( tRun.m_uLast, tCommon.m_uLast ) };
		}
		return tCommon;
	}

protected:
	FILTERS m_dFilters;
};

/// A fixed number of operands, which the usual short chains need.
template <int COUNT> class Filter_AndN final : public AllOf_T<std::array<std::unique_ptr<IVexFilter>, COUNT>>
{
public:
	Filter_AndN ( IVexFilter * const ( &dFilters )[COUNT], bool bUsesAttrs )
	{
		this->m_bUsesAttrs = bUsesAttrs;
		for ( int i = 0; i < COUNT; i++ )
			this->m_dFilters[i].reset ( dFilters[i] );
	}
	// The number of operands is fixed, so the last one becomes a pair of itself and the new
	// filter. Joining c to (a, b) gives (a, (b, c)), and joining d then gives (a, ((b, c), d)).
	// The order in which they are asked stays the same.
	IVexFilter * Join ( IVexFilter * pFilter ) override
	{
		auto & pLast = this->m_dFilters.back ();
		pLast.reset ( new Filter_AndN<2> ( { pLast.release (), pFilter }, this->m_bUsesAttrs ) );
		return this;
	}
};
using Filter_And2 = Filter_AndN<2>;
using Filter_And3 = Filter_AndN<3>;

class Filter_And final : public AllOf_T<vex::Vector_T<std::unique_ptr<IVexFilter>>>
{
public:
	// Starts from false, against the default, because Add() can only turn the flag on.
	Filter_And () { m_bUsesAttrs = false; }
	void Add ( IVexFilter * pFilter )
	{
		m_dFilters.Add ( std::unique_ptr<IVexFilter> ( pFilter ) );
		m_bUsesAttrs |= pFilter->m_bUsesAttrs;
	}
	// Swaps the growing list for a fixed array when there are two or three operands; other counts
	// stay as they are.
	IVexFilter * Optimize () override
	{
		const int64_t iFilters = m_dFilters.GetLength ();
		if ( iFilters != 2 && iFilters != 3 )
			return this;
		// Deletes this filter on return, after the new one has been built. The operands live on,
		// since fnTake() releases them from the list before.
		std::unique_ptr<Filter_And> pThis ( this );
		const auto fnTake = [this] ( int i ) { return m_dFilters[i].release (); };
		if ( iFilters == 2 )
			return new Filter_And2 ( { fnTake ( 0 ), fnTake ( 1 ) }, m_bUsesAttrs );
		return new Filter_And3 ( { fnTake ( 0 ), fnTake ( 1 ), fnTake ( 2 ) }, m_bUsesAttrs );
	}
	IVexFilter * Join ( IVexFilter * pFilter ) override
	{
		Add ( pFilter );
		return this;
	}
};

class Filter_Or final : public IVexFilter
{
public:
	Filter_Or ( IVexFilter * pLeft, IVexFilter * pRight ) : m_pLeft ( pLeft ), m_pRight ( pRight ) {}
	void SetMVAStorage ( const uint32_t * pMva, bool bArenaProhibit ) override
	{
		m_pLeft->SetMVAStorage ( pMva, bArenaProhibit );
		m_pRight->SetMVAStorage ( pMva, bArenaProhibit );
	}
	void SetStringStorage ( const uint8_t * pStrings ) override
	{
		m_pLeft->SetStringStorage ( pStrings );
		m_pRight->SetStringStorage ( pStrings );
	}
	IVexFilter * Optimize () override
	{
		// Must be released first: Optimize() may delete the operand, as Filter_And does, and
		// reset() would then delete it a second time.
		m_pLeft.reset ( m_pLeft.release ()->Optimize () );
		m_pRight.reset ( m_pRight.release ()->Optimize () );
		return this;
	}
	void Prefetch ( const RowTable_c & tRows ) const override
	{
		m_pLeft->Prefetch ( tRows );
		m_pRight->Prefetch ( tRows );
	}
	bool ExpectRows ( int64_t iRows ) const override
	{
		// Called ahead of the || below, which could otherwise skip one side and leave its rows
		// uncounted.
		const bool bLeft = m_pLeft->ExpectRows ( iRows );
		return m_pRight->ExpectRows ( iRows ) || bLeft;
	}
	void PrefetchTexts ( RowList_t dRows ) const override
	{
		m_pLeft->PrefetchTexts ( dRows );
		m_pRight->PrefetchTexts ( dRows );
	}
	bool Eval ( const CVexMatch & tMatch ) const override
	{
		return m_pLeft->Eval ( tMatch ) || m_pRight->Eval ( tMatch );
	}
	bool EvalBlock ( const uint32_t * pMin, const uint32_t * pMax ) const override
	{
		// A block is out only when neither side can pass.
		return m_pLeft->EvalBlock ( pMin, pMax ) || m_pRight->EvalBlock ( pMin, pMax );
	}

private:
	std::unique_ptr<IVexFilter> m_pLeft;
	std::unique_ptr<IVexFilter> m_pRight;
};

/// Rules out no block: some row of it may fail the condition.
class Filter_Not final : public IVexFilter
{
public:
	// Turning the operand's EvalBlock() around would lose rows. With a range of 10 to 20 and a
	// block of values from 5 to 15, the operand may pass, yet a row with 5 passes here too. The
	// same holds for GetNextIds(), so both keep the defaults, which rule out nothing.
	explicit Filter_Not ( IVexFilter * pFilter ) : m_pFilter ( pFilter ) { m_bUsesAttrs = pFilter->m_bUsesAttrs; }
	void SetMVAStorage ( const uint32_t * pMva, bool bArenaProhibit ) override
	{
		m_pFilter->SetMVAStorage ( pMva, bArenaProhibit );
	}
	void SetStringStorage ( const uint8_t * pStrings ) override { m_pFilter->SetStringStorage ( pStrings ); }
	void Prefetch ( const RowTable_c & tRows ) const override { m_pFilter->Prefetch ( tRows ); }
	bool ExpectRows ( int64_t iRows ) const override { return m_pFilter->ExpectRows ( iRows ); }
	void PrefetchTexts ( RowList_t dRows ) const override { m_pFilter->PrefetchTexts ( dRows ); }
	bool Eval ( const CVexMatch & tMatch ) const override { return !m_pFilter->Eval ( tMatch ); }

private:
	std::unique_ptr<IVexFilter> m_pFilter;
};

/// For one search, which asks on one thread, or never: rankers that ask nothing else pass whole chunks along the lists.
class Filter_KillList final : public IVexFilter
{
public:
	explicit Filter_KillList ( const vex::Vector_T<KillListTrait_t> & dKillLists ) : m_dKillLists ( dKillLists )
	{
		m_bUsesAttrs = false;
	}
	bool Eval ( const CVexMatch & tMatch ) const override
	{
		// Built by the first question and kept for the rest, so a search that never asks doesn't
		// pay for it. The lists are held by reference and must still be there then.
		if ( !m_tKilled ) [[unlikely]]
			m_tKilled.emplace ( m_dKillLists );
		return !m_tKilled->Has ( tMatch.m_uDocID );
	}

private:
	const vex::Vector_T<KillListTrait_t> & m_dKillLists;
	mutable std::optional<KilledIds_c> m_tKilled;
};
} // namespace

IVexFilter * IVexFilter::Join ( IVexFilter * pFilter )
{
	// This filter goes first and is asked first. The new chain owns both.
	auto * pAnd = new Filter_And;
	pAnd->Add ( this );
	pAnd->Add ( pFilter );
	return pAnd;
}

IVexFilter * vexJoinFilters ( IVexFilter * pFirst, IVexFilter * pSecond )
{
	// With one null the other is returned unchanged, and with both null the result is null.
	if ( !pFirst || !pSecond )
		return pFirst ? pFirst : pSecond;
	return pFirst->Join ( pSecond );
}

IVexFilter * vexCreateFilterAnd ( IVexFilter * pLeft, IVexFilter * pRight )
{
	// Neither may be null here, unlike in vexJoinFilters(): the flags of both are read at once.
	return new Filter_And2 ( { pLeft, pRight }, pLeft->m_bUsesAttrs || pRight->m_bUsesAttrs );
}

IVexFilter * vexCreateFilterOr ( IVexFilter * pLeft, IVexFilter * pRight )
{
	return new Filter_Or ( pLeft, pRight );
}

IVexFilter * vexCreateFilterNot ( IVexFilter * pFilter )
{
	return new Filter_Not ( pFilter );
}

IVexFilter * vexCreateFilter ( const vex::Vector_T<KillListTrait_t> & dKillLists )
{
	return new Filter_KillList ( dKillLists );
}
