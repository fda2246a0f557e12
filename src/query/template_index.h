// An index without documents: what indexes of the same set-up have in common.

#pragma once

#include "index/index.h"

/// Carries a tokenizer, a dictionary and settings, but no documents.
class CVexTokenizerIndex : public CVexIndex
{
public:
	CVexTokenizerIndex () : CVexIndex ( nullptr, nullptr ) {}

	const uint64_t * GetKillList () const override { return nullptr; }
	int GetKillListSize () const override { return 0; }
	uint32_t GetAttributeStatus () const override { return 0; }
	int DebugCheck ( FILE * ) override { return 0; }

	bool HasDocid ( uint64_t ) const override { return false; }
	// The sources are not read.
	int Build ( const vex::Vector_T<CVexSource *> &, int, int ) override { return 0; }
	bool Merge ( CVexIndex *, const vex::Vector_T<CVexFilterSettings> &, bool ) override { return false; }
	bool Prealloc ( bool ) override { return false; }
	bool Rename ( const char * ) override { return false; }
	bool MultiQuery (
		const CVexQuery *, CVexQueryResult *, int, IVexMatchSorter **, const CVexMultiQueryArgs & ) const override
	{
		// False is all that the caller learns: the result and the sorters stay untouched.
		return false;
	}

	// Takes nothing, so Unlock() has nothing to give back.
	bool Lock () override { return true; }
	// Succeeds with the keywords unchanged: counts that the caller put there stay.
	bool FillKeywords ( vex::Vector_T<CVexKeywordInfo> & ) const override { return true; }
	bool SaveAttributes ( CVexString & ) const override { return true; }
	bool AddRemoveAttribute ( bool, const CVexString &, EVexAttr, CVexString & ) override { return true; }
	virtual bool CreateModifiedFiles ( bool, const CVexString &, EVexAttr, int, CVexString & ) { return true; }
	// Gives -1 for every update, and leaves both texts as they were.
	int UpdateAttributes ( const CVexAttrUpdate &, int, CVexString &, CVexString & ) override { return -1; }

	const CVexSourceStats & GetStats () const override
	{
		// One object for all template indexes, made by the first call. It is static because
		// callers get a reference, which has to outlive the call.
		static const CVexSourceStats tNone;
		return tNone;
	}
	void GetStatus ( CVexIndexStatus * pRes ) const override
	{
		// Null is allowed. Just these two numbers are set; whatever else the caller's structure
		// holds stays as it was.
		if ( pRes )
			pRes->m_iRamUse = pRes->m_iDiskUse = 0;
	}
	// Unlike the searches above, this gives a real answer, since it needs no documents. The
	// tokenizer, the dictionary and the settings have to be set before. The error text is never
	// written.
	bool GetKeywords ( vex::Vector_T<CVexKeywordInfo> & dKeywords, const char * sQuery,
		const GetKeywordsSettings_t & tSettings, CVexString * pError ) const override;

	void SetProgressCallback ( CVexIndexProgress::Callback_fn ) override {}
	void Dealloc () override {}
	void Preread () override {}
	void SetBase ( const char * ) override {}
	void Unlock () override {}
	void SetMemorySettings ( bool, bool, bool ) override {}
	void DebugDumpHeader ( FILE *, const char *, bool ) override {}
	void DebugDumpDocids ( FILE * ) override {}
	void DebugDumpHitlist ( FILE *, const char *, bool ) override {}
	void DebugDumpDict ( FILE * ) override {}
};
