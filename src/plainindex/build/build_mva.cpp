// Multi-value lists: those that queries of their own deliver follow those of a source's documents, over the same
// connection, and all go to ".vxm". The file has, by ascending id, a record for each document with any value: its id as
// 8 bytes, then for every multi-value attribute the words of its list as 4 bytes and the list, ascending and without
// repetitions.

#include "plainindex/build/build_state.h"

#include <algorithm>

bool IndexBuild_c::BuildMVA ()
{
	if ( m_tMvaAttrs.GetLength () )
	{
		m_tProgress.m_ePhase = CVexIndexProgress::PHASE_COLLECT_MVA;
		m_tProgress.m_iAttrs = m_tMvas.GetTotal ();
		m_tProgress.Show ( true );
	}

	// Sources and the older index have delivered everything: now the files may be replaced.
	m_tKept.Reset ();
	if ( !IsInplace () && !RetireOldFiles () )
		return false;
	CVexWriter tWriter;
	if ( !tWriter.OpenFile ( Path ( "vxm" ), m_sError ) || ( m_tMvaAttrs.GetLength () && !MergeMvas ( tWriter ) ) )
		return false;
	m_tMvas.Close ();
	return tWriter.CloseFile ();
}

bool IndexBuild_c::CollectQueryMvas ( CVexSource & tSource )
{
	for ( int i = 0; i < m_tMvaAttrs.GetLength (); i++ )
	{
		const int iAttr = m_tMvaAttrs.m_dAttrs[i];
		if ( HasMvaInRows ( tSource, iAttr ) )
			continue;
		if ( !tSource.IterateMultivaluedStart ( iAttr, m_sError ) )
			return false;
		while ( tSource.IterateMultivaluedNext () )
		{
			const uint64_t uDocID = tSource.m_tCurrentDoc.m_uDocID;
			if ( m_tKept && m_tKept.IsKept ( iAttr ) && m_tKept.HasDocid ( uDocID ) )
				continue;
			if ( !CollectMva ( uDocID, i, { tSource.m_dDocMva.Begin (), m_tMvaAttrs.IsWide ( i ) ? 2 : 1 } ) )
				return false;
			m_tProgress.m_iAttrs++;
		}
	}
	return true;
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

bool IndexBuild_c::MergeMvas ( CVexWriter & tWriter )
{
	m_tProgress.m_ePhase = CVexIndexProgress::PHASE_SORT_MVA;
	m_tProgress.m_iAttrs = m_tProgress.m_iAttrsTotal = m_tMvas.GetTotal ();
	m_tProgress.Show ( false );

	const int iRuns = int ( m_tMvas.GetRuns ().GetLength () );
	SharedFile_t tFile{ m_tMvas.GetFD () };
	RunSet_t dRuns;
	vexOpenRuns (
		dRuns, tFile, m_tMvas.GetRuns (), CVexBin::CalcBinSize ( m_tBudget.m_iMergeMemory, iRuns, "sort_mva" ) );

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
		tQueue.Pop ();
		// a run goes on while it stays ahead of the runner-up: mostly each has documents of its own
		const MvaEntry_t * pRival = tQueue.GetLength () ? &tQueue.Root () : nullptr;
		CVexBin & tRun = *dRuns[tEntry.m_iRun];
		CVexBin::ReadResult_e eResult;
		do
		{
			tRecords.Add ( tEntry );
			eResult = tRun.ReadBytes ( static_cast<MvaEntry_t *> ( &tEntry ), sizeof ( MvaEntry_t ) );
		} while ( eResult == CVexBin::BIN_READ_OK && ( !pRival || !( *pRival < tEntry ) ) );
		if ( eResult == CVexBin::BIN_READ_OK )
			tQueue.Push ( tEntry );
		else if ( eResult != CVexBin::BIN_READ_EOF )
			return vexFail ( m_sError, "sort_mva: read error" );
	}
	tRecords.Flush ();
	m_tProgress.Show ( true );
	return true;
}
