/*
 * Creates and implements the filters that test a column of texts. vexCreateStringFilter picks one
 * of two classes: Filter_StringValues_c compares the whole text by collation, Filter_StringTags_c
 * the hashes of its words. Both read texts through GetStr of IFilter_Str, which also counts the
 * reads in m_tAsked; the prefetching methods consult it before they load texts ahead. For columns
 * of type VEX_ATTR_STRING, SetStringStorage has to give the pool first; until then Eval decides
 * without reading the match.
 */
#include "query/string_filters.h"

#include "base/checksum.h"
#include "base/utilities.h"
#include "index/packed_attrs.h"
#include "index/row_table.h"
#include "query/ascending_lists.h"
#include "query/filter_parts.h"
#include "query/text_list.h"

#include <string_view>

namespace
{
// An attribute of type VEX_ATTR_STRING is an offset in the pool, one of another type a pointer to
// the packed text itself.
class IFilter_Str : public IFilter_Attr<>
{
public:
	IFilter_Str ( const CVexAttrLocator & tLocator, EVexAttr eType )
		: IFilter_Attr ( tLocator ),
		  m_eSource ( eType == VEX_ATTR_STRING ? StringSource_e::STATIC : StringSource_e::PACKED )
	{
	}
	void SetStringStorage ( const uint8_t * pStrings ) override { m_pStrings = pStrings; }
	void Prefetch ( const RowTable_c & tRows ) const override
	{
		const int64_t iRows = tRows.GetRows ();
		if ( !m_tAsked.Expect ( iRows ) || !m_pStrings || !IsKnownOfBlocks () )
			return;
		const auto fnPlace = [&] ( int64_t iRow )
		{ return GetRowAttr ( vexRowAttrs ( tRows.GetRow ( iRow ) ), m_tLocator ); };
		// The offsets of the first and last row stand for the whole block, so that the decision
		// costs two reads and not one for each row.
		if ( !vexLieApart ( fnPlace ( 0 ), fnPlace ( iRows - 1 ), iRows, CACHE_LINE ) )
			return;
		for ( int64_t i = 0; i < iRows; i++ )
			__builtin_prefetch ( m_pStrings + fnPlace ( i ) );
	}
	bool ExpectRows ( int64_t iRows ) const override { return m_tAsked.ExpectTexts ( iRows ); }
	void PrefetchTexts ( RowList_t dRows ) const override
	{
		if ( m_tAsked.AreMany () && m_pStrings && m_tAsked.LieApart ( dRows, m_tLocator, CACHE_LINE ) )
			vexPrefetchTexts ( m_pStrings, m_tLocator, dRows, 0 );
	}

protected:
	static constexpr int64_t CACHE_LINE = 64;

