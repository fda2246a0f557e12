// What all indexes that change through transactions do in the same way: the lock and the names of their files, the
// texts of their documents, and when they may be saved.

#pragma once

#include "index/index.h"

#include <atomic>
#include <functional>
#include <mutex>

class CVexMatch;
class CVexReader;
class CVexWriter;
class RtAccum_t;
struct CVexReconfigureSetup;
struct RtValues_t;

class LiveIndexBase_c : public CVexIndex
{
public:
	using CVexIndex::CVexIndex;
	~LiveIndexBase_c () override;

	/// False, with the reason, for what was made over a copy of another version than this one.
	[[nodiscard]] bool CheckSchemaVersion ( int64_t iMade, int64_t iVersion, CVexString & sError ) const;
	bool IsStarDict () const override { return m_tSettings.m_iMinPrefixLen > 0 || m_tSettings.m_iMinInfixLen > 0; }

	/// Takes the lock of the files for as long as the object lives, and completes the change of them that an earlier
	/// process left. On false it has given the lock back, and may try again.
	bool Prealloc ( bool bStripPath ) final;

	// What has a meaning for plain indexes alone
	void SetProgressCallback ( CVexIndexProgress::Callback_fn ) override {}
	int Build ( const vex::Vector_T<CVexSource *> &, int, int ) override { return 0; }
	bool Merge ( CVexIndex *, const vex::Vector_T<CVexFilterSettings> &, bool ) override { return false; }
	void Dealloc () override {}
	void Preread () override {}
	void SetBase ( const char * ) override {}
	bool Lock () override { return true; }
	void Unlock () override {}
	const uint64_t * GetKillList () const override { return nullptr; }
	int GetKillListSize () const override { return 0; }
	bool HasDocid ( uint64_t ) const override { return false; }
	void DebugDumpHeader ( FILE *, const char *, bool ) override {}
	void DebugDumpDocids ( FILE * ) override {}
	void DebugDumpHitlist ( FILE *, const char *, bool ) override {}
	void DebugDumpDict ( FILE * ) override {}

protected:
	bool IsLoaded () const override;

	// Each kind says which of its locks guard these.
	CVexRefcountedPtr<IVexTokenizer> m_pIndexingTokenizer; ///< cuts documents
	int m_iMaxCharBytes = 0;							   ///< more than 1: UTF-8
	int64_t m_iSettingsVersion = 0;						   ///< counts the changes of schema and settings
	int64_t m_iSchemaVersion = 0;						   ///< of the schema alone
	bool m_bLacksCopies = false;						   ///< ".meta" only names some files of words
	bool m_bPreallocated = false;						   ///< Prealloc() has succeeded
	bool m_bDropped = false;							   ///< no more saves: ProhibitSave() was called
	bool m_bCheckMode = false;							   ///< no saves at all: it can't look into its chunks

	/// The rest of Prealloc(). What an earlier try has read is still there.
	[[nodiscard]] virtual bool LoadFiles ( bool bStripPath ) = 0;
	/// The first step of each destructor: transactions and the log know the object no more.
	void Leave ();
	bool HasLock () const { return m_iLockFile >= 0; }
	CVexString Path ( const char * sExt ) const;
	// False with the reason
	[[nodiscard]] bool CanChange ( CVexString & sError ) const;
	[[nodiscard]] bool CanSave ( CVexString & sError ) const;
	/// ProhibitSave(): behind the function, without locks, the log forgets the changes, and others may have the files.
	/// A second call only waits for the end of the first one.
	void Drop ( const std::function<void ()> & fnStopSaves );
	/// The end of PostSetup(), without locks: makes the changes that only the log has. After a failure the index has
	/// some of them, so it stays unloaded and is never saved; a new object can be opened. GetLastError() has the
	/// reason.
	void CatchUp ();

	CVexReconfigureSetup GetSetup () const;
	/// SetupTexts() has to follow.
	void SetSetup ( const CVexReconfigureSetup & tSetup );

	/// Schema, settings, tokenizer and dictionary: a part of ".meta". What it says holds over the set-up.
	static void SaveTexts ( CVexWriter & tWriter, const CVexReconfigureSetup & tSetup );
	[[nodiscard]] bool LoadTexts ( CVexReader & tReader, bool bStripPath );
	/// For a new tokenizer or dictionary, or new settings.
	void SetupTexts ();
	/// Cuts the texts of a document into hits, and adds it to the transaction.
	[[nodiscard]] bool AddTexts ( RtAccum_t & tAccum, VecTraits_T<const VecTraits_T<const char>> dFields,
		const CVexMatch & tDoc, bool bReplace, const CVexString & sTokenFilterOptions, const RtValues_t & tValues,
		CVexString & sError, CVexString & sWarning ) const;

private:
	std::atomic<bool> m_bLoaded{ false }; ///< so has PostSetup(): no answers or saves before
	int m_iLockFile = -1;
	std::once_flag m_tDropOnce;
	bool m_bHadFiles = false; ///< the last Prealloc() got the lock, even if it gave it back

	[[nodiscard]] bool LockFiles ();
};
