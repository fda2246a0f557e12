/*
 * Holds the rules that replace words and shares them between dictionaries. ToNormalForm() applies
 * rules of one word for one word; the others are grouped by their first word and found by a hash
 * of all their source words. vexGetWordforms() searches the sets already read for one with the
 * same files, tokenizer hash and dictionary hash, and reads a new one when none fits. The list of
 * sets is used under one lock.
 */
#include "text/dictionary/wordforms.h"

#include "base/checksum.h"
#include "base/locks.h"
#include "base/log.h"
#include "base/writer.h"
#include "text/dictionary/dictionary.h"
#include "text/tokenizer.h"

// m_tFirst and m_dForms grow together, so a word has the same position in both. The reference
// points into m_dForms, and adding another first word may move it.
CVexMultiforms & CVexMultiformContainer::Acquire ( const CVexString & sFirst )
{
	int i = m_tFirst.Find ( sFirst.scstr () );
	if ( i >= 0 )
		return m_dForms[i];
	m_tFirst.Add ( sFirst );
	m_tBeginnings.set ( GetBeginning ( sFirst.scstr () ) );
	return m_dForms.Add ( CVexMultiforms () );
}

void CVexMultiformContainer::Add ( CVexMultiforms & tForms, CVexMultiform && tForm )
{
	const int iTokens = int ( tForm.m_dTokens.GetLength () );
	// The first rule sets the minimum, as the initial 0 would win against any length. Rules with 2
	// and then 1 further words give a minimum of 2, then 1, and a maximum of 2.
	tForms.m_iMinTokens = tForms.m_dForms.IsEmpty () ? iTokens : std::min ( tForms.m_iMinTokens, iTokens );
	tForms.m_iMaxTokens = std::max ( tForms.m_iMaxTokens, iTokens );
	m_iMaxTokens = std::max ( m_iMaxTokens, iTokens );
	// MayGoOn() tests these bits, chosen by the top 64 - 46 = 18 bits of the key of the first two
	// words. A rule with one source word has no pair to note.
	if ( iTokens )
		m_tPairs.set ( AddToKey ( GetKey ( tForms ), tForm.m_dTokens[0].scstr () ) >> PAIR_SHIFT );
	tForms.m_dForms.Add ( std::move ( tForm ) );
	AddPlace ( tForms, int ( tForms.m_dForms.GetLength () ) - 1 );
}

void CVexMultiformContainer::AddPlace ( const CVexMultiforms & tForms, int iForm )
{
	uint64_t uKey = GetKey ( tForms );
	for ( const CVexString & sToken : tForms.m_dForms[iForm].m_dTokens )
		uKey = AddToKey ( uKey, sToken.scstr () );
	m_hRules.emplace ( uKey, Place_t{ int ( &tForms - m_dForms.Begin () ), iForm } );
}

void CVexMultiformContainer::Sort ()
{
	struct ByPriority_t
	{
		bool IsLess ( const CVexMultiform & a, const CVexMultiform & b ) const
		{
			return a.m_iFileId != b.m_iFileId ? a.m_iFileId > b.m_iFileId
											  : a.m_dTokens.GetLength () > b.m_dTokens.GetLength ();
		}
	};
	// Sorting moves rules within their lists, so the stored places have to be made anew. A rule of
	// file 1 with 2 further words now stands before one of file 0 with 3.
	m_hRules.clear ();
	for ( const CVexMultiforms & tForms : m_dForms )
	{
		tForms.m_dForms.Sort ( ByPriority_t () );
		for ( int i = 0; i < tForms.m_dForms.GetLength (); i++ )
			AddPlace ( tForms, i );
	}
}

