// What a live index holds besides its documents: schema, settings, and how it cuts texts. It never changes. A change of
// the schema puts another in its place, and searches keep the one that they began with.

#pragma once

#include "query/template_index.h"
#include "rt/segment.h"

class LiveSetup_c final : public CVexTokenizerIndex
{
public:
	const SegmentFormat_t m_tFormat;
	const int64_t m_iSchemaVersion;

	LiveSetup_c ( const CVexIndex & tIndex, const SegmentFormat_t & tFormat, int64_t iSchemaVersion )
		: m_tFormat ( tFormat ), m_iSchemaVersion ( iSchemaVersion ), m_bSubstrings ( tIndex.IsStarDict () )
	{
		ShareSetup ( tIndex );
	}
	bool IsStarDict () const override { return m_bSubstrings; }
	/// For the words of queries.
	CVexRefcountedPtr<CVexDict> GetQueryDict () const;

private:
	const bool m_bSubstrings;
};
