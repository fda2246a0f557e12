// Documents weighed by a plugin.

#pragma once

#include "base/plugin_host.h"
#include "match/ranker.h"

// What a plugin gets. Libraries are compiled against these: the layout is fixed.
struct VEXLOR_RANKER_INIT
{
	int num_field_weights;
	const int * field_weights;
	const char * options; ///< null for none
	unsigned int payload_mask;
	int num_query_words;
	int max_qpos;
};
static_assert ( sizeof ( VEXLOR_RANKER_INIT ) == 40 );

struct VEXLOR_RANKER_HIT
{
	unsigned long long doc_id;
	unsigned int hit_pos; ///< field, end flag and position, see HitPos
	unsigned short query_pos;
	unsigned short node_pos;
	unsigned short span_length;
	unsigned short match_length;
	unsigned int weight;
	unsigned int query_pos_mask;
};
static_assert ( sizeof ( VEXLOR_RANKER_HIT ) == sizeof ( ExtHit_t ) );

class RankerState_Plugin_fn : public IVexExtra
{
public:
	RankerState_Plugin_fn () = default;
	RankerState_Plugin_fn ( const RankerState_Plugin_fn & ) = delete;
	RankerState_Plugin_fn & operator= ( const RankerState_Plugin_fn & ) = delete;
	~RankerState_Plugin_fn () override;

	/// The plugin and its options must be set before.
	[[nodiscard]] bool Init ( int iFields, const int * pWeights, ExtRanker_c & tRanker, CVexString & sError );
	void Update ( const ExtHit_t & tHit )
	{
		if ( !m_pPlugin->m_fnUpdate )
			return;
		VEXLOR_RANKER_HIT tCopy;
		memcpy ( &tCopy, &tHit, sizeof ( tCopy ) );
		m_pPlugin->m_fnUpdate ( m_pUser, &tCopy );
	}
	int Finalize ( const CVexMatch & tMatch ) { return int ( m_pPlugin->m_fnFinalize ( m_pUser, tMatch.m_iWeight ) ); }

private:
	void * m_pUser = nullptr;
	CVexRefcountedPtr<PluginRanker_c> m_pPlugin;
	CVexString m_sOptions;
	bool m_bInited = false;

	bool ExtraDataImpl ( ExtraData_e eType, void ** ppResult ) override;
};
