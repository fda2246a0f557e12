#include "plainindex/unfinished_set.h"

#include "base/leftovers.h"
#include "plainindex/index_files.h"
#include "plainindex/index_header.h"

#include <unistd.h>

UnfinishedSet_c::~UnfinishedSet_c ()
{
	ForEachFile (
		[] ( const CVexString & sFile )
		{
			::unlink ( sFile.cstr () );
			vexForgetLeftover ( sFile );
		} );
}

void UnfinishedSet_c::Begin ( const CVexString & sBase )
{
	if ( !m_sBase.IsEmpty () )
		return;
	m_sBase = sBase;
	ForEachFile ( vexAddLeftover );
}

void UnfinishedSet_c::Finish ()
{
	ForEachFile ( vexForgetLeftover );
	m_sBase = nullptr;
}

/// The header comes first: without it nobody takes the rest for an index.
template <typename FN> void UnfinishedSet_c::ForEachFile ( FN fnFile ) const
{
	if ( m_sBase.IsEmpty () )
		return;
	const char * const * ppExts = vexGetExts ( VEX_EXT_TYPE_CUR, INDEX_FORMAT_VERSION );
	for ( int i = 0; i < vexGetExtCount ( INDEX_FORMAT_VERSION ); i++ )
		fnFile ( vexFormat ( "%s%s", m_sBase.cstr (), ppExts[i] ) );
	fnFile ( vexFormat ( "%s.vex.tmpnew", m_sBase.cstr () ) );
}
