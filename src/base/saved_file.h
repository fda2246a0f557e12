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
};

struct CVexEmbeddedFiles
{
	bool m_bEmbeddedSynonyms = false;
	bool m_bEmbeddedStopwords = false;
	bool m_bEmbeddedWordforms = false;
	CVexSavedFile m_tSynonymFile;
	vex::Vector_T<CVexString> m_dSynonyms;
	vex::Vector_T<CVexSavedFile> m_dStopwordFiles;
	vex::Vector_T<uint64_t> m_dStopwords;
	vex::Vector_T<CVexString> m_dWordforms;
	vex::Vector_T<CVexSavedFile> m_dWordformFiles;
};

/// Size, times and checksum of a file; an empty path gives an empty record.
bool FillSavedFileInfo ( CVexSavedFile & tInfo, const CVexString & sPath, CVexString * pError = nullptr );
bool vexCalcFileCRC32 ( const char * sPath, uint32_t & uCRC32 );
