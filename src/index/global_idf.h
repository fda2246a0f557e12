// How rare words are in a whole collection of indexes: a file with the counts, so that each index ranks a word alike.
// The files in use are loaded once for the process.

#pragma once

#include "base/mapped_memory.h"

class CVexGlobalIDF
{
public:
	/// The file has the number of documents, then for each word, by ascending hash, 8 bytes of hash and 4 bytes with
	/// the number of its documents.
	[[nodiscard]] bool Preread ( const CVexString & sFile, CVexString & sError );
	/// True when the file is not the one that was loaded any more.
	bool HasChanged ( const CVexString & sFile ) const;

	/// 0 for a word that the file lacks. A leading '=' asks for the exact form.
	uint32_t GetDocs ( const char * sWord ) const;
	/// A local count that is higher wins. bPlain corrects for frequent words: these can be negative.
	float GetIDF ( const char * sWord, int64_t iLocalDocs, bool bPlain ) const;

private:
#pragma pack( push, 4 )
	struct IDFWord_t
	{
		uint64_t m_uWordID;
		uint32_t m_iDocs;
	};
#pragma pack( pop )
	static_assert ( sizeof ( IDFWord_t ) == 12 );

	static constexpr int64_t HASH_FROM = 524288; ///< larger files get a table of slots
	static constexpr uint64_t MAX_SLOT = 65535;

	int64_t m_iTotalDocuments = 0;
	int64_t m_iMTime = 0;
	CVexLargeBuffer<uint32_t> m_tMemory;
	VecTraits_T<const IDFWord_t> m_dWords;
	int m_iShift = 0;					///< how far the distance from the first hash is shifted to give the slot
	CVexLargeBuffer<uint64_t> m_dSlots; ///< the first word of each slot, and the number of words behind the last one

	[[nodiscard]] bool CheckOrder ( const CVexString & sFile, CVexString & sError ) const;
	void BuildSlots ();
};

/// Loads the file unless its current version is there. A failure leaves the old one in use.
[[nodiscard]] bool vexPrereadGlobalIDF ( const CVexString & sPath, CVexString & sError );
/// Keeps and loads these files, and drops all others.
void vexUpdateGlobalIDFs ( const vex::Vector_T<CVexString> & dFiles );
void vexShutdownGlobalIDFs ();
