// The engine as a server starts and holds it: process-wide parts first, then the indexes of the configuration, each
// opened when it is first named.

#pragma once

#include "base/config_parser.h"
#include "base/ordered_hash.h"
#include "rt/live_index.h"

#include <memory>

struct ServedIndex_t
{
	std::unique_ptr<CVexIndex> m_pIndex;
	const CVexConfigSection * m_pSection = nullptr;
	/// Another process may search the same files, but only the one with the lock changes them: why it isn't this one.
	CVexString m_sLockError;

	/// The index if it changes through transactions, else null.
	IVexRtIndex * GetLive () const
	{
		return m_pIndex->IsRT () || m_pIndex->IsPQ () ? static_cast<IVexRtIndex *> ( m_pIndex.get () ) : nullptr;
	}
};

class Engine_c
{
public:
	/// Borrows the configuration, which came from that file.
	Engine_c ( const CVexConfig & hConf, const char * sConfigFile );
	~Engine_c ();

	/// Null with the engine's reason. The index belongs to the engine.
	ServedIndex_t * Open ( const CVexString & sName, CVexString & sError );
	/// The same for a request that changes files.
	ServedIndex_t * OpenToChange ( const CVexString & sName, CVexString & sError );
	const CVexString & GetConfigFile () const { return m_sConfigFile; }
	/// What a server does between two requests.
	void Tick ();
	/// For an index whose files are gone; the next request that names it opens it anew.
	void Close ( const CVexString & sName ) { m_hIndexes.Delete ( sName ); }

private:
	const CVexConfig & m_hConf;
	const CVexString m_sConfigFile;
	VexStrHash_T<ServedIndex_t> m_hIndexes;

	/// Those that stand in the configuration and not in the files of the index.
	void SetServerSettings ( CVexIndex & tIndex, const CVexConfigSection & hSection ) const;
	bool OpenPlain ( const CVexString & sName, ServedIndex_t & tIndex, CVexString & sError );
	/// With a write-ahead log all indexes are open before the first request.
	void OpenAll ();
	bool OpenLive ( const CVexString & sName, ServedIndex_t & tIndex, CVexString & sError );
	bool OpenPercolate ( const CVexString & sName, ServedIndex_t & tIndex, CVexString & sError );
};
