#include "source/stream_source.h"

#include "source/command_status.h"

#include <cerrno>
#include <csignal>
#include <fcntl.h>
#include <unistd.h>

/// The most that an unprivileged process gets: the command goes on writing while its last output is indexed.
static constexpr int PIPE_BYTES = 1024 * 1024;

CVexSource_Stream::CVexSource_Stream ( const char * sName, FILE * pPipe )
	: CVexSource_Document ( sName ), m_pPipe ( pPipe )
{
	m_bKnownEncoding = true; // whole rows are checked, and an XML parser does so by itself
	fcntl ( fileno ( m_pPipe ), F_SETPIPE_SZ, PIPE_BYTES );
}

CVexSource_Stream::~CVexSource_Stream ()
{
	if ( m_pPipe )
		pclose ( m_pPipe );
}

void CVexSource_Stream::Disconnect ()
{
	WarnOfBadValues ();
	if ( m_pPipe )
		pclose ( std::exchange ( m_pPipe, nullptr ) );
	FreeBuffers ();
}

bool CVexSource_Stream::ConnectStream ( CVexString & sError )
{
	if ( !m_pPipe )
		return vexFail ( sError,
			"source '%s': its stream can be read only once, so no other source may have attributes from queries",
			GetName () );
	m_tHits.Reserve ( m_iMaxHits );
	return PrepareSchema ( sError );
}

int64_t CVexSource_Stream::ReadStream ( uint8_t * pBuffer, int64_t iSize )
{
	int64_t iTotal = 0;
	while ( m_pPipe && iTotal < iSize )
	{
		ssize_t iRead = read ( fileno ( m_pPipe ), pBuffer + iTotal, size_t ( iSize - iTotal ) );
		if ( iRead < 0 && errno == EINTR )
			continue;
		if ( iRead < 0 )
			return -1;
		if ( !iRead )
			break;
		iTotal += iRead;
	}
	m_bHadOutput |= iTotal > 0;
	return iTotal;
}

bool CVexSource_Stream::FinishCommand ( bool bIsWhole, CVexString & sError )
{
	const int iStatus = m_pPipe ? pclose ( std::exchange ( m_pPipe, nullptr ) ) : 0;
	if ( !iStatus )
		return true;
	// Rows that came before a connection was lost look like all of them. Behind a whole output any script may end
	// carelessly, though, and a command whose reader has seen enough ends by SIGPIPE.
	const bool bSeenEnough =
		WIFSIGNALED ( iStatus ) ? WTERMSIG ( iStatus ) == SIGPIPE : WEXITSTATUS ( iStatus ) == 128 + SIGPIPE;
	const bool bCutOff = !bSeenEnough && ( !bIsWhole || !vexEndedByItself ( iStatus ) );
	const CVexString sReason = vexDescribeStatus ( iStatus );
	if ( !m_bHadOutput )
		return vexFail ( sError, "source '%s': command %s without output", GetName (), sReason.cstr () );
	if ( bCutOff )
		return vexFail ( sError, "source '%s': command %s before it was done", GetName (), sReason.cstr () );
	vexWarn ( "source '%s': command %s", GetName (), sReason.cstr () );
	return true;
}
