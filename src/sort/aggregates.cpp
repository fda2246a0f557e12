/*
 * Merges the values of matches into the value of their group. CreateAggregate picks a class by
 * function and column type; its objects keep just locators and flags, and the state lies in the
 * group's match itself. Start prepares the first value, Update adds one more, Finalize divides and
 * rounds, and Ungroup undoes that so that more matches can join. Update therefore needs a group in
 * its running form, and Finalize and Ungroup must take turns, or an average is divided or
 * multiplied twice.
 */
#include "sort/aggregates.h"

#include "index/packed_attrs.h"

#include <cmath>
#include <type_traits>

namespace
{
template <typename T> T GetValue ( const CVexMatch & tMatch, const CVexAttrLocator & tLoc )
{
	// GetAttr hands over the stored bits as a whole number, so a float needs its own getter: the
	// bits of 1.0f would otherwise read as 1065353216.
	if constexpr ( std::is_same_v<T, float> )
		return tMatch.GetAttrFloat ( tLoc );
	else
		return T ( tMatch.GetAttr ( tLoc ) );
}

template <typename T> void SetValue ( CVexMatch & tMatch, const CVexAttrLocator & tLoc, T tValue )
{
	if constexpr ( std::is_same_v<T, float> )
		tMatch.SetAttrFloat ( tLoc, tValue );
	else
		tMatch.SetAttr ( tLoc, uint64_t ( tValue ) );
}

template <typename T> class AggrMinMax_T : public IAggrFunc
{
public:
	AggrMinMax_T ( const CVexAttrLocator & tLoc, bool bMax ) : m_tLoc ( tLoc ), m_bMax ( bMax ) {}
	void Update ( CVexMatch & tGroup, const CVexMatch & tPushed, bool ) const override
	{
		// The comparison runs in T, where the stored bits of a bigint -1 lie below 0; as uint64_t
		// they would be the greatest value.
		const T tOld = GetValue<T> ( tGroup, m_tLoc );
		const T tNew = GetValue<T> ( tPushed, m_tLoc );
		// a number replaces what is none, and never the other way round
		if ( !( m_bMax ? tOld >= tNew : tOld <= tNew ) && tNew == tNew )
			SetValue ( tGroup, m_tLoc, tNew );
	}

private:
	const CVexAttrLocator m_tLoc;
	const bool m_bMax;
};

/// Whole numbers wrap around. An average is cut towards zero.
template <typename T> class AggrSum_T : public IAggrFunc
{
public:
	AggrSum_T ( const CVexAttrLocator & tLoc, const CVexAttrLocator & tLocCount, bool bAvg )
		: m_tLoc ( tLoc ), m_tLocCount ( tLocCount ), m_bAvg ( bAvg )
	{
	}
	void Update ( CVexMatch & tGroup, const CVexMatch & tPushed, bool bGrouped ) const override
	{
		// Adding as uint64_t makes overflow well defined, and in two's complement the same
		// addition serves negative bigints.
		uint64_t uValue = tPushed.GetAttr ( m_tLoc );
		// A group brings its average, which must weigh as much as its matches: an average of 4
		// over 3 matches adds 12.
		if ( m_bAvg && bGrouped )
			uValue *= tPushed.GetAttr ( m_tLocCount );
		tGroup.SetAttr ( m_tLoc, tGroup.GetAttr ( m_tLoc ) + uValue );
	}
	void Ungroup ( CVexMatch & tGroup ) const override
	{
		// Has to run while the count is still the one that Finalize divided by.
		if ( m_bAvg )
			tGroup.SetAttr ( m_tLoc, tGroup.GetAttr ( m_tLoc ) * tGroup.GetAttr ( m_tLocCount ) );
	}
	void Finalize ( CVexMatch & tGroup ) const override
	{
		const int64_t iCount = int64_t ( tGroup.GetAttr ( m_tLocCount ) );
		// A count of 0 leaves the sum undivided. Reading through T gives a bigint its sign back,
		// so a sum of -7 over 2 matches becomes -3.
		if ( m_bAvg && iCount > 0 )
			SetValue<int64_t> ( tGroup, m_tLoc, int64_t ( GetValue<T> ( tGroup, m_tLoc ) ) / iCount );
	}

private:
	const CVexAttrLocator m_tLoc;
	const CVexAttrLocator m_tLocCount;
	const bool m_bAvg;
};

/// Single precision loses small values beside a large sum, so a running sum takes 64 bits if it can.
class AggrFloatSum_t : public IAggrFunc
{
public:
	AggrFloatSum_t ( const CVexAttrLocator & tLoc, const CVexAttrLocator & tLocCount, bool bAvg )
		: m_tLoc ( tLoc ), m_tLocCount ( tLocCount ), m_bAvg ( bAvg ), m_bWide ( tLoc.m_iBitCount == 64 )
	{
	}
	// The value arrives as a float. In a wide column it must become a double before the first
	// Update, or GetRunning would take the float's bits for those of a double.
	void Start ( CVexMatch & tGroup ) const override { SetRunning ( tGroup, tGroup.GetAttrFloat ( m_tLoc ) ); }
	void Update ( CVexMatch & tGroup, const CVexMatch & tPushed, bool bGrouped ) const override
	{
		double fValue = tPushed.GetAttrFloat ( m_tLoc );
		if ( m_bAvg && bGrouped )
			fValue *= double ( tPushed.GetAttr ( m_tLocCount ) );
		SetRunning ( tGroup, GetRunning ( tGroup ) + fValue );
	}
	void Ungroup ( CVexMatch & tGroup ) const override
	{
		// The upper half holds the rest that Finalize left there; value times divisor plus rest is
		// the sum again. The count must not have changed in between.
		const float fRest = std::bit_cast<float> ( uint32_t ( tGroup.GetAttr ( m_tLoc ) >> 32 ) );
		SetRunning ( tGroup, tGroup.GetAttrFloat ( m_tLoc ) * Divisor ( tGroup ) + fRest );
	}
	void Finalize ( CVexMatch & tGroup ) const override
	{
		const double fSum = GetRunning ( tGroup );
		const double fDivisor = Divisor ( tGroup );
		// A wide SUM of 16777217 becomes the float 16777216 with a rest of 1, from which Ungroup
		// gets 16777217 back.
		const float fValue = float ( fSum / fDivisor );
		if ( !m_bWide )
			return tGroup.SetAttrFloat ( m_tLoc, fValue );
		// what rounding takes away stays behind the value, which readers take alone: a group may change its form often
		const float fRest = float ( fSum - fValue * fDivisor );
		// For an infinite sum the rest is infinity minus infinity, a NaN. With 0 instead, Ungroup
		// still yields infinity.
		const uint64_t uRest = std::bit_cast<uint32_t> ( std::isfinite ( fRest ) ? fRest : 0.0f );
		tGroup.SetAttr ( m_tLoc, uRest << 32 | std::bit_cast<uint32_t> ( fValue ) );
	}

private:
	const CVexAttrLocator m_tLoc;
	const CVexAttrLocator m_tLocCount;
	const bool m_bAvg;
	const bool m_bWide;

