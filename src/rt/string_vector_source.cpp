#include "rt/string_vector_source.h"

CVexSource_StringVector::CVexSource_StringVector ( const CVexSchema & tSchema ) : CVexSource_Document ( "$blobvector" )
{
	m_tSchema = tSchema;
	m_iPlainFieldsLength = m_tSchema.GetFieldsCount ();
	m_iMaxHits = 0; // a document's hits come at once
	m_tCurrentDoc.Reset ( m_tSchema.GetRowSize () );
	m_tCurrentDoc.m_pStatic = m_tCurrentDoc.m_pDynamic;
	m_dTexts.Resize ( m_iPlainFieldsLength );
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
		const int64_t iLength = i < dFields.GetLength () ? dFields[i].GetLength () : 0;
		if ( iLength >= INT_MAX )
		{
			vexFail ( sError, "field '%s': text too long", m_tSchema.GetField ( i ).m_sName.cstr () );
			return nullptr;
		}
		m_dTexts[i].Resize ( iLength + 1 );
		if ( iLength )
			memcpy ( m_dTexts[i].Begin (), dFields[i].Begin (), size_t ( iLength ) );
		m_dTexts[i][iLength] = 0;
		m_dFields[i] = m_dTexts[i].Begin ();
		m_dLengths[i] = int ( iLength );
	}
	return IterateDocument ( sError ) ? IterateHits ( sError ) : nullptr;
}
