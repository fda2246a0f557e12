/*
 * A libFuzzer entry that reads any bytes as a query in two languages and runs the rewrites on each
 * tree it gets. No result is compared, so a fault shows as a crash or a sanitizer's report.
 */
#include "index/index.h"
#include "index/keywords.h"
#include "query/fulltext/common_subtrees.h"
#include "query/fulltext/query_rewrites.h"
#include "query/fulltext/test_language.h"

namespace
{
class MadeCounts_c final : public IVexKeywordsStat
{
public:
	bool FillKeywords ( vex::Vector_T<CVexKeywordInfo> & dKeywords ) const override
	{
		// Counts of 0, 1 and 2, so that words without documents occur too.
		for ( CVexKeywordInfo & tInfo : dKeywords )
			tInfo.m_iDocs = tInfo.m_sTokenized.Length () % 3;
		return true;
	}
};
} // namespace

extern "C" int LLVMFuzzerTestOneInput ( const uint8_t * pData, size_t uSize )
{
	static const Language_c dLanguages[] = { Language_c (), Language_c ( "&, U+2D", 2, true ) };
	static const MadeCounts_c tCounts;
	const std::string sQuery ( reinterpret_cast<const char *> ( pData ), uSize );
	for ( const Language_c & tLanguage : dLanguages )
	{
		const auto pQuery = tLanguage.Parse ( sQuery.c_str () );
		if ( !pQuery->m_pRoot )
			continue;
		vexTransformExtendedQuery ( &pQuery->m_pRoot, tLanguage.m_tSettings, true, &tCounts );
		vexMarkCommonSubtrees ( 1, pQuery.get () );
	}
	return 0;
}
