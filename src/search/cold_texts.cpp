#include "search/cold_texts.h"

#include "base/mapped_memory.h"
#include "base/utf8_text.h"
#include "index/match_sorter.h"
#include "index/packed_attrs.h"
#include "search/index_search.h"

#include <algorithm>
#include <sys/resource.h>
#include <utility>

static void Touch ( const uint8_t * pByte )
{
	static_cast<void> ( *static_cast<const volatile uint8_t *> ( pByte ) );
}

/// How often this thread has waited for a page. Linux leaves out those that another thread was already reading.
static int64_t CountDiskWaits ()
{
	rusage tUsage;
	getrusage ( RUSAGE_THREAD, &tUsage );
	return tUsage.ru_majflt;
}

namespace
{
/// In a pool, behind its length.
struct PooledText_t
{
	const uint8_t * m_pText;
	const uint8_t * m_pPoolEnd;

	auto operator<=> ( const PooledText_t & ) const = default;
	/// That of a damaged one may lie elsewhere.
	const uint8_t * GetEnd () const
	{
		VecTraits_T<const uint8_t> dText;
		return vexGetPoolValue ( { m_pText, m_pPoolEnd - m_pText }, 0, dText ) ? dText.end () : m_pText + 1;
	}
};

/// Reads a byte of some texts, and looks at the clock. mincore() would take longer, and tells whoever doesn't own the
/// files that all is in memory.
class TextFinder_c final : public IVexMatchProcessor
{
public:
	bool m_bCold = false; ///< some come from the disk: the next run collects all
	vex::Vector_T<PooledText_t> m_dTexts;

	TextFinder_c ( VecTraits_T<IVexMatchSorter *> dSorters, VecTraits_T<const ValuePools_t> dPools )
		: m_dSorters ( dSorters ), m_dPools ( dPools )
	{
	}
	void Run ()
	{
		m_bCollect = m_bCold;
		for ( IVexMatchSorter * pSorter : m_dSorters )
		{
			m_dColumns.Resize ( 0 );
			const IVexSchema & tSchema = *pSorter->GetSchema ();
			for ( int i = 0; i < tSchema.GetAttrsCount (); i++ )
				if ( const CVexColumnInfo & tAttr = tSchema.GetAttr ( i );
					 tAttr.m_eAttrType == VEX_ATTR_STRING || tAttr.m_eAttrType == VEX_ATTR_JSON )
					m_dColumns.Add ( tAttr.m_tLocator );
			if ( !m_dColumns.IsEmpty () )
				pSorter->Finalize ( *this, false );
		}
	}
	void Process ( CVexMatch * pMatch ) override
	{
		if ( m_bCollect )
			ForTexts ( *pMatch, [this] ( const PooledText_t & tText ) { m_dTexts.Add ( tText ); } );
		else if ( m_iMatches++ == m_iNextTry )
			Try ( *pMatch );
	}

private:
	static constexpr int64_t DISK_USEC = 50;
	static constexpr int MANY_MATCHES = 1000; ///< no more are kept unless a search asks for it
	const VecTraits_T<IVexMatchSorter *> m_dSorters;
	const VecTraits_T<const ValuePools_t> m_dPools;
	vex::Vector_T<CVexAttrLocator> m_dColumns;
	bool m_bCollect = false;
	int m_iMatches = 0;
	int m_iNextTry = 0;
	int64_t m_iDiskWaits = -1; ///< counted from many matches on

	template <typename FN> void ForTexts ( const CVexMatch & tMatch, FN && fnText ) const
	{
		const VecTraits_T<const uint8_t> dPool = vexPoolsOf ( tMatch, m_dPools ).GetStrings ();
		for ( const CVexAttrLocator & tColumn : m_dColumns )
			if ( const uint32_t uOffset = uint32_t ( tMatch.GetAttr ( tColumn ) );
				 uOffset && uOffset < dPool.GetLength () )
				fnText ( PooledText_t{ dPool.Begin () + uOffset, dPool.end () } );
	}
	[[gnu::noinline]] void Try ( const CVexMatch & tMatch )
	{
		// The clock takes longer than a text, so few of many are tried. It runs for nothing else: sorters may order all
		// matches before the first one comes, and each false alarm costs milliseconds.
		m_iNextTry += std::clamp ( m_iNextTry, 4, 64 );
		// A thread also loses its processor, in one of thousands of tries. So only with many matches its waits are
		// worth counting, which takes a quarter of a small search.
		if ( m_iDiskWaits < 0 && m_iMatches > MANY_MATCHES )
			m_iDiskWaits = CountDiskWaits ();
		const int64_t tmStart = vexMicroTimer ();
		ForTexts ( tMatch, [] ( const PooledText_t & tText ) { Touch ( tText.m_pText ); } );
		m_bCold = vexMicroTimer () - tmStart > DISK_USEC && CountDiskWaits () != m_iDiskWaits;
		if ( m_bCold )
			m_iNextTry = -1;
	}
};
} // namespace

static const uint8_t * PageOf ( const uint8_t * pByte )
{
	return pByte - ( reinterpret_cast<uintptr_t> ( pByte ) & ( vexPageSize () - 1 ) );
}

void vexFetchTexts ( VecTraits_T<IVexMatchSorter *> dSorters, VecTraits_T<const ValuePools_t> dPools )
{
	TextFinder_c tFinder ( dSorters, dPools );
	tFinder.Run ();
	if ( !tFinder.m_bCold )
		return;
	tFinder.Run ();
	vex::Vector_T<PooledText_t> & dTexts = tFinder.m_dTexts;
	dTexts.Uniq (); // in the order of the disk
	// With little memory the system first drops pages that it read ahead and nobody used. So it gets to read few at a
	// time, and these are used.
	static constexpr int64_t TEXTS_AT_ONCE = 64;
	const uintptr_t uPage = vexPageSize ();
	const uint8_t * pAsked = nullptr; // the last page: small texts share one, and to ask takes longer than to copy them
	for ( int64_t iFrom = 0; iFrom < dTexts.GetLength (); iFrom += TEXTS_AT_ONCE )
	{
		const VecTraits_T<const PooledText_t> dSome (
			&dTexts[iFrom], std::min ( dTexts.GetLength () - iFrom, TEXTS_AT_ONCE ) );
		for ( const PooledText_t & tText : dSome )
			if ( const uint8_t * pPage = PageOf ( tText.m_pText ); pPage != std::exchange ( pAsked, pPage ) )
				vexReadAhead ( pPage, 1 );
		// the first page tells how long a text is; on its last one the next text may begin
		for ( int64_t i = 0; i < dSome.GetLength (); i++ )
		{
			const uint8_t * pRest = PageOf ( dSome[i].m_pText ) + uPage;
			const uint8_t * pEnd = dSome[i].GetEnd ();
			if ( i + 1 < dSome.GetLength () )
				pEnd = std::min ( pEnd, PageOf ( dSome[i + 1].m_pText ) );
			else
				pAsked = PageOf ( pEnd - 1 );
			if ( pRest < pEnd )
				vexReadAhead ( pRest, pEnd - pRest );
		}
		for ( const PooledText_t & tText : dSome )
		{
			const uint8_t * pEnd = tText.GetEnd ();
			for ( const uint8_t * pText = tText.m_pText; pText < pEnd; pText += uPage )
				Touch ( pText );
			Touch ( pEnd - 1 );
		}
	}
}
