/*
 * Turns texts in memory into hits, one document at a time. vexCreateTextSource() puts the
 * tokenizer chain, dictionary and filters together. GetHits() then keeps the id and copies of the
 * texts in members, from which the base class takes them through NextDocument() and
 * GetFieldLengths(). One object therefore can't serve two documents at once.
 */
#include "rt/string_vector_source.h"

#include "rt/reconfigure.h"
#include "text/lemmatizer_filter.h"

CVexSource_StringVector::CVexSource_StringVector ( const CVexSchema & tSchema ) : CVexSource_Document ( "$blobvector" )
{
	m_tSchema = tSchema;
	m_iPlainFieldsLength = m_tSchema.GetFieldsCount ();
	m_iMaxHits = 0; // a document's hits come at once
	m_bKnownEncoding = true;
	m_tCurrentDoc.Reset ( m_tSchema.GetRowSize () );
	m_tCurrentDoc.m_pStatic = m_tCurrentDoc.m_pDynamic;
	m_dTexts.Resize ( m_iPlainFieldsLength );
	// One pointer more than there are fields: 3 fields make 4, and the last stays null because
	// GetHits() fills only the first 3.
	m_dFields.Resize ( m_iPlainFieldsLength + 1 );
	m_dFields.Fill ( nullptr );
	m_dLengths.Resize ( m_iPlainFieldsLength );
}

void CVexSource_StringVector::SetupFields ()
{
	const bool bWordDict = m_pDict->GetSettings ().m_bKeywordsDict;
	for ( int i = 0; i < m_tSchema.GetFieldsCount (); i++ )
		m_tSchema.SetFieldWordpart ( i, GetWordpart ( m_tSchema.GetField ( i ).m_sName.cstr (), bWordDict ) );
}

// Knows no end of input: each call gives the document of the latest GetHits() again.
uint8_t ** CVexSource_StringVector::NextDocument ( CVexString & )
{
	m_tCurrentDoc.m_uDocID = m_uDocID;
	return m_dFields.Begin ();
}

const IVexHits * CVexSource_StringVector::GetHits (
	uint64_t uDocID, VecTraits_T<const VecTraits_T<const char>> dFields, CVexString & sError )
{
	m_uDocID = uDocID;
	for ( int i = 0; i < m_iPlainFieldsLength; i++ )
	{
		// Texts beyond the fields of the schema are ignored.
		const int64_t iLength = i < dFields.GetLength () ? dFields[i].GetLength () : 0;
		// Lengths are handed on as int, and the closing zero needs one more byte, so INT_MAX - 1
		// is the longest text.
		if ( iLength >= INT_MAX )
		{
			vexFail ( sError, "field '%s': text too long", m_tSchema.GetField ( i ).m_sName.cstr () );
			return nullptr;
		}
		m_dTexts[i].Resize ( iLength + 1 );
		// Besides sparing memcpy() a null pointer, this keeps dFields[i] from being read when i is
		// past its end.
		if ( iLength )
			memcpy ( m_dTexts[i].Begin (), dFields[i].Begin (), size_t ( iLength ) );
		m_dTexts[i][iLength] = 0;
		// Set anew for each document, since Resize() may have moved the buffer.
		m_dFields[i] = m_dTexts[i].Begin ();
		m_dLengths[i] = int ( iLength );
	}
	return IterateDocument ( sError ) ? IterateHits ( sError ) : nullptr;
}

std::unique_ptr<CVexSource_StringVector> vexCreateTextSource (
	const CVexReconfigureSetup & tSetup, const CVexString & sTokenFilterOptions, CVexString & sError )
{
	const CVexIndexSettings & tSettings = tSetup.m_tSettings;
	CVexRefcountedPtr<IVexTokenizer> pTokenizer ( tSetup.m_pTokenizer->Clone ( VEX_CLONE_INDEX ) );
	// Without a plugin the options are ignored.
	if ( !tSettings.m_sIndexTokenFilter.IsEmpty () )
	{
		pTokenizer = IVexTokenizer::CreatePluginFilter ( pTokenizer.Ptr (), tSettings.m_sIndexTokenFilter, sError );
		if ( !pTokenizer || !pTokenizer->SetFilterSchema ( tSetup.m_tSchema.GetFieldNames (), sError ) )
			return nullptr;
		if ( !sTokenFilterOptions.IsEmpty () && !pTokenizer->SetFilterOptions ( sTokenFilterOptions.cstr (), sError ) )
			return nullptr;
	}
	// Wraps whatever the chain is so far, so lemmas are made from what the plugin lets through.
	// Sentences and zones are switched on after this, on the outermost tokenizer.
	if ( tSettings.m_uLemmatizeAllMask )
		pTokenizer = vexAotCreateFilter (
			pTokenizer.Ptr (), tSetup.m_pDict.Ptr (), tSettings.m_bIndexExactWords, tSettings.m_uLemmatizeAllMask );
	if ( tSettings.m_bIndexSp && !pTokenizer->EnableSentenceIndexing ( sError ) )
		return nullptr;
	if ( !tSettings.m_sIndexZones.IsEmpty () && !pTokenizer->EnableZoneIndexing ( sError ) )
		return nullptr;

	auto pSource = std::make_unique<CVexSource_StringVector> ( tSetup.m_tSchema );
	if ( tSettings.m_bHtmlStrip &&
		 !pSource->SetStripHTML ( tSettings.m_sHtmlIndexAttrs.cstr (), tSettings.m_sHtmlRemoveElements.cstr (),
			 tSettings.m_bIndexSp, tSettings.m_sIndexZones.cstr (), sError ) )
		return nullptr;
	pSource->Setup ( tSettings );
	pSource->SetTokenizer ( pTokenizer.Ptr () );
	pSource->SetDict ( tSetup.m_pDict.Ptr () );
	if ( tSetup.m_pFieldFilter )
	{
		CVexRefcountedPtr<IVexFieldFilter> pFilter ( tSetup.m_pFieldFilter->Clone () );
		pSource->SetFieldFilter ( pFilter.Ptr () );
	}
	// The dictionary has to be set by now, as its settings are read here.
	pSource->SetupFields ();
	return pSource->SetupMorphFields ( sError ) ? std::move ( pSource ) : nullptr;
}
