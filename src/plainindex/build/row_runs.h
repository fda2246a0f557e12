// Attribute rows and multi-value lists on their way to their files: each kind fills a buffer, and a full buffer goes to
// a temporary file as a sorted run.

#pragma once

#include "base/attr_types.h"
#include "base/file.h"
#include "base/vector.h"

/// Sorts rows by document id; those with the same id keep their order. Rows that are in order already cost one look.
void vexSortDocinfos ( uint32_t * pRows, int iCount, int iStride );

class RowRuns_c
{
public:
	RowRuns_c ( int iMaxRows, int iStride );

	/// A row for the document, its attributes still to be filled in.
	uint32_t * AddRow ( uint64_t uDocid );
	bool IsFull () const { return m_iRows == m_iMaxRows; }
	/// Writes what was collected as a run and starts again.
	[[nodiscard]] bool Flush ( int iFD, CVexString & sError );

	const vex::Vector_T<int64_t> & GetRuns () const { return m_dRuns; } ///< in bytes
	/// The buffer, for who needs it after the last run.
	CVexFixedVector<uint32_t> & GetBuffer () { return m_dBuffer; }

private:
	const int m_iStride;
	const int m_iMaxRows;
	CVexFixedVector<uint32_t> m_dBuffer;
	int m_iRows = 0;
	vex::Vector_T<int64_t> m_dRuns;
};

/// One value of a multi-value attribute; the attribute counts in the order of MvaAttrs_t.
struct MvaEntry_t
{
	uint64_t m_uDocID;
	int m_iAttr;
	int64_t m_iValue;

	bool operator<( const MvaEntry_t & rhs ) const
	{
		if ( m_uDocID != rhs.m_uDocID )
			return m_uDocID < rhs.m_uDocID;
		return m_iAttr != rhs.m_iAttr ? m_iAttr < rhs.m_iAttr : m_iValue < rhs.m_iValue;
	}
};

class MvaRuns_c
{
public:
	/// The name stands in messages about the file.
	explicit MvaRuns_c ( const char * sName ) : m_sName ( sName ) {}

	[[nodiscard]] bool Open ( const CVexString & sPath, int iMaxEntries, CVexString & sError );
	/// Writes a run when the buffer is full.
	[[nodiscard]] bool Add ( const MvaEntry_t & tEntry, CVexString & sError )
	{
		m_dEntries[m_iEntries++] = tEntry;
		return m_iEntries < m_dEntries.GetLength () || Flush ( sError );
	}
	[[nodiscard]] bool Flush ( CVexString & sError );
	void Close () { m_tFile.Close (); }
	/// Frees the buffer after the last run.
	void FreeBuffer () { m_dEntries.Reset ( 0 ); }

	int64_t GetTotal () const { return m_iTotal; }
	const vex::Vector_T<int64_t> & GetRuns () const { return m_dRuns; } ///< in bytes
	int GetFD () const { return m_tFile.GetFD (); }

private:
	const char * m_sName;
	CVexAutofile m_tFile;
	CVexFixedVector<MvaEntry_t> m_dEntries;
	int m_iEntries = 0;
	int64_t m_iTotal = 0;
	vex::Vector_T<int64_t> m_dRuns;
};
