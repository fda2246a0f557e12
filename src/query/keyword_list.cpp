#include "query/keyword_list.h"

#include "query/fulltext/query_tree.h"
#include "text/dictionary/dictionary.h"
#include "text/tokenizer.h"

#include <algorithm>

IVexQueryFilter::IVexQueryFilter () = default;
IVexQueryFilter::~IVexQueryFilter () = default;

void RemoveDictSpecials ( CVexString & sWord )
{
	if ( sWord.IsEmpty () )
		return;
	std::string sText ( sWord.View () );
	if ( sText[0] == 1 )
		sText[0] = '*';
	else if ( sText[0] == 2 )
		sText[0] = '=';
	else if ( const size_t uPair = sText.find ( '\3' ); uPair != std::string::npos )
		sText[uPair] = ' ';
	else
		return;
	sWord = sText.c_str ();
}

static void CopyWord ( uint8_t ( &sWord )[VEX_WORD_BUFFER], const char * sText )
{
	const size_t uLength = strnlen ( sText, VEX_MAX_TOKEN_BYTES );
	memcpy ( sWord, sText, uLength );
	memset ( sWord + uLength, 0, sizeof ( sWord ) - uLength );
}

static int CapCount ( int64_t iCount )
{
	return int ( std::min<int64_t> ( iCount, INT_MAX ) );
}

void IVexQueryFilter::AddExpanded (
	const char * sToken, int iQpos, const ExpansionContext_t & tCtx, vex::Vector_T<CVexKeywordInfo> & dKeywords ) const
{
	IVexWordlist::Args_t tArgs (
		false, tCtx.m_iExpansionLimit, tCtx.m_bHasExactForms, tCtx.m_eHitless, tCtx.m_pIndexData );
	const bool bFound = tCtx.m_pWordlist && vexExpandGetWords ( sToken, tCtx, tArgs );
	if ( !bFound || tArgs.m_dExpanded.IsEmpty () || m_tFoldSettings.m_bFoldWildcards )
	{
		int64_t iDocs = 0;
		int64_t iHits = 0;
		for ( const VexExpanded_t & tWord : tArgs.m_dExpanded )
		{
			iDocs += tWord.m_iDocs;
			iHits += tWord.m_iHits;
		}
		dKeywords.Add ( { sToken, sToken, CapCount ( iDocs ), CapCount ( iHits ), iQpos } );
		return;
	}
	for ( int i = 0; i < tArgs.m_dExpanded.GetLength (); i++ )
	{
		CVexString sWord = tArgs.GetWordExpanded ( i );
		RemoveDictSpecials ( sWord );
		dKeywords.Add ( { sToken, sWord, tArgs.m_dExpanded[i].m_iDocs, tArgs.m_dExpanded[i].m_iHits, iQpos } );
	}
}

void IVexQueryFilter::GetKeywords ( vex::Vector_T<CVexKeywordInfo> & dKeywords, const ExpansionContext_t & tCtx )
{
	int iQpos = 1;
	vex::Vector_T<int> dWildcards;
	// dictionaries of numbers have parts of words as words of their own
	const bool bExpand =
		m_pDict->GetSettings ().m_bKeywordsDict && ( !m_tFoldSettings.m_bFoldWildcards || m_tFoldSettings.m_bStats );
	// the token lies in the tokenizer's memory, and the dictionary changes words in place
	uint8_t sWord[VEX_WORD_BUFFER];
	uint8_t sTokenized[VEX_WORD_BUFFER];
	while ( const uint8_t * sToken = m_pTokenizer->GetToken () )
	{
		const uint8_t * sMultiform = m_pTokenizer->GetTokenizedMultiform ();
		CopyWord ( sWord, reinterpret_cast<const char *> ( sToken ) );
		CopyWord ( sTokenized, reinterpret_cast<const char *> ( sMultiform ? sMultiform : sToken ) );
		const char * sText = reinterpret_cast<const char *> ( sWord );
		if ( bExpand && vexHasExpandableWildcards ( sText ) )
		{
			dWildcards.Add ( iQpos );
			AddExpanded ( sText, iQpos, tCtx, dKeywords );
		}
		else
			AddKeywordStats ( sWord, sTokenized, iQpos, dKeywords );
		if ( !m_pTokenizer->TokenIsBlended () )
			iQpos++;
		else if ( m_tFoldSettings.m_bFoldBlended )
			iQpos += m_pTokenizer->SkipBlended ();
	}
	const int64_t iBefore = dKeywords.GetLength ();
	if ( m_pSettings->m_uLemmatizeAllMask )
		ExpandLemmas ( dWildcards, dKeywords );
	if ( dKeywords.GetLength () != iBefore )
		std::stable_sort ( dKeywords.begin (), dKeywords.end (),
			[] ( const CVexKeywordInfo & a, const CVexKeywordInfo & b ) { return a.m_iQpos < b.m_iQpos; } );
}

