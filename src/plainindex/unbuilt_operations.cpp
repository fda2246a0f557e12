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
bool CVexIndex_VLN::GetKeywords (
	vex::Vector_T<CVexKeywordInfo> &, const char *, const GetKeywordsSettings_t &, CVexString * ) const
{
	DieUnbuilt ( "GetKeywords" );
}
