/*
 * Takes the size, times and checksum of external files, and decides what to report of a file that
 * was read anew against its record. FillSavedFileInfo() builds such records with the help of
 * vexCalcFileCRC32(), and GetInfo() compares two of them by size and CRC32 alone.
 */
#include "base/saved_file.h"

#include "base/checksum.h"
#include "base/file.h"
#include "base/io_throttle.h"
#include "base/utf8_text.h"

#include <cerrno>
#include <sys/stat.h>

static constexpr int READ_CHUNK = 131072;

bool vexCalcFileCRC32 ( const char * sPath, uint32_t & uCRC32 )
{
	uCRC32 = 0;
	if ( !sPath )
		return false;
	CVexString sError;
	CVexAutofile tFile;
	if ( tFile.Open ( sPath, O_RDONLY, sError ) < 0 )
		return false;
	CVexFixedVector<uint8_t> dBuffer ( READ_CHUNK );
	uint32_t uCrc = 0;
	while ( true )
	{
		int64_t iRead = vexReadOnce ( tFile.GetFD (), dBuffer.Begin (), READ_CHUNK );
		// A signal that interrupts the read is no failure, so the read is tried again.
		if ( iRead < 0 && errno == EINTR )
			continue;
		if ( iRead < 0 )
			return false;
		if ( !iRead )
			break;
		uCrc = vexCRC32 ( dBuffer.Begin (), iRead, uCrc );
	}
	uCRC32 = uCrc;
	return true;
}

CVexSavedFile CVexEmbeddedFiles::GetInfo ( const CVexSavedFile & tRecord, const CVexSavedFile & tRead ) const
{
	// A change time of 0, as in a default record, counts as not found.
	const bool bFound = tRead.m_iCTime != 0;
	CVexSavedFile tInfo = bFound && ( m_bLive || tRead.HasSameContents ( tRecord ) ) ? tRead : tRecord;
	// When contents differ, a live index reports tRead as changed and not lost; any other reports
	// tRecord as lost and unchanged.
	tInfo.m_bLost = !bFound || !tInfo.HasSameContents ( tRead );
	tInfo.m_uFoundCRC32 = tRead.m_uCRC32;
	tInfo.m_bChanged = !tInfo.HasSameContents ( tRecord );
	return tInfo;
}

bool FillSavedFileInfo ( CVexSavedFile & tInfo, const CVexString & sPath, CVexString * pError )
{
	tInfo = CVexSavedFile ();
	if ( sPath.IsEmpty () )
		return true;
	tInfo.m_sFilename = sPath;
	struct stat tStat;
	if ( stat ( sPath.cstr (), &tStat ) )
	{
		if ( pError )
			*pError = strerrorm ( errno );
		return false;
	}
	tInfo.m_iSize = tStat.st_size;
	tInfo.m_iCTime = tStat.st_ctime;
	tInfo.m_iMTime = tStat.st_mtime;
	return vexCalcFileCRC32 ( sPath.cstr (), tInfo.m_uCRC32 );
}
