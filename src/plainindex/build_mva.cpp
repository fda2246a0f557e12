// Multi-value lists: those that queries of their own deliver join those of the documents, and all go to ".vxm". The
// file has, by ascending id, a record for each document with any value: its id as 8 bytes, then for every multi-value
// attribute the words of its list as 4 bytes and the list, ascending and without repetitions.

#include "plainindex/build_state.h"

#include <algorithm>

bool IndexBuild_c::BuildMVA ()
{
	MvaRuns_c tQueryMvas ( "temp_mva" );
	if ( m_tMvaAttrs.GetLength () )
	{
		m_tProgress.m_ePhase = CVexIndexProgress::PHASE_COLLECT_MVA;
		int iEntries = int ( m_tBudget.m_iMergeMemory / int64_t ( sizeof ( MvaEntry_t ) ) );
		if ( !tQueryMvas.Open ( Path ( "tmp3" ), iEntries, m_sError ) || !CollectQueryMvas ( tQueryMvas ) )
			return false;
		m_tProgress.Show ( true );
	}

	// Sources and the older index have delivered everything: now the files may be replaced.
	m_tKept.Reset ();
	if ( !IsInplace () )
		RetireOldFiles ();
	CVexWriter tWriter;
	if ( !tWriter.OpenFile ( Path ( "vxm" ), m_sError ) ||
		 ( m_tMvaAttrs.GetLength () && !MergeMvas ( tQueryMvas, tWriter ) ) )
		return false;
	tWriter.CloseFile ();
	m_tFieldMvas.Close ();
	return !tWriter.IsError ();
}

bool IndexBuild_c::CollectQueryMvas ( MvaRuns_c & tRuns )
{
	for ( CVexSource * pSource : m_dSources )
	{
		// a stream cannot be read again, and need not
		if ( std::all_of ( m_tMvaAttrs.m_dAttrs.begin (), m_tMvaAttrs.m_dAttrs.end (),
				 [&] ( int iAttr ) { return HasMvaInRows ( *pSource, iAttr ); } ) )
			continue;
		if ( !pSource->Connect ( m_sError ) )
			return false;
		for ( int i = 0; i < m_tMvaAttrs.GetLength (); i++ )
		{
			int iAttr = m_tMvaAttrs.m_dAttrs[i];
			if ( HasMvaInRows ( *pSource, iAttr ) )
				continue;
			if ( !pSource->IterateMultivaluedStart ( iAttr, m_sError ) )
				return false;
			while ( pSource->IterateMultivaluedNext () )
			{
				uint64_t uDocID = pSource->m_tCurrentDoc.m_uDocID;
				if ( m_tKept && m_tKept.IsKept ( iAttr ) && m_tKept.FindAttrs ( uDocID ) )
					continue;
				const uint32_t * pValue = pSource->m_dDocMva.Begin ();
				uint64_t uHigh = m_tMvaAttrs.IsWide ( i ) ? uint64_t ( pValue[1] ) << 32 : 0;
				int64_t iBefore = tRuns.GetTotal ();
				if ( !tRuns.Add ( { uDocID, i, int64_t ( uHigh | pValue[0] ) }, m_sError ) )
					return false;
				if ( tRuns.GetTotal () == iBefore )
					continue;
				m_tProgress.m_iAttrs += tRuns.GetTotal () - iBefore;
				m_tProgress.Show ( false );
			}
		}
		pSource->Disconnect ();
	}
	m_tProgress.m_iAttrs -= tRuns.GetTotal ();
	bool bFlushed = tRuns.Flush ( m_sError );
	m_tProgress.m_iAttrs += tRuns.GetTotal ();
	tRuns.FreeBuffer ();
	return bFlushed;
}

namespace
{
/// A value and the run that it came from.
struct MvaEntryTag_t : MvaEntry_t
{
	int m_iRun;
};

/// Collects the lists of one document and writes its record.
class MvaRecordWriter_c
{
public:
	MvaRecordWriter_c ( const MvaAttrs_t & tAttrs, CVexWriter & tWriter )
		: m_tAttrs ( tAttrs ), m_tWriter ( tWriter ), m_dLists ( tAttrs.GetLength () )
	{
	}

