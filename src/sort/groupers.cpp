/*
 * Derives 64-bit group keys from matches: plain numbers, calendar periods, texts hashed under a
 * collation, several columns mixed together, or the place of a JSON value. The Create functions
 * choose the class and, for texts, the hash as a template argument, so no key has to look at the
 * collation again. Keys come one by one or in batches through KeysFromMatches, and GetGroupby
 * turns a key into the value to show. Pooled texts and JSON values are offsets into the string
 * pool, so SetStringPool has to come before the keys and again when matches come from another
 * pool. CalcDistinctValue does a similar job for distinct counts, without a grouper.
 */
#include "sort/groupers.h"

#include "base/json/bson_reader.h"
#include "index/match_sorter.h"
#include "index/packed_attrs.h"
#include "query/collation.h"
#include "query/local_calendar.h"

#include <cctype>
#include <memory>

namespace
{
/// 0 and -0 are one number with two patterns of bits.
uint64_t WithoutMinusZero ( uint64_t uFloat )
{
	// The argument is the raw 32-bit pattern of a float, in which only the sign bit is set for -0.
	// Other patterns pass unchanged: 1.0 stays 0x3F800000 and is not converted to 1.
	static constexpr uint64_t MINUS_ZERO = 0x80000000;
	return uFloat == MINUS_ZERO ? 0 : uFloat;
}

class CVexGrouperAttr : public CVexGrouper
{
public:
	explicit CVexGrouperAttr ( const CVexAttrLocator & tLoc ) : m_tLocator ( tLoc ) {}
	uint64_t KeyFromValue ( int64_t iValue ) const override { return uint64_t ( iValue ); }
	// Goes through the virtual KeyFromValue, so a subclass that overrides only that method changes
	// the keys of whole matches too. The text grouper relies on this.
	uint64_t KeyFromMatch ( const CVexMatch & tMatch ) const override
	{
		return KeyFromValue ( int64_t ( tMatch.GetAttr ( m_tLocator ) ) );
	}
	CVexAttrLocator GetLocator () const override { return m_tLocator; }
	EVexAttr GetResultType () const override
	{
		return m_tLocator.m_iBitCount <= 32 ? VEX_ATTR_INTEGER : VEX_ATTR_BIGINT;
	}

protected:
	const CVexAttrLocator m_tLocator;
};

class GrouperFloat_c final : public CVexGrouperAttr
{
public:
	using CVexGrouperAttr::CVexGrouperAttr;
	uint64_t KeyFromMatch ( const CVexMatch & tMatch ) const override
	{
		return WithoutMinusZero ( tMatch.GetAttr ( m_tLocator ) );
	}
};

/// The value itself, without another virtual call.
class CVexGrouperValue final : public CVexGrouperAttr
{
public:
	using CVexGrouperAttr::CVexGrouperAttr;
	uint64_t KeyFromMatch ( const CVexMatch & tMatch ) const override { return tMatch.GetAttr ( m_tLocator ); }
	void KeysFromMatches ( VecTraits_T<const CVexMatch> dMatches, uint64_t * pKeys ) const override
	{
		// A full 32-bit static attribute is read straight from its word of the row, which relies
		// on it starting at a word boundary: bit offset 96 is word 3. Narrower, wider and dynamic
		// attributes need GetAttr.
		if ( m_tLocator.m_iBitCount == 32 && !m_tLocator.m_bDynamic )
			for ( const CVexMatch & tMatch : dMatches )
				*pKeys++ = tMatch.m_pStatic[m_tLocator.m_iBitOffset / 32];
		else
			for ( const CVexMatch & tMatch : dMatches )
				*pKeys++ = tMatch.GetAttr ( m_tLocator );
	}
};

bool IsLeapYear ( int iYear )
{
	return iYear % 4 == 0 && ( iYear % 100 != 0 || iYear % 400 == 0 );
}

/// From 0 on.
int DayOfYear ( const CalendarTime_t & tTime )
{
	// Days before each month in a common year; months count from 1. The leap day is added only
	// after February, so 1 March is 59 + 1 - 1 = 59 in 2023 and 60 in 2024.
	static constexpr int dBefore[] = { 0, 31, 59, 90, 120, 151, 181, 212, 243, 273, 304, 334 };
	return dBefore[tTime.m_iMonth - 1] + tTime.m_iDay - 1 + ( tTime.m_iMonth > 2 && IsLeapYear ( tTime.m_iYear ) );
}

/// 0 for Sunday.
int DayOfWeek ( const CalendarTime_t & tTime )
{
	// the calendar repeats after 400 years, a whole number of weeks
	const int iYear = ( tTime.m_iYear % 400 + 400 ) % 400 + 400 - 1;
	// The reduced year lies between 399 and 798, so negative years give no negative remainder. The
	// sum counts one day for each past year and one more for each past leap year. For 1 January
	// 2024 the year is 423, and 1 + 423 + 105 - 4 + 1 + 0 = 526 leaves 1, a Monday.
	return ( 1 + iYear + iYear / 4 - iYear / 100 + iYear / 400 + DayOfYear ( tTime ) ) % 7;
}

class CVexGrouperDate : public CVexGrouperAttr
{
public:
	// The choice between UTC and local time is read once here, so all keys of one grouper follow
	// the same rule even if the setting changes later.
	CVexGrouperDate ( const CVexAttrLocator & tLoc, EVexAttr eType, EVexGroupFunc eFunc )
		: CVexGrouperAttr ( tLoc ), m_bFloat ( eType == VEX_ATTR_FLOAT ), m_eFunc ( eFunc ),
		  m_bUtc ( isGroupingInUtc () )
	{
	}
	uint64_t KeyFromMatch ( const CVexMatch & tMatch ) const override
	{
		// A float timestamp has to become an integer first, since its raw bits are no time. Other
		// types take the path of the base class, which comes back to KeyFromValue below.
		return m_bFloat ? KeyFromValue ( vexFloatToInt64 ( tMatch.GetAttrFloat ( m_tLocator ) ) )
						: CVexGrouperAttr::KeyFromMatch ( tMatch );
	}
	uint64_t KeyFromValue ( int64_t iValue ) const override
	{
		const CalendarTime_t tTime = m_bUtc ? vexUtcTime ( iValue ) : m_tCalendar.GetTime ( iValue );
		return uint64_t ( int64_t ( Key ( tTime ) ) );
	}

private:
	const bool m_bFloat;
	const EVexGroupFunc m_eFunc;
	const bool m_bUtc;
	mutable LocalCalendar_c m_tCalendar;