	// 1 for a SUM, and for an average whose count is 0, so nothing is divided by zero.
	double Divisor ( const CVexMatch & tGroup ) const
	{
		const int64_t iCount = m_bAvg ? int64_t ( tGroup.GetAttr ( m_tLocCount ) ) : 1;
		return iCount ? double ( iCount ) : 1.0;
	}
	double GetRunning ( const CVexMatch & tGroup ) const
	{
		return m_bWide ? std::bit_cast<double> ( tGroup.GetAttr ( m_tLoc ) )
					   : double ( tGroup.GetAttrFloat ( m_tLoc ) );
	}
	void SetRunning ( CVexMatch & tGroup, double fValue ) const
	{
		if ( m_bWide )
			tGroup.SetAttr ( m_tLoc, std::bit_cast<uint64_t> ( fValue ) );
		else
			tGroup.SetAttrFloat ( m_tLoc, float ( fValue ) );
	}
};

/// The texts with commas between them. A text that has grown has its length in 5 bytes, the first of them 0x80, which
/// no other block begins with, and room up to the next power of two: so most texts are added in place.
class AggrConcat_t : public IAggrFunc
{
public:
	explicit AggrConcat_t ( const CVexAttrLocator & tLoc ) : m_tLoc ( tLoc ) {}
	void Update ( CVexMatch & tGroup, const CVexMatch & tPushed, bool ) const override
	{
		const uint8_t * pAdded;
		const int iAdded = Unpack ( tPushed, &pAdded );
		// An empty text adds nothing, not even a comma.
		if ( !iAdded )
			return;
		const uint8_t * pOld;
		const int iOld = Unpack ( tGroup, &pOld );
		uint8_t * pBlock = reinterpret_cast<uint8_t *> ( tGroup.GetAttr ( m_tLoc ) );
		// The group has no text yet, so the added one is packed alone, without a comma.
		if ( !iOld )
		{
			vexDeallocatePacked ( pBlock );
			tGroup.SetAttr ( m_tLoc, reinterpret_cast<uint64_t> ( vexPackPtrAttr ( pAdded, iAdded ) ) );
			return;
		}

		const int64_t iLength = int64_t ( iOld ) + 1 + iAdded;
		// A text that would make the whole too long is left out entirely; a shorter one may still
		// fit later.
		if ( iLength > INT32_MAX - PREFIX )
			return;
		const uint64_t uRoom = std::bit_ceil ( uint64_t ( PREFIX + iLength ) );
		uint8_t * pNew = pBlock;
		// An equal rounded size means that the block has the room already: lengths of 31 and then
		// 42 take 36 and 47 bytes with the prefix, both within 64, so the second text is added in
		// place.
		if ( *pBlock != 0x80 || uRoom != std::bit_ceil ( uint64_t ( PREFIX + iOld ) ) )
		{
			pNew = new uint8_t[uRoom];
			memcpy ( pNew + PREFIX, pOld, iOld );
			tGroup.SetAttr ( m_tLoc, reinterpret_cast<uint64_t> ( pNew ) );
		}
		// Seven bits a byte, the highest first, with 0x80 on all but the last: a length of 300
		// gives 80 80 80 82 2C.
		for ( int i = 0; i < PREFIX; i++ )
			pNew[i] = uint8_t ( ( iLength >> ( 7 * ( PREFIX - 1 - i ) ) & 0x7F ) | ( i < PREFIX - 1 ? 0x80 : 0 ) );
		pNew[PREFIX + iOld] = ',';
		memcpy ( pNew + PREFIX + iOld + 1, pAdded, iAdded );
		// pOld points into the old block, so that may go only after the copy.
		if ( pNew != pBlock )
			vexDeallocatePacked ( pBlock );
	}

private:
	static constexpr int PREFIX = 5;
	const CVexAttrLocator m_tLoc;