	void Add ( const MvaEntry_t & tEntry )
	{
		if ( !tEntry.m_uDocID )
			return; // a query may deliver ids that no document has
		if ( tEntry.m_uDocID != m_uDocID )
		{
			Flush ();
			m_uDocID = tEntry.m_uDocID;
		}
		vex::Vector_T<int64_t> & dList = m_dLists[tEntry.m_iAttr];
		if ( dList.IsEmpty () || dList.Last () != tEntry.m_iValue )
			dList.Add ( tEntry.m_iValue );
	}
	void Flush ()
	{
		if ( !m_uDocID )
			return;
		m_tWriter.PutOffset ( int64_t ( m_uDocID ) );
		for ( int i = 0; i < m_tAttrs.GetLength (); i++ )
		{
			bool bWide = m_tAttrs.IsWide ( i );
			m_tWriter.PutDword ( uint32_t ( m_dLists[i].GetLength () * ( bWide ? 2 : 1 ) ) );
			for ( int64_t iValue : m_dLists[i] )
				m_tWriter.PutBytes ( &iValue, bWide ? 8 : 4 );
			m_dLists[i].Resize ( 0 );
		}
		m_uDocID = 0;
	}

private:
	const MvaAttrs_t & m_tAttrs;
	CVexWriter & m_tWriter;
	uint64_t m_uDocID = 0;
	std::vector<vex::Vector_T<int64_t>> m_dLists;
};
} // namespace

bool IndexBuild_c::MergeMvas ( const MvaRuns_c & tQueryMvas, CVexWriter & tWriter )
{
	m_tProgress.m_ePhase = CVexIndexProgress::PHASE_SORT_MVA;
	m_tProgress.m_iAttrs = m_tProgress.m_iAttrsTotal = tQueryMvas.GetTotal () + m_tFieldMvas.GetTotal ();
	m_tProgress.Show ( false );

	int iRuns = int ( tQueryMvas.GetRuns ().GetLength () + m_tFieldMvas.GetRuns ().GetLength () );
	int iBinSize = CVexBin::CalcBinSize ( m_tBudget.m_iMergeMemory, iRuns, "sort_mva" );
	SharedFile_t tQueryFile{ tQueryMvas.GetFD () };
	SharedFile_t tFieldFile{ m_tFieldMvas.GetFD () };
	RunSet_t dRuns;
	vexOpenRuns ( dRuns, tQueryFile, tQueryMvas.GetRuns (), iBinSize );
	vexOpenRuns ( dRuns, tFieldFile, m_tFieldMvas.GetRuns (), iBinSize );

	CVexQueue<MvaEntryTag_t, VexLess_T<MvaEntry_t>> tQueue ( std::max ( iRuns, 1 ) );
	MvaEntryTag_t tEntry;
	for ( int i = 0; i < iRuns; i++ )
	{
		if ( dRuns[i]->ReadBytes ( static_cast<MvaEntry_t *> ( &tEntry ), sizeof ( MvaEntry_t ) ) !=
			 CVexBin::BIN_READ_OK )
			return vexFail ( m_sError, "sort_mva: warmup failed (io error?)" );
		tEntry.m_iRun = i;
		tQueue.Push ( tEntry );
	}

	MvaRecordWriter_c tRecords ( m_tMvaAttrs, tWriter );
	while ( tQueue.GetLength () )
	{
		tEntry = tQueue.Root ();
		tRecords.Add ( tEntry );
		tQueue.Pop ();
		switch ( dRuns[tEntry.m_iRun]->ReadBytes ( static_cast<MvaEntry_t *> ( &tEntry ), sizeof ( MvaEntry_t ) ) )
		{
		case CVexBin::BIN_READ_OK: tQueue.Push ( tEntry ); break;
		case CVexBin::BIN_READ_EOF: break;
		default: return vexFail ( m_sError, "sort_mva: read error" );
		}
	}
	tRecords.Flush ();
	m_tProgress.Show ( true );
	return true;
}