	int Key ( const CalendarTime_t & tTime ) const
	{
		// Unsigned arithmetic lets the products wrap for very distant years, where a signed
		// overflow would be undefined. 15 March 2024 gives 20240315 by day, 202403 by month and
		// 2024 by year.
		const unsigned uYear = unsigned ( tTime.m_iYear );
		switch ( m_eFunc )
		{
		case VEX_GROUPBY_DAY: return int ( uYear * 10000 + unsigned ( tTime.m_iMonth * 100 + tTime.m_iDay ) );
		case VEX_GROUPBY_MONTH: return int ( uYear * 100 + unsigned ( tTime.m_iMonth ) );
		case VEX_GROUPBY_WEEK:
		{
			// the day of the Sunday that begins the week, which may lie in the year before
			const int iSunday = DayOfYear ( tTime ) + 1 - DayOfWeek ( tTime );
			// Friday, 15 March 2024 is day 74 from 0, so its Sunday is 74 + 1 - 5 = 70 and the key
			// 2024070.
			if ( iSunday > 0 )
				return int ( uYear * 1000 + unsigned ( iSunday ) );
			// A result of 0 or less counts back from the end of the previous year. Wednesday, 3
			// January 2024 gives 2 + 1 - 3 = 0, hence day 365 of 2023 and the key 2023365, the
			// same as for 31 December 2023.
			return int ( ( uYear - 1 ) * 1000 + unsigned ( iSunday + 365 + IsLeapYear ( tTime.m_iYear - 1 ) ) );
		}
		default: return tTime.m_iYear;
		}
	}
};

/// Tells values of all types apart; nothing and null are one.
uint64_t HashDistinctJson ( EVexJsonType eType, const uint8_t * pValue, uint64_t uPrev )
{
	if ( eType == VEX_JSON_END || eType == VEX_JSON_NULL )
		return uPrev;
	int64_t iNumber;
	// Numbers are copied to a local, and a 32-bit one is widened on the way, so 5 hashes the same
	// whether stored in 32 or 64 bits. The load must see the stored type, so the type is changed
	// only afterwards.
	if ( eType == VEX_JSON_INT32 || eType == VEX_JSON_INT64 || eType == VEX_JSON_DOUBLE )
	{
		iNumber = eType == VEX_JSON_INT32 ? vexJsonLoad<int32_t> ( pValue ) : vexJsonLoad<int64_t> ( pValue );
		pValue = reinterpret_cast<const uint8_t *> ( &iNumber );
	}
	if ( eType == VEX_JSON_INT32 )
		eType = VEX_JSON_INT64; // as where it stands in a list beside a large one
	// The type is hashed before the bytes, which keeps the integer 5 apart from the double whose
	// bits are equal to it.
	return vexFNV64 ( pValue, vexJsonNodeSize ( eType, pValue ), vexFNV64 ( &eType, sizeof ( eType ), uPrev ) );
}

class BinaryHash_fn
{
public:
	uint64_t Hash ( const uint8_t * pText, int iLength, uint64_t uPrev ) const
	{
		return vexFNV64 ( pText, iLength, uPrev );
	}
};

class LibcCIHash_fn
{
public:
	uint64_t Hash ( const uint8_t * pText, int iLength, uint64_t uPrev ) const
	{
		for ( int i = 0; i < iLength; i++ )
		{
			// The bytes are unsigned, as tolower requires: a negative char would be outside its
			// domain. The result depends on the process's locale.
			const int iChar = tolower ( pText[i] );
			uPrev = vexFNV64 ( &iChar, 4, uPrev );
		}
		return uPrev;
	}
};

class Utf8CIHash_fn
{
public:
	uint64_t Hash ( const uint8_t * pText, int iLength, uint64_t uPrev ) const
	{
		for ( const uint8_t * pEnd = pText + iLength; pText < pEnd; )
		{
			// Decoding moves pText forward and is the loop's only step. Hashing folded codes
			// instead of bytes lets two spellings match even when their encodings differ in
			// length.
			const int iCode = FoldUtf8GeneralCI ( vexUTF8DecodeWithin ( pText, pEnd ) );
			uPrev = vexFNV64 ( &iCode, 4, uPrev );
		}
		return uPrev;
	}
};

/// Over the form that the process's locale orders by.
class LibcCSHash_fn
{
public:
	// Not const, because it writes to the two buffers; that is why the groupers hold their hash as
	// mutable. Two threads must not take keys from the same grouper at once.
	uint64_t Hash ( const uint8_t * pText, int iLength, uint64_t uPrev )
	{
		// strxfrm needs a terminated string, so the text is copied with a zero behind it. A zero
		// byte within the text ends what is hashed.
		m_dText.Resize ( iLength + 1 );
		memcpy ( m_dText.Begin (), pText, iLength );
		m_dText[iLength] = '\0';
		if ( m_dForm.IsEmpty () )
			m_dForm.Resize ( 1024 );
		size_t uForm = strxfrm ( m_dForm.Begin (), m_dText.Begin (), size_t ( m_dForm.GetLength () ) );
		// strxfrm returns the length without the terminator, and if that does not fit, the
		// buffer's content is unspecified. A form of 1024 bytes in a buffer of 1024 therefore
		// needs 1025 and a second call. The buffer keeps its larger size for later texts.
		if ( uForm >= size_t ( m_dForm.GetLength () ) )
		{
			m_dForm.Resize ( int64_t ( uForm ) + 1 );
			uForm = strxfrm ( m_dForm.Begin (), m_dText.Begin (), size_t ( m_dForm.GetLength () ) );
		}
		return vexFNV64 ( m_dForm.Begin (), int64_t ( uForm ), uPrev );
	}

private:
	vex::Vector_T<char> m_dText;
	vex::Vector_T<char> m_dForm;
};

/// The bytes of a text, whether it lies in the pool of the index or is the match's own.
int GetText ( uint64_t uValue, EVexAttr eType, const uint8_t * pPool, const uint8_t ** ppText )
{
	// Returns 0 without setting *ppText, so callers must test the length before they touch the
	// text. A pooled text is an offset in the low 32 bits, any other a pointer.
	if ( !uValue || ( eType == VEX_ATTR_STRING && !pPool ) )
		return 0;
	return eType == VEX_ATTR_STRING ? vexUnpackStr ( pPool + uint32_t ( uValue ), ppText )
									: vexUnpackPtrAttr ( reinterpret_cast<const uint8_t *> ( uValue ), ppText );
}

template <typename HASH> class CVexGrouperString : public CVexGrouperAttr
{
public:
	CVexGrouperString ( const CVexAttrLocator & tLoc, EVexAttr eType ) : CVexGrouperAttr ( tLoc ), m_eType ( eType ) {}
	uint64_t KeyFromValue ( int64_t iValue ) const override
	{
		const uint8_t * pText;
		const int iLength = GetText ( uint64_t ( iValue ), m_eType, m_pStrings, &pText );
		// No text gets the key 0, not the bare seed.
		return iLength ? m_tHash.Hash ( pText, iLength, VEX_FNV64_SEED ) : 0;
	}
	/// Texts of later matches come from the memory meanwhile.
	void KeysFromMatches ( VecTraits_T<const CVexMatch> dMatches, uint64_t * pKeys ) const override
	{
		constexpr int64_t AHEAD = 16; // measured with groups by a text
		// Only pooled texts can be fetched ahead by offset. With 100 matches, the first 84 rounds
		// fetch for matches 16 to 99; with 16 or fewer, iAhead is not positive and nothing is
		// fetched.
		const int64_t iAhead = m_eType == VEX_ATTR_STRING && m_pStrings ? dMatches.GetLength () - AHEAD : 0;
		for ( int64_t i = 0; i < dMatches.GetLength (); i++ )
		{
			if ( i < iAhead )
				__builtin_prefetch ( m_pStrings + uint32_t ( dMatches[i + AHEAD].GetAttr ( m_tLocator ) ) );
			pKeys[i] = KeyFromValue ( int64_t ( dMatches[i].GetAttr ( m_tLocator ) ) );
		}
	}
	EVexAttr GetResultType () const override { return VEX_ATTR_BIGINT; }
	void SetStringPool ( const uint8_t * pStrings ) override { m_pStrings = pStrings; }
	const uint8_t * GetStringPool () const override { return m_pStrings; }
	bool CanMulti () const override { return false; }

private:
	const EVexAttr m_eType;
	// While this is null, each pooled text counts as empty and gets the key 0.
	const uint8_t * m_pStrings = nullptr;
	mutable HASH m_tHash;
};

template <typename HASH> class CVexGrouperMulti : public CVexGrouper
{
public:
	explicit CVexGrouperMulti ( vex::Vector_T<GroupPart_t> dParts ) : m_dParts ( std::move ( dParts ) ) {}
	uint64_t KeyFromMatch ( const CVexMatch & tMatch ) const override
	{
		// Each part is hashed from a fresh seed and mixed in before the next, so its position
		// counts: ("x", "") and ("", "x") get different keys. HashDistinctJson also separates JSON
		// values by type.
		uint64_t uKey = 0;
		for ( const GroupPart_t & tPart : m_dParts )
			uKey = vexMixKey ( uKey + HashPart<HashDistinctJson> ( tMatch, tPart, VEX_FNV64_SEED ) );
		return uKey;
	}
	/// Nothing stands between the parts, and some have nothing to add: ("x", "") is ("", "x").
	uint64_t GetGroupby ( const CVexMatch & tMatch, uint64_t ) const override
	{
		// Computed anew from the match, since the key cannot be turned back. The hash runs on from
		// part to part, so under a binary collation ("ab", "c") and ("a", "bc") show the same
		// value though their keys differ.
		uint64_t uHash = VEX_FNV64_SEED;
		for ( const GroupPart_t & tPart : m_dParts )
			uHash = HashPart<HashJsonValue> ( tMatch, tPart, uHash );
		return uHash;
	}
	void SetStringPool ( const uint8_t * pStrings ) override
	{
		m_pStrings = pStrings;
		// The expressions read JSON through the pool on their own, so each must learn of a new
		// one; otherwise they would evaluate against the old pool.
		for ( GroupPart_t & tPart : m_dParts )
			if ( tPart.m_pJson )
				tPart.m_pJson->Command ( VEX_EXPR_SET_STRING_POOL, const_cast<uint8_t *> ( pStrings ) );
	}
	const uint8_t * GetStringPool () const override { return m_pStrings; }
	void SetMvaPool ( ExprMvaPool_t tMva ) override
	{
		for ( GroupPart_t & tPart : m_dParts )
			if ( tPart.m_pJson )
				tPart.m_pJson->Command ( VEX_EXPR_SET_MVA_POOL, &tMva );
	}
	bool CanMulti () const override { return false; }

private:
	vex::Vector_T<GroupPart_t> m_dParts;
	const uint8_t * m_pStrings = nullptr;
	mutable HASH m_tHash;

	// HASH_JSON is the one difference between the two callers: keys tell JSON types apart, shown
	// values do not. A part without a value returns uPrev unchanged.
	template <auto HASH_JSON>
	uint64_t HashPart ( const CVexMatch & tMatch, const GroupPart_t & tPart, uint64_t uPrev ) const
	{
		const uint64_t uValue = tMatch.GetAttr ( tPart.m_tLocator );
		if ( tPart.m_eType == VEX_ATTR_STRING || tPart.m_eType == VEX_ATTR_STRINGPTR )
		{
			const uint8_t * pText;
			const int iLength = GetText ( uValue, tPart.m_eType, m_pStrings, &pText );
			return iLength ? m_tHash.Hash ( pText, iLength, uPrev ) : uPrev;
		}
		if ( tPart.m_eType == VEX_ATTR_JSON || tPart.m_eType == VEX_ATTR_JSON_FIELD )
		{
			if ( !uValue || !m_pStrings )
				return uPrev;
			// The type sits in bits 32 to 39 and the offset in the low 32 bits, whether the
			// expression yields them or the attribute already holds them.
			const uint64_t uJson = tPart.m_pJson ? uint64_t ( tPart.m_pJson->Int64Eval ( tMatch ) ) : uValue;
			return HASH_JSON ( EVexJsonType ( uJson >> 32 & 0xFF ), m_pStrings + uint32_t ( uJson ), uPrev );
		}
		// Numbers are hashed as 8 bytes whatever the width of the column.
		const uint64_t uNumber = tPart.m_eType == VEX_ATTR_FLOAT ? WithoutMinusZero ( uValue ) : uValue;
		return vexFNV64 ( &uNumber, 8, uPrev );
	}
};

class CVexGrouperJsonField : public CVexGrouper
{
public:
	CVexGrouperJsonField ( const CVexAttrLocator & tLoc, IVexExpr * pExpr ) : m_tLocator ( tLoc ), m_pExpr ( pExpr ) {}
	uint64_t KeyFromMatch ( const CVexMatch & tMatch ) const override
	{
		return m_pExpr ? uint64_t ( m_pExpr->Int64Eval ( tMatch ) ) : 0;
	}
	/// Values without bytes share the 0.
	uint64_t GetGroupby ( const CVexMatch &, uint64_t uKey ) const override
	{
		// Recognizes the keys that vexKeyOfJsonType makes for these types. The range depends on
		// the numeric order of EVexJsonType, so a type inserted between the two bounds would show
		// 0 as well.
		for ( int iType = VEX_JSON_MIXED_VECTOR; iType <= VEX_JSON_ROOT; iType++ )
			if ( uKey == vexKeyOfJsonType ( EVexJsonType ( iType ) ) )
				return 0;
		return uKey;
	}
	CVexAttrLocator GetLocator () const override { return m_tLocator; }
	void SetStringPool ( const uint8_t * pStrings ) override
	{
		m_pStrings = pStrings;
		if ( m_pExpr )
			m_pExpr->Command ( VEX_EXPR_SET_STRING_POOL, const_cast<uint8_t *> ( pStrings ) );
	}
	const uint8_t * GetStringPool () const override { return m_pStrings; }
	void SetMvaPool ( ExprMvaPool_t tMva ) override
	{
		if ( m_pExpr )
			m_pExpr->Command ( VEX_EXPR_SET_MVA_POOL, &tMva );
	}

private:
	const CVexAttrLocator m_tLocator;
	const uint8_t * m_pStrings = nullptr;
	CVexRefcountedPtr<IVexExpr> m_pExpr;
};

class CVexGrouperOne : public CVexGrouper
{
public:
	// A constant key puts all matches into one group.
	uint64_t KeyFromMatch ( const CVexMatch & ) const override { return 1; }
	EVexAttr GetResultType () const override { return VEX_ATTR_INTEGER; }
};

/// Calls fnCreate.operator()<HASH> () with what fits the collation.
template <typename CREATE> CVexGrouper * WithHash ( EVexCollation eCollation, CREATE && fnCreate )
{
	switch ( eCollation )
	{
	case VEX_COLLATION_UTF8_GENERAL_CI: return fnCreate.template operator()<Utf8CIHash_fn> ();
	case VEX_COLLATION_LIBC_CI: return fnCreate.template operator()<LibcCIHash_fn> ();
	case VEX_COLLATION_LIBC_CS: return fnCreate.template operator()<LibcCSHash_fn> ();
	// Any other collation compares bytes.
	default: return fnCreate.template operator()<BinaryHash_fn> ();
	}
}
} // namespace