	int Unpack ( const CVexMatch & tMatch, const uint8_t ** ppText ) const
	{
		return vexUnpackPtrAttr ( reinterpret_cast<const uint8_t *> ( tMatch.GetAttr ( m_tLoc ) ), ppText );
	}
};
} // namespace

// The object copies both locators, so tCol need not outlive it. The count must be readable for a
// whole-number SUM too, as Finalize fetches it before looking at m_bAvg.
IAggrFunc * CreateAggregate ( const CVexColumnInfo & tCol, const CVexAttrLocator & tLocCount )
{
	const CVexAttrLocator & tLoc = tCol.m_tLocator;
	const EVexAttr eType = tCol.m_eAttrType;
	switch ( tCol.m_eAggrFunc )
	{
	// The type is not checked here: the column has to hold a pointer to a packed block.
	case VEX_AGGR_CAT: return new AggrConcat_t ( tLoc );
	case VEX_AGGR_MIN:
	case VEX_AGGR_MAX:
	{
		const bool bMax = tCol.m_eAggrFunc == VEX_AGGR_MAX;
		if ( eType == VEX_ATTR_INTEGER )
			return new AggrMinMax_T<uint32_t> ( tLoc, bMax );
		if ( eType == VEX_ATTR_BIGINT )
			return new AggrMinMax_T<int64_t> ( tLoc, bMax );
		return eType == VEX_ATTR_FLOAT ? new AggrMinMax_T<float> ( tLoc, bMax ) : nullptr;
	}
	case VEX_AGGR_SUM:
	case VEX_AGGR_AVG:
	{
		const bool bAvg = tCol.m_eAggrFunc == VEX_AGGR_AVG;
		if ( eType == VEX_ATTR_INTEGER )
			return new AggrSum_T<uint32_t> ( tLoc, tLocCount, bAvg );
		if ( eType == VEX_ATTR_BIGINT )
			return new AggrSum_T<int64_t> ( tLoc, tLocCount, bAvg );
		return eType == VEX_ATTR_FLOAT ? new AggrFloatSum_t ( tLoc, tLocCount, bAvg ) : nullptr;
	}
	default: return nullptr;
	}
}
