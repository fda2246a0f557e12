// Operations of a live index that this version does not have. They fail: a made-up result would pass for a real one.

#include "rt/rt_index.h"

bool RtIndex_t::FillKeywords ( vex::Vector_T<CVexKeywordInfo> & ) const
{
	return false;
}
bool RtIndex_t::GetKeywords (
	vex::Vector_T<CVexKeywordInfo> &, const char *, const GetKeywordsSettings_t &, CVexString * pError ) const
{
	if ( pError )
		vexFail ( *pError, "keywords of live indexes are not available in this version" );
	return false;
}
