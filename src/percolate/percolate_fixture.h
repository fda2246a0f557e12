// Percolate indexes for tests, made the way a server makes them.

#pragma once

#include "base/config_parser.h"
#include "base/test_folder.h"
#include "percolate/match_result.h"
#include "percolate/percolate_index.h"
#include "rt/rt_module.h"

#include <gtest/gtest.h>
#include <memory>
#include <string>
#include <vector>

class PercolateFixture_c
{
public:
	TestFolder_c m_tFolder;
	CVexString m_sError;

	/// One field and an attribute, with more keys of the section.
	explicit PercolateFixture_c ( const std::string & sKeys = "" )
	{
		const std::string sText =
			"index pq\n{\ntype = percolate\npath = pq\nrt_field = title\nrt_attr_uint = gid\n" + sKeys + "\n}\n";
		EXPECT_TRUE ( m_tParser.Parse ( "test.conf", sText.c_str () ) );
	}
	const CVexConfigSection & Section () { return *( *m_tParser.m_tConfig ( "index" ) ) ( "pq" ); }

	void Open ()
	{
		m_pIndex.reset ();
		CVexSchema tSchema ( "pq" );
		CVexIndexSettings tSettings;
		ASSERT_TRUE ( vexRTSchemaConfigure ( Section (), tSchema, m_sError, true ) &&
					  vexConfIndex ( Section (), tSettings, m_sError ) )
			<< m_sError.scstr ();
		FixPercolateSchema ( tSchema );
		m_pIndex.reset ( CreateIndexPercolate ( tSchema, "pq", m_tFolder.Path ( "pq" ).cstr () ) );
		m_pIndex->Setup ( tSettings );
		ASSERT_TRUE ( m_pIndex->Prealloc ( false ) ) << m_pIndex->GetLastError ().scstr ();
		ASSERT_TRUE ( vexFixupIndexSettings ( m_pIndex.get (), Section (), m_sError ) ) << m_sError.scstr ();
	}
	PercolateIndex_c & Index () { return *m_pIndex; }

	/// 0 on failure.
	uint64_t Store ( const PercolateQueryArgs_t & tArgs )
	{
		uint64_t uID = 0;
		StoredQuery_i * pQuery = m_pIndex->Query ( tArgs, m_sError );
		return pQuery && m_pIndex->CommitPercolate ( pQuery, m_sError, &uID ) ? uID : 0;
	}
	uint64_t Store ( const std::string & sQuery, uint64_t uID = 0 )
	{
		PercolateQueryArgs_t tArgs;
		tArgs.m_sQuery = sQuery.c_str ();
		tArgs.m_uQueryID = uID;
		return Store ( tArgs );
	}

	bool Add ( uint64_t uID, const std::string & sTitle, uint32_t uGid = 0, RtAccum_t * pAccum = nullptr )
	{
		return AddFields ( uID, { { sTitle.data (), int64_t ( sTitle.size () ) } }, uGid, pAccum );
	}
	bool AddFields (
		uint64_t uID, std::vector<VecTraits_T<const char>> dFields, uint32_t uGid = 0, RtAccum_t * pAccum = nullptr )
	{
		const CVexSchema & tSchema = m_pIndex->GetInternalSchema ();
		std::vector<uint32_t> dRow ( size_t ( tSchema.GetRowSize () ) );
		vexSetRowAttr ( dRow.data (), tSchema.GetAttr ( "gid" )->m_tLocator, uGid );
		CVexMatch tMatch;
		tMatch.m_uDocID = uID;
		tMatch.m_pStatic = dRow.data ();
		CVexString sWarning;
		return m_pIndex->AddDocument (
			{ dFields.data (), int64_t ( dFields.size () ) }, tMatch, RtValues_t (), m_sError, sWarning, pAccum );
	}

private:
	CVexConfigParser m_tParser;
	std::unique_ptr<PercolateIndex_c> m_pIndex;
};

inline CVexFilterSettings RangeFilter ( const char * sAttr, int64_t iMin, int64_t iMax = INT64_MAX )
{
	CVexFilterSettings tFilter;
	tFilter.m_sAttrName = sAttr;
	tFilter.m_eType = FILTER_INTRANGE;
	tFilter.m_iMinValue = iMin;
	tFilter.m_iMaxValue = iMax;
	return tFilter;
}
