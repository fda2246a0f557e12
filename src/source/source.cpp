#include "source/source.h"

#include "base/utilities.h"
#include "text/html_stripper.h"

CVexSource::CVexSource ( const char * sName ) : m_tSchema ( sName ) {}
CVexSource::~CVexSource () = default;

void CVexSource::SetTokenizer ( IVexTokenizer * pTokenizer )
{
	m_pTokenizer = CVexRefcountedPtr<IVexTokenizer>::Share ( pTokenizer );
}

void CVexSource::SetDict ( CVexDict * pDict )
{
	m_pDict = CVexRefcountedPtr<CVexDict>::Share ( pDict );
}

void CVexSource::SetFieldFilter ( IVexFieldFilter * pFilter )
{
	m_pFieldFilter = CVexRefcountedPtr<IVexFieldFilter>::Share ( pFilter );
}

void CVexSource::Setup ( const CVexSourceSettings & tSettings )
{
	static_cast<CVexSourceSettings &> ( *this ) = tSettings;
	m_iMinPrefixLen = std::max ( m_iMinPrefixLen, 0 );
	m_iMinInfixLen = std::max ( m_iMinInfixLen, 0 );
	m_iMaxSubstringLen = std::max ( m_iMaxSubstringLen, 0 );
	m_iPhraseBoundaryStep = std::max ( m_iPhraseBoundaryStep, -1 );
	m_iOvershortStep = m_iOvershortStep > 0;
	m_iStopwordStep = m_iStopwordStep > 0;
}

bool CVexSource::SetStripHTML ( const char * sExtractAttrs, const char * sRemoveElements, bool bDetectParagraphs,
	const char * sZones, CVexString & sError )
{
	if ( !m_pHtmlStripper )
		m_pHtmlStripper = std::make_unique<CVexHTMLStripper> ( true );
	return m_pHtmlStripper->Setup ( sExtractAttrs, sRemoveElements, bDetectParagraphs, sZones, sError );
}

bool CVexSource::UpdateSchema ( CVexSchema * pInfo, CVexString & sError )
{
	if ( pInfo->GetFieldsCount () || pInfo->GetAttrsCount () )
		return pInfo->CompareTo ( m_tSchema, sError );
	*pInfo = m_tSchema;
	return true;
}

IVexHits * CVexSource::IterateJoinedHits ( CVexString & )
{
	static IVexHits dNone;
	m_tCurrentDoc.m_uDocID = 0;
	return &dNone;
}

uint64_t CVexSource::VerifyID ( uint64_t uID )
{
	m_iSkippedZeroIds += uID == 0;
	m_iSkippedMaxIds += uID == DOCID_MAX;
	return uID == DOCID_MAX ? 0 : uID;
}

bool CVexSource::SetupMorphFields ( CVexString & sError )
{
	const CVexDictSettings & tSettings = m_pDict->GetSettings ();
	return ParseMorphFields (
		tSettings.m_sMorphology, tSettings.m_sMorphologySkipFields, m_tSchema.GetFields (), m_tMorphFields, sError );
}

bool ParseMorphFields ( const CVexString & sMorphology, const CVexString & sSkipFields,
	const vex::Vector_T<CVexColumnInfo> & dFields, CVexBitvec & tMorphFields, CVexString & sError )
{
	if ( sMorphology.IsEmpty () || sSkipFields.IsEmpty () )
		return true;
	CVexString sNames = sSkipFields;
	sNames.ToLower ();
	vex::Vector_T<CVexString> dNames;
	vexSplit ( dNames, sNames.cstr (), ", \t\n\r" );

	tMorphFields.Init ( int ( dFields.GetLength () ) );
	for ( int i = 0; i < tMorphFields.GetBits (); i++ )
		tMorphFields.SetBit ( i );
	bool bSkipsSome = false;
	for ( const CVexString & sName : dNames )
	{
		if ( sName.IsEmpty () )
			continue;
		const CVexColumnInfo * pField = std::find_if ( dFields.begin (), dFields.end (),
			[&] ( const CVexColumnInfo & tField ) { return tField.m_sName == sName; } );
		if ( pField == dFields.end () )
			return vexFail ( sError, "morphology_skip_fields contains out of schema fields: %s", sName.cstr () );
		tMorphFields.ClearBit ( int ( pField - dFields.begin () ) );
		bSkipsSome = true;
	}
	if ( !bSkipsSome )
		tMorphFields.Init ( 0 );
	return true;
}
