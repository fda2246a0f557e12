// Documents weighed by a plugin.

#pragma once

#include "base/plugin_host.h"
#include "index/vexlorudf.h"
#include "match/ranker.h"

static_assert ( sizeof ( vexlor_ranker_hit ) == sizeof ( ExtHit_t ) );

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
		vexlor_ranker_hit tCopy;
		memcpy ( &tCopy, &tHit, sizeof ( tCopy ) );
		m_pPlugin->m_fnUpdate ( m_pUser, &tCopy );
	}
	int Finalize ( const CVexMatch & tMatch ) { return int ( m_pPlugin->m_fnFinalize ( m_pUser, tMatch.m_iWeight ) ); }

private:
	void * m_pUser = nullptr;
	CVexRefcountedPtr<PluginRanker_c> m_pPlugin;
	CVexString m_sOptions;
	bool m_bDeinit = false; ///< a failed init has nothing to free unless it stored data

	bool ExtraDataImpl ( ExtraData_e eType, void ** ppResult ) override;
};