CVexGrouper * CreateGrouperAttr ( const CVexAttrLocator & tLoc, EVexAttr eType )
{
	if ( eType == VEX_ATTR_FLOAT )
		return new GrouperFloat_c ( tLoc );
	return new CVexGrouperValue ( tLoc );
}

CVexGrouper * CreateGrouperDate ( const CVexAttrLocator & tLoc, EVexAttr eType, EVexGroupFunc eFunc )
{
	return new CVexGrouperDate ( tLoc, eType, eFunc );
}

CVexGrouper * CreateGrouperString ( const CVexAttrLocator & tLoc, EVexAttr eType, EVexCollation eCollation )
{
	return WithHash (
		eCollation, [&]<typename HASH> () -> CVexGrouper * { return new CVexGrouperString<HASH> ( tLoc, eType ); } );
}

CVexGrouper * CreateGrouperMulti ( vex::Vector_T<GroupPart_t> dParts, EVexCollation eCollation )
{
	// The lambda holds dParts by reference and moves it away, which works because WithHash calls
	// it exactly once.
	return WithHash ( eCollation,
		[&]<typename HASH> () -> CVexGrouper * { return new CVexGrouperMulti<HASH> ( std::move ( dParts ) ); } );
}

CVexGrouper * CreateGrouperJson ( const CVexAttrLocator & tLoc, IVexExpr * pExpr )
{
	return new CVexGrouperJsonField ( tLoc, pExpr );
}