// The order of the files counts as well, because rules of later files come first.
bool CVexWordforms::IsEqual ( const vex::Vector_T<CVexSavedFile> & dFiles ) const
{
	return std::equal ( m_dFiles.begin (), m_dFiles.end (), dFiles.begin (), dFiles.end (),
		[] ( const CVexSavedFile & a, const CVexSavedFile & b )
		{
			return a.m_sFilename == b.m_sFilename && a.m_uCRC32 == b.m_uCRC32 && a.m_iSize == b.m_iSize &&
				   a.m_iCTime == b.m_iCTime && a.m_iMTime == b.m_iMTime;
		} );
}

bool CVexWordforms::ToNormalForm ( uint8_t * pWord, bool bBefore, bool bOnlyCheck ) const
{
	// A word has one rule for both stages. With "~run > walk", the call for the stage before
	// morphology returns false and the one after it writes "walk". The caller's buffer must have
	// room for the target and its final zero.
	int i = m_tFrom.Find ( reinterpret_cast<const char *> ( pWord ) );
	if ( i < 0 || m_dForms[i].m_bAfterMorphology == bBefore || m_dForms[i].m_sTo.IsEmpty () )
		return false;
	if ( !bOnlyCheck )
		memcpy ( pWord, m_dForms[i].m_sTo.cstr (), m_dForms[i].m_sTo.Length () + 1 );
	return true;
}

void CVexWordforms::Add ( const CVexString & sFrom, const Form_t & tForm )
{
	m_tFrom.Add ( sFrom );
	m_dForms.Add ( tForm );
	m_bHavePostMorphNF |= tForm.m_bAfterMorphology;
}

CVexString vexJoinTokens ( const vex::Vector_T<CVexString> & dTokens )
{
	CVexString sJoined ( "" );
	for ( const CVexString & sToken : dTokens )
		sJoined = vexFormat ( sJoined.IsEmpty () ? "%s%s" : "%s %s", sJoined.cstr (), sToken.scstr () );
	return sJoined;
}

CVexString vexJoinTokens ( const vex::Vector_T<CVexNormalForm> & dForms )
{
	vex::Vector_T<CVexString> dTokens;
	for ( const CVexNormalForm & tForm : dForms )
		dTokens.Add ( tForm.m_sForm );
	return vexJoinTokens ( dTokens );
}

void CVexWordforms::Write ( CVexWriter & tWriter ) const
{
	int64_t iRules = m_dForms.GetLength ();
	for ( int i = 0; m_pMultiWordforms && i < m_pMultiWordforms->GetLength (); i++ )
		iRules += m_pMultiWordforms->GetForms ( i ).m_dForms.GetLength ();
	// The count has to equal the number of strings that the loops below write.
	tWriter.PutDword ( uint32_t ( iRules ) );

	// A blank inside a word would split it on reading, so "new york" as one word is written with
	// byte 0x1F between its parts.
	const auto fnWord = [] ( const CVexString & sWord ) { return vexExchangeChar ( sWord, ' ', VEX_BLANK_OF_WORD ); };
	for ( int i = 0; i < m_dForms.GetLength (); i++ )
		tWriter.PutString ( vexFormat ( "%s%s > %s", m_dForms[i].m_bAfterMorphology ? "~" : "",
			fnWord ( m_tFrom[i] ).scstr (), fnWord ( m_dForms[i].m_sTo ).scstr () ) );
	for ( int i = 0; m_pMultiWordforms && i < m_pMultiWordforms->GetLength (); i++ )
		for ( const CVexMultiform & tForm : m_pMultiWordforms->GetForms ( i ).m_dForms )
		{
			// a rule with one source word has nothing behind the first
			vex::Vector_T<CVexString> dRest, dTo;
			for ( const CVexString & sToken : tForm.m_dTokens )
				dRest.Add ( fnWord ( sToken ) );
			for ( const CVexNormalForm & tTo : tForm.m_dNormalForm )
				dTo.Add ( fnWord ( tTo.m_sForm ) );
			tWriter.PutString ( vexFormat ( "%s%s %s > %s", tForm.m_bAfterMorphology ? "~" : "",
				fnWord ( m_pMultiWordforms->GetFirst ( i ) ).scstr (), vexJoinTokens ( dRest ).scstr (),
				vexJoinTokens ( dTo ).scstr () ) );
		}
}

