// What the dictionary of an index tells about words.

#include "plainindex/plain_index.h"
#include "query/suggest.h"

void CVexIndex_VLN::GetSuggest ( const SuggestArgs_t & tArgs, SuggestResult_t & tRes ) const
{
	if ( m_tWordlist.GetBuffer ().IsEmpty () || m_tWordlist.GetCheckpoints ().IsEmpty () )
		return;
	KeywordsBlockReader_c tReader ( {}, m_tWordlist.HasSkiplists () );
	tRes.m_pWordReader = &tReader;
	tRes.m_bHasExactDict = m_tSettings.m_bIndexExactWords;
	vexGetSuggest ( m_tWordlist, m_tWordlist.m_iInfixCodepointBytes, tArgs, tRes );
	tRes.m_pWordReader = nullptr;
}
