// Reads the dictionary file word by word, for who goes through all of it: the check and the merge. Searches use
// wordlist.h.

#pragma once

#include "base/reader.h"
#include "plainindex/wordlist.h"
#include "text/index_settings.h"

/// One entry of the dictionary as it lies in the file.
struct ScannedWord_t
{
	int64_t m_iPos = 0;
	uint64_t m_uWordID = 0; ///< dict=crc
	char m_sWord[VEX_KEYWORD_BUFFER] = "";
	int m_iWordLen = 0;
	int64_t m_iDoclistOffset = 0;
	int m_iDocs = 0;
	int m_iHits = 0;
	bool m_bHitless = false;
	int64_t m_iSkiplistOffset = 0; ///< 0 for none

	/// The keyword cannot be decoded from these lengths; it keeps the text of the one before.
	bool m_bWrongDelta = false;
	int m_iShared = 0;
	int m_iNew = 0;
};

/// Decodes the entries of a dictionary one after another, with as little trust as possible.
class DictScanner_c
{
public:
	enum Result_e
	{
		WORD,
		BLOCK_END,
		END,
		CUT ///< the file ends before its entries do
	};

	ScannedWord_t m_tWord;

	/// The reader stays the caller's and is moved to the first entry.
	DictScanner_c ( CVexReader & tReader, const CWordlist & tWordlist, EVexHitless eHitless );
	Result_e Next ();

private:
	CVexReader & m_tReader;
	const int64_t m_iEnd;
	const bool m_bWordDict;
	const bool m_bSkips;
	const bool m_bSomeHitless;

	void ReadKeyword ( uint8_t uFirst );
};