CVexGrouper * CreateGrouperOne ()
{
	return new CVexGrouperOne;
}

template <typename T> static uint64_t HashNumber ( const uint8_t * pValue, uint64_t uPrev )
{
	const T tValue = vexJsonLoad<T> ( pValue );
	return vexFNV64 ( &tValue, sizeof ( tValue ), uPrev );
}

uint64_t HashJsonValue ( EVexJsonType eType, const uint8_t * pValue, uint64_t uPrev )
{
	// The type is not hashed, and integers keep their stored width: 5 in 32 bits hashes 4 bytes
	// and differs from 5 in 64 bits, unlike in HashDistinctJson. A double is read as int64_t just
	// to hash its bits.
	switch ( eType )
	{
	case VEX_JSON_INT32: return HashNumber<int32_t> ( pValue, uPrev );
	case VEX_JSON_INT64:
	case VEX_JSON_DOUBLE: return HashNumber<int64_t> ( pValue, uPrev );
	case VEX_JSON_STRING:
	{
		// Unpacking the length also moves pValue on to the first byte of the text.
		const uint32_t uLength = vexJsonUnpackInt ( &pValue );
		return vexFNV64 ( pValue, uLength, uPrev );
	}
	default: return uPrev;
	}
}

static uint64_t HashBytes ( const void * pData, int64_t iLength )
{
	return iLength ? vexFNV64 ( pData, iLength, VEX_FNV64_SEED ) : 0;
}

