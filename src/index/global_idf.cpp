/*
 * Loads files that tell how many documents hold each word, and works out IDF values from them. A
 * registry keyed by path owns the loaded files under one mutex. Queries look words up under that
 * lock, while a file is read outside it and the finished object is put in place afterwards. Lookup
 * is a binary search over sorted word IDs, which a slot table narrows for large files.
 */
#include "index/global_idf.h"

#include "base/checksum.h"
#include "base/file.h"
#include "base/format.h"
#include "base/locks.h"
#include "base/log.h"
#include "base/ordered_hash.h"
#include "base/utilities.h"
#include "index/index.h"

#include <cmath>
#include <memory>
#include <sys/stat.h>

static int64_t GetMTime ( const CVexString & sFile )
{
	struct stat tStat;
	return stat ( sFile.scstr (), &tStat ) ? 0 : tStat.st_mtime;
}

bool CVexGlobalIDF::HasChanged ( const CVexString & sFile ) const
{
	// A file with an older time counts as changed too. So does a deleted one, whose time is 0; its
	// reload fails and the loaded data stays.
	return GetMTime ( sFile ) != m_iMTime;
}

bool CVexGlobalIDF::Preread ( const CVexString & sFile, CVexString & sError )
{
	// Taken before reading, so a file replaced during the load looks changed at the next check.
	m_iMTime = GetMTime ( sFile );
	CVexAutofile tFile;
	if ( tFile.Open ( sFile, O_RDONLY, sError ) < 0 )
		return false;
	const int64_t iWords =
		( tFile.GetSize () - int64_t ( sizeof ( m_iTotalDocuments ) ) ) / int64_t ( sizeof ( IDFWord_t ) );
	if ( iWords < 1 )
		return vexFail ( sError, "%s: no words in this global IDF file", sFile.scstr () );
	if ( !tFile.Read ( &m_iTotalDocuments, sizeof ( m_iTotalDocuments ), sError ) ||
		 !m_tMemory.Alloc ( iWords * 3, sError ) )
		return false;
	// in pieces, so that the process can end soon
	constexpr int64_t PIECE = 10 << 20;
	uint8_t * pData = reinterpret_cast<uint8_t *> ( m_tMemory.GetWritePtr () );
	m_dWords = { reinterpret_cast<const IDFWord_t *> ( pData ), iWords };
	for ( int64_t iDone = 0; iDone < m_dWords.GetLengthBytes (); iDone += PIECE )
		if ( vexInterrupted () ||
			 !tFile.Read ( pData + iDone, size_t ( std::min ( PIECE, m_dWords.GetLengthBytes () - iDone ) ), sError ) )
			return false;
	if ( !CheckOrder ( sFile, sError ) )
		return false;
	// Without slots, GetDocs() searches the whole list.
	if ( iWords <= HASH_FROM )
		return true;
	// Slots 0 to MAX_SLOT, and one more entry so that the last slot has an end as well.
	if ( !m_dSlots.Alloc ( MAX_SLOT + 2, sError ) )
		return false;
	BuildSlots ();
	return true;
}

bool CVexGlobalIDF::CheckOrder ( const CVexString & sFile, CVexString & sError ) const
{
	// Equal neighbours are refused too: the slots and the binary search need strictly ascending
	// IDs.
	for ( int64_t i = 1; i < m_dWords.GetLength (); i++ )
		if ( m_dWords[i - 1].m_uWordID >= m_dWords[i].m_uWordID )
			return vexFail ( sError, "%s: the words of this global IDF file are out of order", sFile.scstr () );
	return true;
}

void CVexGlobalIDF::BuildSlots ()
{
	const uint64_t uFirst = m_dWords[0].m_uWordID;
	m_iShift = 0;
	// The smallest shift that brings the last ID within MAX_SLOT. If that were 3, the IDs 10, 11
	// and 25 would get shift 2 and the slots 0, 0 and 3.
	while ( ( m_dWords.Last ().m_uWordID - uFirst ) >> m_iShift > MAX_SLOT )
		m_iShift++;
	// Entry n becomes the index of the first word in slot n or later; in that example entries 1 to
	// 3 are 2, and entry 4 is 3. Entry 0 is not written here and must be 0 already.
	uint64_t uSlot = 0;
	for ( int64_t i = 0; i < m_dWords.GetLength (); i++ )
		for ( const uint64_t uNext = ( m_dWords[i].m_uWordID - uFirst ) >> m_iShift; uSlot < uNext; )
			m_dSlots[int64_t ( ++uSlot )] = uint64_t ( i );
	while ( uSlot <= MAX_SLOT )
		m_dSlots[int64_t ( ++uSlot )] = uint64_t ( m_dWords.GetLength () );
}

