/*
 * Answers two kinds of request about the words of an index: how a text is split into keywords, and
 * which words are similar to a given one. Both functions read all fields before Finish() judges
 * the request, and open the index only if it passes. What the index finds becomes a list of rows,
 * and WordOperations() offers the functions under their request names.
 */
#include "index/keywords.h"
#include "probe/operations.h"
#include "query/suggest.h"

static bool Keywords ( Engine_c & tEngine, Request_c & tRequest, JsonObj_c & tAnswer, CVexString & sError )
{
	const CVexString sName = tRequest.Text ( "index" );
	const CVexString sText = tRequest.Text ( "text" );
	GetKeywordsSettings_t tSettings;
	tSettings.m_bStats = tRequest.Flag ( "stats" );
	tSettings.m_bFoldLemmas = tRequest.Flag ( "fold_lemmas" );
	tSettings.m_bFoldBlended = tRequest.Flag ( "fold_blended" );
	tSettings.m_bFoldWildcards = tRequest.Flag ( "fold_wildcards" );
	tSettings.m_iExpansionLimit = tRequest.Int ( "expansion_limit" );
	ServedIndex_t * pServed = tRequest.Finish ( sError ) ? tEngine.Open ( sName, sError ) : nullptr;
	vex::Vector_T<CVexKeywordInfo> dKeywords;
	// A refused request and an index that can't be opened both leave pServed null, so they end
	// here too.
	if ( !pServed || !pServed->m_pIndex->GetKeywords ( dKeywords, sText.scstr (), tSettings, &sError ) )
		return false;

	JsonObj_c tRows ( true );
	JsonAppender_c tAppender ( tRows.GetRoot () );
	for ( const CVexKeywordInfo & tKeyword : dKeywords )
	{
		// A row is an array, hence the null names: readers know the values by their places, and
		// the order must stay.
		JsonObj_c tRow ( true );
		tRow.AddStr ( nullptr, tKeyword.m_sTokenized );
		tRow.AddStr ( nullptr, tKeyword.m_sNormalized );
		for ( int iNumber : { tKeyword.m_iDocs, tKeyword.m_iHits, tKeyword.m_iQpos } )
			tRow.AddNum ( nullptr, iNumber );
		tAppender.Add ( tRow.Leak () );
	}
	tAnswer.AddItem ( "keywords", tRows );
	return true;
}

static bool Suggest ( Engine_c & tEngine, Request_c & tRequest, JsonObj_c & tAnswer, CVexString & sError )
{
	const CVexString sName = tRequest.Text ( "index" );
	SuggestArgs_t tArgs;
	tArgs.m_sText = tRequest.Text ( "word" );
	// The field's present value serves as the default, so SuggestArgs_t decides what a request
	// leaves out.
	tArgs.m_iLimit = tRequest.Int ( "limit", tArgs.m_iLimit );
	tArgs.m_iMaxEdits = tRequest.Int ( "max_edits", tArgs.m_iMaxEdits );
	tArgs.m_iDeltaLen = tRequest.Int ( "delta_len", tArgs.m_iDeltaLen );
	tArgs.m_iQueueLen = tRequest.Int ( "queue", tArgs.m_iQueueLen );
	tArgs.m_iRejectThr = tRequest.Int ( "reject", tArgs.m_iRejectThr );
	tArgs.m_bNonCharAllowed = tRequest.Flag ( "non_char" );
	ServedIndex_t * pServed = tRequest.Finish ( sError ) ? tEngine.Open ( sName, sError ) : nullptr;
	if ( !pServed )
		return false;

	SuggestResult_t tResult;
	pServed->m_pIndex->GetSuggest ( tArgs, tResult );
	JsonObj_c tRows ( true );
	// No similar word is not an error: the answer then has an empty list.
	for ( const SuggestWord_t & tWord : tResult.m_dMatched )
	{
		JsonObj_c tRow ( true );
		tRow.AddStr ( nullptr, tResult.GetText ( tWord ) );
		tRow.AddNum ( nullptr, tWord.m_iDistance );
		tRow.AddNum ( nullptr, tWord.m_iDocs );
		tRows.AddItem ( tRow );
	}
	tAnswer.AddItem ( "suggestions", tRows );
	return true;
}

std::span<const Operation_t> WordOperations ()
{
	static constexpr Operation_t dOperations[] = {
		{ "keywords", Keywords },
		{ "suggest", Suggest },
	};
	return dOperations;
}
