#include "plainindex/unfinished_set.h"

#include "base/leftovers.h"
#include "plainindex/index_files.h"
#include "plainindex/index_header.h"

#include <unistd.h>

UnfinishedSet_c::~UnfinishedSet_c ()
{
	for ( const CVexString & sFile : m_dFiles )
	{
		::unlink ( sFile.cstr () );
		vexForgetLeftover ( sFile );
	}
}

void UnfinishedSet_c::Begin ( const CVexString & sBase )
{
	if ( !m_dFiles.IsEmpty () )
		return;
	// the header comes first: without it nobody takes the rest for an index
	const char * const * ppExts = vexGetExts ( VEX_EXT_TYPE_CUR, INDEX_FORMAT_VERSION );
	for ( int i = 0; i < vexGetExtCount ( INDEX_FORMAT_VERSION ); i++ )
		m_dFiles.Add ( vexFormat ( "%s%s", sBase.cstr (), ppExts[i] ) );
	m_dFiles.Add ( vexFormat ( "%s.vex.tmpnew", sBase.cstr () ) );
	for ( const CVexString & sFile : m_dFiles )
		vexAddLeftover ( sFile );
}

void UnfinishedSet_c::Finish ()
{
	// cut in two, it would leave a header and delete its data
	const SignalsWait_c tWait;
	for ( const CVexString & sFile : m_dFiles )
		vexForgetLeftover ( sFile );
	m_dFiles.Resize ( 0 );
}
