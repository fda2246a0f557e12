#include "match/word_readers.h"

#include "match/posting_reader.h"
#include "match/term_nodes.h"

#include <algorithm>

DictWord_t GetDictWord ( const XQKeyword_t & tWord, CVexDict & tDict )
{
	constexpr int MAX_BYTES = 141; // the name of a zone may make a mark longer than any word
	static_assert ( MAX_BYTES + 1 >= VEX_WORD_BUFFER );
	uint8_t sBuffer[MAX_BYTES + 1] = {};
	const std::string_view sWord = tWord.m_sWord.View ().substr ( 0, MAX_BYTES );
	std::ranges::copy ( sWord, sBuffer );
	DictWord_t tDictWord;
	tDictWord.m_uID = tWord.m_bMorphed ? tDict.GetWordIDNonStemmed ( sBuffer ) : tDict.GetWordID ( sBuffer );
	if ( !tWord.m_sWildcard.IsEmpty () && sWord != reinterpret_cast<const char *> ( sBuffer ) )
	{
		// wordforms have made it, and must not change it once more
		std::ranges::copy ( sWord, sBuffer );
		sBuffer[sWord.size ()] = '\0';
		tDictWord.m_uID = tDict.GetWordIDNonStemmed ( sBuffer );
	}
	sBuffer[VEX_MAX_KEYWORD] = '\0';
	tDictWord.m_sText = reinterpret_cast<const char *> ( sBuffer );
	return tDictWord;
}

IVexQword * CreateQueryWord ( const XQKeyword_t & tWord, const IVexQwordSetup & tSetup, CVexDict * pDict )
{
	const DictWord_t tDictWord = GetDictWord ( tWord, *pDict );
	IVexQword * pQword = tSetup.QwordSpawn ( tWord );
	pQword->m_sWord = tWord.m_sWord;
	pQword->m_uWordID = tDictWord.m_uID;
	pQword->m_sDictWord = tDictWord.m_sText;
	pQword->m_bExpanded = tWord.m_bExpanded;
	pQword->m_bMorphed = tWord.m_bMorphed;
	tSetup.QwordSetup ( pQword );
	if ( !tWord.m_sWildcard.IsEmpty () && pQword->m_bHasHitlist )
	{
		// a quorum counts the wildcard for itself, as it does where rare words were merged
		XQKeyword_t tWildcard;
		tWildcard.m_sWord = tWord.m_sWildcard;
		pQword->m_uWordID = GetDictWord ( tWildcard, *pDict ).m_uID;
	}
	pQword->m_fBoost = tWord.m_fBoost;
	pQword->m_iAtomPos = tWord.m_iAtomPos;
	return pQword;
}

ExtTerm_c * CreateMarkTerm ( const char * sMark, const IVexQwordSetup & tSetup )
{
	XQKeyword_t tMark;
	tMark.m_sWord = sMark;
	return new ExtTerm_c ( CreateQueryWord ( tMark, tSetup, tSetup.m_pDict.Ptr () ), tSetup );
}
