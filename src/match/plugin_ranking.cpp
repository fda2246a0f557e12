/*
 * Lets a plugin weigh documents: the plugin and options arrive through ExtraDataImpl, Init starts
 * it, and the destructor ends it.
 */
#include "match/plugin_ranking.h"

RankerState_Plugin_fn::~RankerState_Plugin_fn ()
{
	if ( m_bDeinit && m_pPlugin->m_fnDeinit )
		m_pPlugin->m_fnDeinit ( m_pUser );
}

/// Takes over the reference to the plugin, and copies the text of the options.
bool RankerState_Plugin_fn::ExtraDataImpl ( ExtraData_e eType, void ** ppResult )
{
	// ppResult is itself the pointer handed over, not the address of one, hence the casts.
	switch ( eType )
	{
	case EXTRA_SET_RANKER_PLUGIN: m_pPlugin = reinterpret_cast<PluginRanker_c *> ( ppResult ); return true;
	case EXTRA_SET_RANKER_PLUGIN_OPTS: m_sOptions = reinterpret_cast<const char *> ( ppResult ); return true;
	default: return false;
	}
}

bool RankerState_Plugin_fn::Init ( int iFields, const int * pWeights, ExtRanker_c & tRanker, CVexString & sError )
{
	char sBuffer[PluginRanker_c::ERROR_LEN] = {};
	vexlor_ranker_init tInit = {
		iFields, pWeights, m_sOptions.cstr (), tRanker.m_uPayloadMask, tRanker.m_iQwords, tRanker.m_iMaxQpos };
	// The plugin returns 0 for success; having no init function counts as success too.
	const bool bDone = !m_pPlugin->m_fnInit || !m_pPlugin->m_fnInit ( &m_pUser, &tInit, sBuffer );
	m_bDeinit = bDone || m_pUser;
	sBuffer[sizeof ( sBuffer ) - 1] = '\0';
	return bDone || vexFail ( sError, "%s", sBuffer );
}
