// Writes segments as a plain index. Their streams are merged word by word; no text is indexed again.

#pragma once

#include "rt/snapshot.h"

class CVexDict;
class IVexFieldFilter;
class IVexTokenizer;
struct CVexIndexSettings;
struct RtSavedState_t;

struct ChunkSettings_t
{
	const CVexSchema * m_pSchema = nullptr;
	const CVexIndexSettings * m_pSettings = nullptr;
	const IVexTokenizer * m_pTokenizer = nullptr;
	const CVexDict * m_pDict = nullptr;
	const IVexFieldFilter * m_pFieldFilter = nullptr; ///< may be null
	SegmentFormat_t m_tFormat;
};

/// True once every byte is in the files under the base path. On false some of them may be there.
[[nodiscard]] bool vexWriteDiskChunk (
	const CVexString & sBase, const RtSavedState_t & tState, const ChunkSettings_t & tSettings, CVexString & sError );