int64_t CalcDistinctValue (
	const CVexMatch & tMatch, const CVexAttrLocator & tLoc, EVexAttr eType, const RowPools_t & tPools )
{
	const uint64_t uValue = tMatch.GetAttr ( tLoc );
	// Numbers are returned as they are, so a 0 here is a real value, while for other types 0
	// stands for nothing or empty.
	if ( vexIsNumberAttr ( eType ) )
		return int64_t ( eType == VEX_ATTR_FLOAT ? WithoutMinusZero ( uValue ) : uValue );
	if ( !uValue )
		return 0;

	const uint8_t * pData = nullptr;
	switch ( eType )
	{
	case VEX_ATTR_UINT32SET:
	case VEX_ATTR_INT64SET:
	{
		// The length word counts 32-bit words for both kinds of list, so two 64-bit values make 4
		// words, or 16 bytes. An empty list gives 0, like a missing one.
		const uint32_t * pList = tPools.GetList ( tMatch, tLoc );
		return pList ? int64_t ( HashBytes ( pList + 1, int64_t ( *pList ) * int64_t ( sizeof ( *pList ) ) ) ) : 0;
	}
	case VEX_ATTR_JSON_FIELD:
		// Starting from 0 instead of the seed makes a JSON null come out as 0, the same as no
		// value.
		return tPools.m_pStrings ? int64_t ( HashDistinctJson ( EVexJsonType ( uValue >> 32 & 0xFF ),
									   tPools.m_pStrings + uint32_t ( uValue ), 0 ) )
								 : 0;
	case VEX_ATTR_JSON_FIELD_PTR:
		// the type, then the value
		if ( !vexUnpackPtrAttr ( reinterpret_cast<const uint8_t *> ( uValue ), &pData ) )
			return 0;
		return int64_t ( HashDistinctJson ( EVexJsonType ( *pData ), pData + 1, 0 ) );
	default:
	{
		// A whole JSON attribute is hashed as the packed bytes it has in the pool. No collation
		// applies to texts here: "a" and "A" count as two values even where grouping joins them.
		const int iLength =
			GetText ( uValue, eType == VEX_ATTR_JSON ? VEX_ATTR_STRING : eType, tPools.m_pStrings, &pData );
		return int64_t ( HashBytes ( pData, iLength ) );
	}
	}
}