/// Guards the list below. It is held while rules are read: whoever asks for the same ones waits, and shares them.
static CVexMutex g_tContainersLock;

/// Every set of rules that this run has read; one that nobody else holds goes when another set of files is asked for.
static vex::Vector_T<std::shared_ptr<CVexWordforms>> & GetContainers ()
{
	static vex::Vector_T<std::shared_ptr<CVexWordforms>> dContainers;
	return dContainers;
}

static void SweepContainers ( const vex::Vector_T<CVexSavedFile> & dFiles )
{
	auto & dContainers = GetContainers ();
	// Runs backwards, so that a removal does not shift entries still to come. A count of 1 means
	// that only this list holds the rules; it cannot rise meanwhile, because the list is handed
	// out under the lock that the caller holds.
	for ( int64_t i = dContainers.GetLength () - 1; i >= 0; i-- )
		if ( dContainers[i].use_count () == 1 && !dContainers[i]->IsEqual ( dFiles ) )
			dContainers.Remove ( i );
}

void vexShutdownWordforms ()
{
	// Rules that a dictionary still holds stay in the list.
	const CVexScopedLock<CVexMutex> tLock ( g_tContainersLock );
	SweepContainers ( {} );
}

std::shared_ptr<const CVexWordforms> vexGetWordforms ( const vex::Vector_T<CVexSavedFile> & dFiles,
	const vex::Vector_T<CVexString> * pEmbedded, const IVexTokenizer * pTokenizer, CVexDict & tDict, uint64_t uDictFNV,
	const char * sIndex )
{
	const CVexScopedLock<CVexMutex> tLock ( g_tContainersLock );
	SweepContainers ( dFiles );
	// exceptions make other words of the same rule
	const CVexSavedFile & tExceptions = pTokenizer->GetSynFileInfo ();
	const uint32_t uExceptions = tExceptions.m_bLost ? tExceptions.m_uFoundCRC32 : tExceptions.m_uCRC32;
	uint64_t uTokenizerFNV = vexFNV64 ( &uExceptions, sizeof ( uExceptions ), pTokenizer->GetSettingsFNV () );
	for ( const auto & pContainer : GetContainers () )
	{
		// Embedded lines are not compared: names, checksums, sizes and times of their files stand
		// for them.
		if ( !pContainer->IsEqual ( dFiles ) )
			continue;
		if ( pContainer->m_uTokenizerFNV == uTokenizerFNV && pContainer->m_uDictFNV == uDictFNV )
			return pContainer;
		// Another morphology or other stopwords need a reading of their own, without a warning.
		// The search goes on here and after the warning below, since a later set may fit.
		if ( pContainer->m_uTokenizerFNV == uTokenizerFNV )
			continue;
		vex::Vector_T<CVexString> dNames;
		for ( const CVexSavedFile & tFile : dFiles )
			dNames.Add ( tFile.m_sFilename );
		vexWarning ( "index '%s': wordforms file '%s' is shared with index '%s', but tokenizer settings are different",
			sIndex, vexJoinTokens ( dNames ).scstr (), pContainer->m_sIndexName.scstr () );
	}

	std::shared_ptr<CVexWordforms> pNew = vexReadWordforms ( dFiles, pEmbedded, pTokenizer, tDict, sIndex );
	// A failed read is not stored, so the next call tries the files again.
	if ( pNew )
	{
		pNew->m_dFiles = dFiles;
		pNew->m_uTokenizerFNV = uTokenizerFNV;
		pNew->m_uDictFNV = uDictFNV;
		pNew->m_sIndexName = sIndex;
		GetContainers ().Add ( pNew );
	}
	return pNew;
}
