// The base of the sources that read the output of a command.

#pragma once

#include "source/document_source.h"

class CVexSource_Stream : public CVexSource_Document
{
public:
	~CVexSource_Stream () override;

	void Disconnect () override;
	bool HasAttrsConfigured () override { return m_tSchema.GetAttrsCount () > 0; }
	bool IterateMultivaluedStart ( int, CVexString & ) override { return false; }
	bool IterateMultivaluedNext () override { return false; }
	bool IterateKillListStart ( CVexString & ) override { return false; }
	bool IterateKillListNext ( uint64_t & ) override { return false; }

protected:
	/// Takes over the pipe, which popen() opened.
	CVexSource_Stream ( const char * sName, FILE * pPipe );

	/// Completes the schema for Connect(). Fails the second time: the stream is gone.
	[[nodiscard]] bool ConnectStream ( CVexString & sError );
	/// Reads until the buffer is full or the stream ends; -1 on failure, with errno.
	int64_t ReadStream ( uint8_t * pBuffer, int64_t iSize );
	/// At the end of the stream: waits for the command. Any failure of it fails the source, unless the output shows by
	/// itself that it is whole: then only a command that was killed does, or one that wrote nothing. SIGPIPE is none.
	[[nodiscard]] bool FinishCommand ( bool bIsWhole, CVexString & sError );

private:
	FILE * m_pPipe;
	bool m_bHadOutput = false;
};
