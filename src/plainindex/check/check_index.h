// Proves an index sound: reads every file from the disk again, and compares what it decodes with the header, the loaded
// dictionary and the other files.

#pragma once

#include "base/mapped_memory.h"
#include "base/reader.h"
#include "plainindex/dict_scanner.h"
#include "plainindex/docid_set.h"
#include "plainindex/plain_index.h"

class DiskIndexQwordTraits_c;

/// Counts failures and prints the first hundred.
class CheckReport_c
{
public:
	explicit CheckReport_c ( FILE * fp ) : m_fp ( fp ) {}

	void Fail ( const char * sFmt, ... ) __attribute__ ( ( format ( printf, 2, 3 ) ) );
	/// Printed whatever the count.
	void FailAlways ( const char * sFmt, ... ) __attribute__ ( ( format ( printf, 2, 3 ) ) );
	/// Failures of a part that has printed them itself.
	void AddPrinted ( int iFails );
	void Print ( const char * sLine );
	/// Only on a terminal, for every thousandth.
	void Progress ( int64_t iDone, int64_t iTotal );
	void Summary ( int64_t iTime );
	int64_t GetFails () const { return m_iFails; }

private:
	FILE * m_fp;
	int64_t m_iFails = 0;
	int m_iReported = 0;

	void PrintFailure ( const char * sFmt, va_list tArgs );
};

/// What is wrong with the bits of a float, or null.
const char * GetFloatFault ( uint32_t uRaw );

struct CheckedRow_t
{
	int64_t m_iRow;
	uint64_t m_uDocid;
	bool m_bIdOrdered;
	const uint32_t * m_pAttrs;
};

class IndexCheck_c
{
public:
	IndexCheck_c ( CVexIndex_VLN & tIndex, FILE * fp ) : m_tIndex ( tIndex ), m_tReport ( fp ) {}
	/// Returns the number of failures, 255 at most.
	int Run ();

private:
	CVexIndex_VLN & m_tIndex;
	CheckReport_c m_tReport;
	CVexAutoreader m_tDict;
	CVexMappedBuffer<uint8_t> m_tDoclists;
	CVexMappedBuffer<uint8_t> m_tHitlists;
	CVexAutoreader m_tSkiplists;
	CVexAutoreader m_tRows;
	CVexAutoreader m_tStrings;
	CVexAutoreader m_tMva;
	int m_iWords = 0; ///< of the dictionary

	bool HasRows () const;
	void Open ( CVexAutoreader & tReader, const char * sExt, const char * sWhat );
	void Open ( CVexMappedBuffer<uint8_t> & tFile, const char * sExt, const char * sWhat );
	void OpenFiles ();
	void CheckTextFiles ();
	void CheckTextFile ( const char * sWhat, const CVexString & sFile, bool bAlways );

	struct Checkpoint_t
	{
		uint64_t m_uWordID;
		CVexString m_sWord;
		int64_t m_iOffset;
	};
	void CheckDictionary ();
	void CheckWord ( const ScannedWord_t & tWord, const ScannedWord_t & tLast );
	void CheckCheckpoints ( const vex::Vector_T<Checkpoint_t> & dCheckpoints );

	// check_postings.cpp
	struct Postings_t;
	void CheckPostings ();
	bool FindDoclist ( const ScannedWord_t & tWord, int iWord, CVexReader & tDoclists );
	void CheckDoclist ( Postings_t & tPostings );
	void CheckHits ( Postings_t & tPostings );
	void CheckSkiplist ( Postings_t & tPostings );

	void CheckRows ();	 ///< check_rows.cpp
	void CheckBlocks (); ///< check_blocks.cpp
	void CheckKillList ();
};
