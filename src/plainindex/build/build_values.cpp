// The texts, JSON values and multi-value lists of one document. Its row refers to them.

#include "plainindex/build/build_state.h"

#include "base/json/json_parser.h"
#include "base/utf8_text.h"
#include "index/packed_attrs.h"
#include "text/common_settings.h"

#include <strings.h>

// Passes on the lists of the current document for all multi-value attributes. pKept is its row in
// the index being replaced, or null; a kept list goes before the one of the source. Attributes
// that are neither kept nor in the rows of the source get nothing here.
bool IndexBuild_c::CollectMvas ( CVexSource & tSource, const uint32_t * pKept )
{
	uint64_t uDocID = tSource.m_tCurrentDoc.m_uDocID;
	for ( int i = 0; i < m_tMvaAttrs.GetLength (); i++ )
	{
		// i counts the multi-value attributes, and iAttr is the place in the schema. m_tMvas is
		// given i, the schema and the source iAttr.
		int iAttr = m_tMvaAttrs.m_dAttrs[i];
		const CVexColumnInfo & tAttr = m_tSchema.GetAttr ( iAttr );
		if ( pKept && m_tKept.IsKept ( iAttr ) )
		{
			if ( !CollectMva ( uDocID, i, m_tKept.GetMva ( uDocID, GetRowAttr ( pKept, tAttr.m_tLocator ) ) ) )
				return false;
		}
		else if ( HasMvaInRows ( tSource, iAttr ) )
		{
			VexRange_t tRange = tSource.IterateFieldMVAStart ( iAttr );
			// A wide value takes two numbers in the range: a length of 6 is 3 values.
			m_tProgress.m_iAttrs += tRange.m_iLength / ( m_tMvaAttrs.IsWide ( i ) ? 2 : 1 );
			if ( !CollectMva ( uDocID, i, { tSource.m_dDocMva.Begin () + tRange.m_iStart, tRange.m_iLength } ) )
				return false;
		}
	}
	return true;
}

bool IndexBuild_c::CollectMva ( uint64_t uDocID, int iMva, VecTraits_T<const uint32_t> dValues )
{
	bool bWide = m_tMvaAttrs.IsWide ( iMva );
	int iStep = bWide ? 2 : 1;
	// The bound is on i + iStep, so half a wide value at the end is left out, not read past the
	// end.
	for ( int64_t i = 0; i + iStep <= dValues.GetLength (); i += iStep )
	{
		// The low half comes first: 7 and 0 make 7, and two halves of 0xffffffff make -1. A narrow
		// value is widened without a sign.
		int64_t iValue = bWide ? int64_t ( dValues[i] | uint64_t ( dValues[i + 1] ) << 32 ) : int64_t ( dValues[i] );
		if ( !m_tMvas.Add ( { uDocID, iMva, iValue }, m_sError ) )
			return false;
	}
	return true;
}

// Stores one value per string attribute and puts its offset into the row of the document. A kept
// value goes first, then JSON is parsed, and other text is taken as it is.
bool IndexBuild_c::CollectStrings ( CVexSource & tSource, const uint32_t * pKept )
{
	for ( int iAttr : m_dStringAttrs )
	{
		const CVexColumnInfo & tAttr = m_tSchema.GetAttr ( iAttr );
		VecTraits_T<const uint8_t> dValue;
		if ( pKept && m_tKept.IsKept ( iAttr ) )
			dValue = m_tKept.GetString ( GetRowAttr ( pKept, tAttr.m_tLocator ) );
		else if ( tAttr.m_eAttrType == VEX_ATTR_JSON )
		{
			if ( !ParseJson ( tSource, iAttr ) )
				return false;
			// Only refers to m_dJson, which the next JSON attribute overwrites, so the value must
			// be stored within this turn.
			dValue = m_dJson;
		}
		else
		{
			const CVexString & sValue = tSource.m_dDocStrings[iAttr];
			dValue = { reinterpret_cast<const uint8_t *> ( sValue.scstr () ), sValue.Length () };
			if ( dValue.GetLength () > VEX_MAX_POOL_VALUE )
			{
				dValue = { dValue.Begin (), VEX_MAX_POOL_VALUE };
				m_tIndex.m_sLastWarning = "too long string attribute was truncated to 4MB";
			}
		}

		// Stays 0 when the value is empty, as StoreString then leaves it alone.
		uint32_t uOffset = 0;
		if ( !StoreString ( dValue, uOffset ) )
			return false;
		tSource.m_tCurrentDoc.SetAttr ( tAttr.m_tLocator, uOffset );
	}
	return true;
}

