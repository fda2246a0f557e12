#include "rt/same_words.h"

#include "index/index.h"
#include "rt/reconfigure.h"

static bool SameFiles ( const vex::Vector_T<CVexSavedFile> & dA, const vex::Vector_T<CVexSavedFile> & dB )
{
	return std::equal ( dA.begin (), dA.end (), dB.begin (), dB.end (),
		[] ( const CVexSavedFile & a, const CVexSavedFile & b ) { return a.HasSameContents ( b ); } );
}

/// The hash leaves some settings out. Wordforms are compared with their dictionaries: here the hash would only tell
/// where they lie in memory.
bool SameWords ( const IVexTokenizer & tA, const IVexTokenizer & tB )
{
	return tA.GetInnermost ().GetSettingsFNV () == tB.GetInnermost ().GetSettingsFNV () &&
		   tA.GetMaxCodepointLength () == tB.GetMaxCodepointLength () &&
		   tA.GetSynFileInfo ().m_uCRC32 == tB.GetSynFileInfo ().m_uCRC32;
}

/// Their hashes don't tell: the kinds of dictionary name stopwords differently.
bool SameWords ( const CVexDict & tA, const CVexDict & tB )
{
	const CVexDictSettings & a = tA.GetSettings ();
	const CVexDictSettings & b = tB.GetSettings ();
	return a.m_sMorphology == b.m_sMorphology && a.m_sMorphologySkipFields == b.m_sMorphologySkipFields &&
		   a.m_iMinStemmingLen == b.m_iMinStemmingLen && a.m_bKeywordsDict == b.m_bKeywordsDict &&
		   a.m_bStopwordsUnstemmed == b.m_bStopwordsUnstemmed &&
		   SameFiles ( tA.GetStopwordsFileInfos (), tB.GetStopwordsFileInfos () ) &&
		   SameFiles ( tA.GetWordformsFileInfos (), tB.GetWordformsFileInfos () );
}

bool SameWords ( const IVexFieldFilter * pFilter, const CVexFieldFilterSettings & tSettings )
{
	CVexFieldFilterSettings tOwn;
	if ( pFilter )
		pFilter->GetSettings ( tOwn );
	return std::equal (
		tOwn.m_dRegexps.begin (), tOwn.m_dRegexps.end (), tSettings.m_dRegexps.begin (), tSettings.m_dRegexps.end () );
}

/// Files may have the settings as they were given, or with all that follows from them.
static uint64_t GetWordsFNV ( const CVexIndex & tIndex )
{
	CVexIndexSettings tSettings = tIndex.GetSettings ();
	SettleSettings ( *tIndex.GetDictionary (), tSettings );
	tSettings.m_eHitFormat = VEX_HIT_FORMAT_INLINE;
	tSettings.m_bIndexFieldLengths = false;
	return vexGetSettingsFNV ( tSettings );
}

bool SameWords ( const CVexIndex & tA, const CVexIndex & tB )
{
	CVexFieldFilterSettings tFilter;
	if ( tB.GetFieldFilter () )
		tB.GetFieldFilter ()->GetSettings ( tFilter );
	return SameWords ( *tA.GetTokenizer (), *tB.GetTokenizer () ) &&
		   SameWords ( *tA.GetDictionary (), *tB.GetDictionary () ) && SameWords ( tA.GetFieldFilter (), tFilter ) &&
		   GetWordsFNV ( tA ) == GetWordsFNV ( tB );
}
