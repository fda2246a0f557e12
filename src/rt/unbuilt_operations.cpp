// Operations of a live index that this version does not have. Each ends the program: a made-up result would pass for a
// real one.

#include "base/log.h"
#include "rt/rt_index.h"

[[noreturn]] static void DieUnbuilt ( const char * sOperation )
{
	vexDie ( "RtIndex_t::%s is not available in this version", sOperation );
}

bool RtIndex_t::FillKeywords ( vex::Vector_T<CVexKeywordInfo> & ) const
{
	DieUnbuilt ( "FillKeywords" );
}
bool RtIndex_t::GetKeywords (
	vex::Vector_T<CVexKeywordInfo> &, const char *, const GetKeywordsSettings_t &, CVexString * ) const
{
	DieUnbuilt ( "GetKeywords" );
}
