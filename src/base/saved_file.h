// External text files as an index header records them, and what the header carries in their place.

#pragma once

#include "base/owned_string.h"
#include "base/vector.h"

#include <cstdint>

struct CVexSavedFile
{
	CVexString m_sFilename;
	int64_t m_iSize = 0;
	int64_t m_iCTime = 0;
	int64_t m_iMTime = 0;
	uint32_t m_uCRC32 = 0;
	bool m_bLost = false;		///< what the record is about is gone, so no copy can be made of it
	uint32_t m_uFoundCRC32 = 0; ///< of what was read in place of a lost one
	bool m_bChanged = false;	///< a live index goes on with this file in place of the recorded one

	/// Whatever their names and times.
	bool HasSameContents ( const CVexSavedFile & tOther ) const
	{
		return m_iSize == tOther.m_iSize && m_uCRC32 == tOther.m_uCRC32;
	}
};

struct CVexEmbeddedFiles
{
	bool m_bLive = false; ///< documents still come to the index
	bool m_bEmbeddedSynonyms = false;
	bool m_bEmbeddedStopwords = false;
	bool m_bEmbeddedWordforms = false;
	CVexSavedFile m_tSynonymFile;
	vex::Vector_T<CVexString> m_dSynonyms;
	vex::Vector_T<CVexSavedFile> m_dStopwordFiles;
	vex::Vector_T<uint64_t> m_dStopwords;
	vex::Vector_T<CVexString> m_dWordforms;
	vex::Vector_T<CVexSavedFile> m_dWordformFiles;

	/// Whether there is a file without a copy.
	bool LacksCopies () const
	{
		return ( !m_bEmbeddedSynonyms && !m_tSynonymFile.m_sFilename.IsEmpty () ) ||
			   ( !m_bEmbeddedStopwords && !m_dStopwordFiles.IsEmpty () ) ||
			   ( !m_bEmbeddedWordforms && !m_dWordformFiles.IsEmpty () );
	}
	/// What an index tells of a file that was read because there is no copy. Its documents were made with the recorded
	/// one; only a live index goes on with another.
	CVexSavedFile GetInfo ( const CVexSavedFile & tRecord, const CVexSavedFile & tRead ) const;
};

/// Size, times and checksum of a file; an empty path gives an empty record.
bool FillSavedFileInfo ( CVexSavedFile & tInfo, const CVexString & sPath, CVexString * pError = nullptr );
bool vexCalcFileCRC32 ( const char * sPath, uint32_t & uCRC32 );
