// Operations of a plain index that this version does not have. Each ends the program: a made-up result would pass for a
// real one.

#include "plainindex/plain_index.h"

[[noreturn]] static void DieUnbuilt ( const char * sOperation )
{
	vexDie ( "CVexIndex_VLN::%s is not available in this version", sOperation );
}

bool CVexIndex_VLN::FillKeywords ( vex::Vector_T<CVexKeywordInfo> & ) const
{
	DieUnbuilt ( "FillKeywords" );
}
bool CVexIndex_VLN::EarlyReject ( CVexQueryContext *, CVexMatch & ) const
{
	DieUnbuilt ( "EarlyReject" );
}
bool CVexIndex_VLN::MultiQuery (
	const CVexQuery *, CVexQueryResult *, int, IVexMatchSorter **, const CVexMultiQueryArgs & ) const
{
	DieUnbuilt ( "MultiQuery" );
}
bool CVexIndex_VLN::MultiQueryEx (
	int, const CVexQuery *, CVexQueryResult **, IVexMatchSorter **, const CVexMultiQueryArgs & ) const
{
	DieUnbuilt ( "MultiQueryEx" );
}
bool CVexIndex_VLN::GetKeywords (
	vex::Vector_T<CVexKeywordInfo> &, const char *, const GetKeywordsSettings_t &, CVexString * ) const
{
	DieUnbuilt ( "GetKeywords" );
}
void CVexIndex_VLN::GetSuggest ( const SuggestArgs_t &, SuggestResult_t & ) const
{
	DieUnbuilt ( "GetSuggest" );
}
int CVexIndex_VLN::UpdateAttributes ( const CVexAttrUpdate &, int, CVexString &, CVexString & )
{
	DieUnbuilt ( "UpdateAttributes" );
}
bool CVexIndex_VLN::SaveAttributes ( CVexString & ) const
{
	DieUnbuilt ( "SaveAttributes" );
}
bool CVexIndex_VLN::AddRemoveAttribute ( bool, const CVexString &, EVexAttr, CVexString & )
{
	DieUnbuilt ( "AddRemoveAttribute" );
}
bool CVexIndex_VLN::ReplaceKillList ( const uint64_t *, int )
{
	DieUnbuilt ( "ReplaceKillList" );
}