uint32_t CVexGlobalIDF::GetDocs ( const char * sWord ) const
{
	if ( m_dWords.IsEmpty () )
		return 0;
	const uint8_t uExact = 2; // as the dictionary marks these forms
	const uint64_t uWordID = *sWord == '=' ? vexFNV64 ( sWord + 1, int64_t ( strnlen ( sWord + 1, 128 ) ),
												 vexFNV64 ( &uExact, 1, VEX_FNV64_SEED ) )
										   : vexFNV64 ( sWord );
	// This also keeps the slot number in range: below the first ID the unsigned difference would
	// wrap round.
	if ( uWordID < m_dWords[0].m_uWordID || uWordID > m_dWords.Last ().m_uWordID )
		return 0;
	const IDFWord_t * pFirst = m_dWords.begin ();
	const IDFWord_t * pEnd = m_dWords.end ();
	if ( !m_dSlots.IsEmpty () )
	{
		const int64_t iSlot = int64_t ( ( uWordID - m_dWords[0].m_uWordID ) >> m_iShift );
		pEnd = pFirst + m_dSlots[iSlot + 1];
		pFirst += m_dSlots[iSlot];
	}
	const IDFWord_t * pWord = std::lower_bound (
		pFirst, pEnd, uWordID, [] ( const IDFWord_t & tWord, uint64_t uID ) { return tWord.m_uWordID < uID; } );
	// The search gives the first ID that is not smaller, which may be the end or another word.
	return pWord < pEnd && pWord->m_uWordID == uWordID ? pWord->m_iDocs : 0;
}

float CVexGlobalIDF::GetIDF ( const char * sWord, int64_t iLocalDocs, bool bPlain ) const
{
	const int64_t iDocs = std::max<int64_t> ( iLocalDocs, GetDocs ( sWord ) );
	if ( !iDocs )
		return 0.0f;
	// A total of at least iDocs keeps the ratio from falling below 1 when bPlain is off.
	const int64_t iTotal = std::max ( m_iTotalDocuments, iDocs );
	const int64_t iOthers = bPlain ? iTotal - iDocs + 1 : iTotal;
	// With a total of 999, a word in one document gets about 0.5, and a word in all of them 0, or
	// about -0.5 with bPlain.
	return logf ( float ( iOthers ) / float ( iDocs ) ) / ( 2 * logf ( float ( iTotal + 1 ) ) );
}

static CVexMutex g_tGlobalIdfRegistryLock;
static VexStrHash_T<std::unique_ptr<CVexGlobalIDF>> g_hGlobalIdfRegistry;

bool vexPrereadGlobalIDF ( const CVexString & sPath, CVexString & sError )
{
	bool bReload;
	{
		CVexScopedLock<CVexMutex> tLock ( g_tGlobalIdfRegistryLock );
		const auto * pLoaded = g_hGlobalIdfRegistry ( sPath );
		bReload = pLoaded != nullptr;
		if ( bReload && !( *pLoaded )->HasChanged ( sPath ) )
			return true;
	}
	vexLogDebug ( "%s global IDF (%s)", bReload ? "Reloading" : "Loading", sPath.scstr () );
	// queries go on with the old one meanwhile
	auto pNew = std::make_unique<CVexGlobalIDF> ();
	if ( !pNew->Preread ( sPath, sError ) )
		return false;

	// The registry may have changed during the load. An entry unloaded meanwhile is not brought
	// back, and a first load that another thread has overtaken is thrown away. After a swap pNew
	// holds the old object, which is freed after the lock is released.
	CVexScopedLock<CVexMutex> tLock ( g_tGlobalIdfRegistryLock );
	auto * pLoaded = g_hGlobalIdfRegistry ( sPath );
	if ( bReload && pLoaded )
		pLoaded->swap ( pNew );
	else if ( !bReload && !pLoaded )
		g_hGlobalIdfRegistry.Add ( std::move ( pNew ), sPath );
	return true;
}

void vexUpdateGlobalIDFs ( const vex::Vector_T<CVexString> & dFiles )
{
	{
		// Released before the loop below, since vexPrereadGlobalIDF() takes the same lock.
		CVexScopedLock<CVexMutex> tLock ( g_tGlobalIdfRegistryLock );
		g_hGlobalIdfRegistry.IterateStart ();
		while ( g_hGlobalIdfRegistry.IterateNext () )
		{
			// A copy, as the entry goes away with Delete().
			const CVexString sPath = g_hGlobalIdfRegistry.IterateGetKey ();
			if ( dFiles.Contains ( sPath ) )
				continue;
			vexLogDebug ( "Unloading global IDF (%s)", sPath.scstr () );
			g_hGlobalIdfRegistry.Delete ( sPath );
		}
	}
	for ( const CVexString & sPath : dFiles )
	{
		CVexString sError;
		// A file that fails is only logged, and the others still get their turn.
		if ( !vexPrereadGlobalIDF ( sPath, sError ) )
			vexLogDebug ( "Could not load global IDF (%s): %s", sPath.scstr (), sError.scstr () );
	}
}

void vexShutdownGlobalIDFs ()
{
	vexUpdateGlobalIDFs ( {} );
}

float CVexIndex::GetGlobalIDF ( const CVexString & sWord, int64_t iDocsLocal, bool bPlainIDF ) const
{
	// Held through GetIDF(), so that a reload can't free the object while it is in use.
	CVexScopedLock<CVexMutex> tLock ( g_tGlobalIdfRegistryLock );
	const auto * pLoaded = g_hGlobalIdfRegistry ( m_sGlobalIDFPath );
	return pLoaded ? ( *pLoaded )->GetIDF ( sWord.scstr (), iDocsLocal, bPlainIDF ) : 0.0f;
}