	/// A text in the pool of an index is out of reach as long as there is none.
	bool HasStorage () const { return m_pStrings || m_eSource != StringSource_e::STATIC; }
	// HasStorage has to be true, as the offset is added to the pool unchecked. A value of 0 means
	// no text and leaves the pointer null. The view points into the storage and is valid no longer
	// than that.
	std::string_view GetStr ( const CVexMatch & tMatch ) const
	{
		m_tAsked.Count ();
		const uint64_t uValue = tMatch.GetAttr ( m_tLocator );
		const uint8_t * pStr = nullptr;
		if ( uValue )
			pStr = m_eSource == StringSource_e::STATIC ? m_pStrings + uValue : reinterpret_cast<uint8_t *> ( uValue );
		int iLength = 0;
		UnpackString ( pStr, iLength, m_eSource );
		return { reinterpret_cast<const char *> ( pStr ), size_t ( iLength ) };
	}

private:
	const StringSource_e m_eSource;
	const uint8_t * m_pStrings = nullptr;
	AskedRows_c m_tAsked;
};

/// The text is one of the strings, or with bEqual unset none of them.
class Filter_StringValues_c final : public IFilter_Str
{
public:
	Filter_StringValues_c ( const CVexAttrLocator & tLocator, EVexAttr eType, EVexCollation eCollation,
		const vex::Vector_T<CVexString> & dStrings, bool bEqual )
		: IFilter_Str ( tLocator, eType ), m_tStrings ( { dStrings.begin (), dStrings.end () }, CmpFn ( eCollation ) ),
		  m_bEqual ( bEqual )
	{
	}
	bool Eval ( const CVexMatch & tMatch ) const override
	{
		// Without a pool the text equals none of the strings, so only the negated filter passes.
		if ( !HasStorage () )
			return !m_bEqual;
		const std::string_view sText = GetStr ( tMatch );
		return m_tStrings.Has ( reinterpret_cast<const uint8_t *> ( sText.data () ), int ( sText.size () ) ) ==
			   m_bEqual;
	}

private:
	const TextList_c m_tStrings;
	const bool m_bEqual;
};

/// Tags are compared by their hashes.
class Filter_StringTags_c final : public IFilter_Str
{
public:
	Filter_StringTags_c (
		const CVexAttrLocator & tLocator, EVexAttr eType, const vex::Vector_T<CVexString> & dTags, bool bAll )
		: IFilter_Str ( tLocator, eType ), m_bAll ( bAll )
	{
		for ( const CVexString & sTag : dTags )
			m_dTags.Add ( vexFNV64 ( sTag.scstr () ) );
		// std::includes needs sorted lists and counts duplicates: a tag given twice would have to
		// be in the text twice.
		m_dTags.Uniq ();
	}
	bool Eval ( const CVexMatch & tMatch ) const override
	{
		// Each call overwrites the same buffer, so one filter object must not be used by two
		// threads at once.
		m_dMatchTags.Resize ( 0 );
		if ( HasStorage () )
			vexHashTags ( GetStr ( tMatch ), m_dMatchTags );
		if ( m_bAll )
			return std::includes ( m_dMatchTags.begin (), m_dMatchTags.end (), m_dTags.begin (), m_dTags.end () );
		return vexHaveCommonValue ( m_dMatchTags, m_dTags );
	}

private:
	const bool m_bAll;
	vex::Vector_T<uint64_t> m_dTags;
	mutable vex::Vector_T<uint64_t> m_dMatchTags; ///< keeps its room from match to match
};
} // namespace

IVexFilter * vexCreateStringFilter (
	const CVexFilterSettings & tSettings, EVexAttr eType, const CVexAttrLocator & tLocator, EVexCollation eCollation )
{
	const vex::Vector_T<CVexString> & dStrings = tSettings.m_dStrings;
	vex::Vector_T<CVexString> dOne = { dStrings.IsEmpty () || tSettings.m_eType == FILTER_NULL ? "" : dStrings[0] };
	switch ( tSettings.m_eType )
	{
	// m_bIsNull chooses the side: when set, the filter passes the texts that count as null,
	// otherwise all the others.
	case FILTER_NULL: return new Filter_StringValues_c ( tLocator, eType, eCollation, dOne, tSettings.m_bIsNull );
	case FILTER_STRING:
		// A bound that includes its value asks for equality; with neither flag set the filter
		// passes all other texts.
		return new Filter_StringValues_c (
			tLocator, eType, eCollation, dOne, tSettings.m_bHasEqualMin || tSettings.m_bHasEqualMax );
	case FILTER_STRINGLIST:
		if ( tSettings.m_eMvaFunc == MVA_FUNC_NONE )
			return new Filter_StringValues_c ( tLocator, eType, eCollation, dStrings, true );
		if ( tSettings.m_eMvaFunc == MVA_FUNC_ANY || tSettings.m_eMvaFunc == MVA_FUNC_ALL )
			return new Filter_StringTags_c ( tLocator, eType, dStrings, tSettings.m_eMvaFunc == MVA_FUNC_ALL );
		return nullptr;
	default: return nullptr;
	}
}
