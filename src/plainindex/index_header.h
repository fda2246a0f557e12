// The header of an index, its ".vex" file: everything that is needed to open the others. Each operation that makes or
// changes a file set writes it last. CVexIndex_VLN::LoadHeader() reads it.

#pragma once

#include "index/index.h"
#include "text/dictionary/dict_records.h"

class CVexWriter;

constexpr uint32_t INDEX_MAGIC_HEADER = 0x58584556; ///< "VEXX"
constexpr uint32_t INDEX_FORMAT_VERSION = 43;
constexpr uint32_t INDEX_MIN_VERSION = 2;

/// The numbers that only the writer of the files knows.
struct BuildHeader_t : CVexSourceStats, DictHeader_t
{
	explicit BuildHeader_t ( const CVexSourceStats & tStats ) : CVexSourceStats ( tStats ) {}

	const uint32_t * m_pMinRow = nullptr; ///< docinfo=inline
	uint64_t m_uMinDocid = 0;			  ///< the smallest id minus one
	int m_iKillListSize = 0;
	int64_t m_iMinMaxIndex = 0; ///< where the block index lies in the attribute file, in words
	int m_iTotalDups = 0;
};

/// What the index was made with; the objects stay the caller's.
struct WriteHeader_t
{
	const CVexIndexSettings * m_pSettings = nullptr;
	const CVexSchema * m_pSchema = nullptr;
	const IVexTokenizer * m_pTokenizer = nullptr;
	const CVexDict * m_pDict = nullptr;
	const IVexFieldFilter * m_pFieldFilter = nullptr; ///< may be null
	const int64_t * m_pFieldLens = nullptr;			  ///< for index_field_lengths
	bool m_bWordDict = false;						  ///< the dictionary file has texts, whatever the dictionary says
};

void IndexWriteHeader ( const BuildHeader_t & tBuild, const WriteHeader_t & tWrite, CVexWriter & tWriter );
/// True once every byte is in the file.
[[nodiscard]] bool IndexWriteHeaderFile (
	const BuildHeader_t & tBuild, const WriteHeader_t & tWrite, const CVexString & sName, CVexString & sError );

/// Null for the right magic, else a message with a place for the file name.
const char * CheckFmtMagic ( uint32_t uMagic );