void IVexQueryFilter::ExpandLemmas ( const vex::Vector_T<int> & dWildcards, vex::Vector_T<CVexKeywordInfo> & dKeywords )
{
	const int64_t iRows = dKeywords.GetLength ();
	for ( int64_t iRow = 0; iRow < iRows; iRow++ )
	{
		const CVexKeywordInfo tRow = dKeywords[iRow];
		if ( dWildcards.Contains ( tRow.m_iQpos ) )
			continue;
		XQNode_t tNode{ XQLimitSpec_t () };
		XQKeyword_t tKeyword;
		tKeyword.m_sWord = tRow.m_sNormalized;
		tNode.m_dWords.Add ( tKeyword );
		TransformAotFilter ( &tNode, *m_pDict, *m_pSettings );

		uint8_t sTokenized[VEX_WORD_BUFFER];
		CopyWord ( sTokenized, tRow.m_sTokenized.scstr () );
		const int64_t iFirst = dKeywords.GetLength ();
		vex::Vector_T<const XQNode_t *> dNodes = { &tNode };
		for ( int64_t i = 0; i < dNodes.GetLength (); i++ )
		{
			for ( XQNode_t * pChild : dNodes[i]->m_dChildren )
				dNodes.Add ( pChild );
			for ( const XQKeyword_t & tLemma : dNodes[i]->m_dWords )
			{
				uint8_t sWord[VEX_WORD_BUFFER];
				CopyWord ( sWord, tLemma.m_sWord.scstr () );
				AddKeywordStats ( sWord, sTokenized, tRow.m_iQpos, dKeywords );
			}
		}
		if ( dKeywords.GetLength () == iFirst )
			continue;
		if ( !m_tFoldSettings.m_bFoldLemmas )
		{
			dKeywords.RemoveFast ( iRow );
			continue;
		}
		int64_t iBest = iFirst;
		int64_t iDocs = 0;
		int64_t iHits = 0;
		for ( int64_t i = iFirst; i < dKeywords.GetLength (); i++ )
		{
			iBest = dKeywords[i].m_iHits > dKeywords[iBest].m_iHits ? i : iBest;
			iDocs += dKeywords[i].m_iDocs;
			iHits += dKeywords[i].m_iHits;
		}
		dKeywords[iRow].m_sNormalized = dKeywords[iBest].m_sNormalized;
		dKeywords[iRow].m_iDocs = m_tFoldSettings.m_bStats ? CapCount ( iDocs ) : 0;
		dKeywords[iRow].m_iHits = m_tFoldSettings.m_bStats ? CapCount ( iHits ) : 0;
		dKeywords.Resize ( iFirst );
	}
}

void IVexQueryFilter::AddKeywordStats (
	uint8_t * sWord, const uint8_t * sTokenized, int iQpos, vex::Vector_T<CVexKeywordInfo> & dKeywords )
{
	const uint64_t uWordID = m_pDict->GetWordID ( sWord );
	if ( !uWordID )
		return;
	sWord[VEX_MAX_KEYWORD] = '\0';
	const char * sDictWord = reinterpret_cast<const char *> ( sWord );
	CVexString sNormalized = sDictWord;
	RemoveDictSpecials ( sNormalized );
	CVexKeywordInfo tRow = { reinterpret_cast<const char *> ( sTokenized ), sNormalized, 0, 0, iQpos };
	if ( m_tFoldSettings.m_bStats )
		AddCounts ( tRow, sDictWord, sDictWord, uWordID );
	dKeywords.Add ( tRow );
}

void IVexQueryFilter::FillKeywords ( vex::Vector_T<CVexKeywordInfo> & dKeywords )
{
	for ( CVexKeywordInfo & tKeyword : dKeywords )
	{
		uint8_t sWord[VEX_WORD_BUFFER];
		CopyWord ( sWord, tKeyword.m_sTokenized.scstr () );
		const uint64_t uWordID = m_pDict->GetWordID ( sWord );
		sWord[VEX_MAX_KEYWORD] = '\0';
		if ( uWordID )
			AddCounts ( tKeyword, tKeyword.m_sTokenized, reinterpret_cast<const char *> ( sWord ), uWordID );
	}
}