/// Database layers write "null" for no value.
static bool IsNull ( const CVexString & sJson )
{
	// The length is checked before the letters, so a word such as "nullable" or a shorter one
	// doesn't match.
	const std::string_view sWord = vexTrimSpaces ( sJson.View () );
	return sWord.size () == 4 && !strncasecmp ( sWord.data (), "null", 4 );
}

/// Leaves nothing for a text that is empty or, unless it fails the index, wrong.
bool IndexBuild_c::ParseJson ( CVexSource & tSource, int iAttr )
{
	m_dJson.Resize ( 0 );
	CVexString & sText = tSource.m_dDocStrings[iAttr];
	if ( sText.IsEmpty () || IsNull ( sText ) )
		return true;

	CVexString sError;
	// The parser gets the text as writable memory, so later code should not count on sText being
	// unchanged.
	bool bParsed = vexJsonParse (
		m_dJson, const_cast<char *> ( sText.cstr () ), g_bJsonAutoconvNumbers, g_bJsonKeynamesToLowercase, sError );
	// half a binary value is no value
	if ( bParsed && m_dJson.GetLength () > VEX_MAX_POOL_VALUE )
		bParsed = vexFail (
			sError, "value too long (%d bytes, %d at most)", int ( m_dJson.GetLength () ), VEX_MAX_POOL_VALUE );
	if ( bParsed )
		return true;

	// Drops what was parsed before the error, or the caller would store it as the value.
	m_dJson.Resize ( 0 );
	CVexString sMessage = vexFormat ( "document %lu, attribute %s: JSON error: %s",
		(unsigned long)tSource.m_tCurrentDoc.m_uDocID, m_tSchema.GetAttr ( iAttr ).m_sName.scstr (), sError.scstr () );
	if ( g_bJsonStrict )
	{
		m_sError = sMessage;
		return false;
	}
	vexWarning ( "%s", sMessage.scstr () );
	return true;
}

// Appends the value with its length ahead of it, and gives back where it starts. An empty value
// takes no space.
bool IndexBuild_c::StoreString ( VecTraits_T<const uint8_t> dValue, uint32_t & uOffset )
{
	if ( dValue.IsEmpty () )
		return true;
	if ( m_tStrings.IsError () )
		return FailStrings ();
	int64_t iPos = m_tStrings.GetPos ();
	// Checks the start alone, since that is what must fit into the 32 bits of a row.
	if ( iPos > int64_t ( UINT32_MAX ) )
		return vexFail ( m_sError, "too many string attributes (current index format allows up to 4 GB)" );
	uOffset = uint32_t ( iPos );
	uint8_t dLength[3];
	m_tStrings.PutBytes ( dLength, vexPackStrlen ( dLength, int ( dValue.GetLength () ) ) );
	m_tStrings.PutBytes ( dValue.Begin (), dValue.GetLength () );
	// If this text makes the block too large, a new block starts at the text itself, so no text is
	// split between blocks. Last() needs a block to exist before the first text.
	if ( m_tStrings.GetPos () - m_dStringBlocks.Last ().m_iStart > MAX_STRING_BLOCK )
		m_dStringBlocks.Add ( { iPos, 0 } );
	m_dStringBlocks.Last ().m_iTexts++;
	return true;
}
