#include "rt/segment_codecs.h"

#include "base/attr_types.h"

#include <algorithm>

void RtWordWriter_t::ZipWord ( const RtWord_t & tWord )
{
	VexTightVector_T<uint8_t> & dWords = m_tSegment.m_dWordStream;
	if ( ++m_iWords == m_iStep )
	{
		RtWordCheckpoint_t & tCheckpoint = m_tSegment.m_dCheckpointList.Add ();
		tCheckpoint.m_uWordKey = tWord.m_uWordKey;
		tCheckpoint.m_iWordPos = int ( dWords.GetLength () );
		if ( m_bKeywords )
		{
			vex::Vector_T<uint8_t> & dTexts = m_tSegment.m_dCheckpointText;
			tCheckpoint.m_uWordKey = uint64_t ( dTexts.GetLength () );
			int iLength = tWord.m_sWord[0];
			uint8_t * pText = dTexts.AddN ( iLength + 1 );
			memcpy ( pText, tWord.m_sWord + 1, size_t ( iLength ) );
			pText[iLength] = 0;
		}
		m_iWords = 1;
		m_uLastKey = 0;
		m_uLastDoclist = 0;
		m_sLast[0] = 0;
	}
	if ( m_bKeywords )
		ZipText ( tWord.m_sWord );
	else
		vexZipLow ( dWords, tWord.m_uWordKey - m_uLastKey );
	vexZipLow ( dWords, tWord.m_uDocCount );
	vexZipLow ( dWords, tWord.m_uHitCount );
	vexZipLow ( dWords, tWord.m_uDoclistPos - m_uLastDoclist );
	m_uLastKey = tWord.m_uWordKey;
	m_uLastDoclist = tWord.m_uDoclistPos;
}

void RtWordWriter_t::ZipText ( const uint8_t * sWord )
{
	VexTightVector_T<uint8_t> & dWords = m_tSegment.m_dWordStream;
	const int iLength = sWord[0];
	const int iMost = std::min<int> ( iLength, m_sLast[0] );
	int iShared = 0;
	while ( iShared < iMost && sWord[iShared + 1] == m_sLast[iShared + 1] )
		iShared++;
	const int iAdded = iLength - iShared;
	if ( iShared <= 15 && iAdded <= 8 )
		dWords.Add ( uint8_t ( 0x80 + ( iAdded - 1 ) * 16 + iShared ) );
	else
	{
		dWords.Add ( uint8_t ( iAdded ) );
		dWords.Add ( uint8_t ( iShared ) );
	}
	memcpy ( dWords.AddN ( iAdded ), sWord + 1 + iShared, size_t ( iAdded ) );
	memcpy ( m_sLast, sWord, size_t ( iLength ) + 1 );
}

int RtWordReader_t::FindBlock ( std::string_view sWord, uint64_t uWordID ) const
{
	const vex::Vector_T<RtWordCheckpoint_t> & dBlocks = m_tSegment.m_dCheckpointList;
	auto fnBehind = [&] ( uint64_t uID, const RtWordCheckpoint_t & tBlock )
	{
		if ( !m_bKeywords )
			return uID < tBlock.m_uWordKey;
		const uint8_t * sFirst = m_tSegment.m_dCheckpointText.Begin () + tBlock.m_uWordKey;
		return sWord < std::string_view ( reinterpret_cast<const char *> ( sFirst ) );
	};
	return int ( std::upper_bound ( dBlocks.begin (), dBlocks.end (), uWordID, fnBehind ) - dBlocks.begin () );
}

const RtWord_t * RtWordReader_t::FindWord ( std::string_view sWord, uint64_t uWordID )
{
	if ( m_bKeywords ? sWord.empty () || sWord.size () > 255 : !uWordID )
		return nullptr;
	uint8_t sSought[256];
	RtWord_t tSought;
	tSought.m_uWordKey = uWordID;
	if ( m_bKeywords )
	{
		sSought[0] = uint8_t ( sWord.size () );
		memcpy ( sSought + 1, sWord.data (), sWord.size () );
		tSought.m_sWord = sSought;
	}
	SetBlock ( FindBlock ( sWord, uWordID ) );
	while ( const RtWord_t * pWord = UnzipWord () )
		if ( const int iOrder = vexCompareRtWords ( *pWord, tSought, m_bKeywords ); iOrder >= 0 )
			return iOrder ? nullptr : pWord;
	return nullptr;
}

const RtWord_t * RtWordReader_t::UnzipWord ()
{
	if ( m_pData >= m_pEnd )
		return nullptr;
	if ( m_bAtCheckpoint )
		m_bAtCheckpoint = false;
	else if ( ++m_iWords == m_iStep )
	{
		m_iWords = 1;
		m_iBlock++;
		m_tWord.m_uWordKey = 0;
		m_tWord.m_uDoclistPos = 0;
		m_sWord[0] = 0;
	}
	if ( !m_bKeywords )
		m_tWord.m_uWordKey += vexUnzipLow ( m_pData, m_pEnd );
	else if ( !UnzipText () )
		return nullptr;
	m_tWord.m_uDocCount = uint32_t ( vexUnzipLow ( m_pData, m_pEnd ) );
	m_tWord.m_uHitCount = uint32_t ( vexUnzipLow ( m_pData, m_pEnd ) );
	m_tWord.m_uDoclistPos += uint32_t ( vexUnzipLow ( m_pData, m_pEnd ) );
	return &m_tWord;
}

bool RtWordReader_t::UnzipText ()
{
	int iAdded = *m_pData++;
	int iShared = iAdded & 15;
	if ( iAdded & 0x80 )
		iAdded = ( iAdded - 0x80 ) / 16 + 1;
	else
		iShared = m_pData < m_pEnd ? *m_pData++ : 0;
	if ( iAdded > m_pEnd - m_pData || iShared + iAdded > 255 )
	{
		m_pData = m_pEnd;
		return false;
	}
	memcpy ( m_sWord + 1 + iShared, m_pData, size_t ( iAdded ) );
	m_pData += iAdded;
	m_sWord[0] = uint8_t ( iShared + iAdded );
	m_sWord[1 + iShared + iAdded] = 0;
	m_tWord.m_sWord = m_sWord;
	return true;
}

const uint32_t * RtRowIterator_t::GetNextAliveRow ()
{
	while ( m_iRow < m_tRows.m_iRowCount )
	{
		const uint32_t * pRow = m_tRows.GetRow ( m_iRow++ );
		const uint64_t uID = vexRowDocid ( pRow );
		while ( m_pKilled != m_pKilledEnd && *m_pKilled < uID )
			m_pKilled++;
		if ( m_pKilled == m_pKilledEnd || *m_pKilled != uID )
			return pRow;
	}
	return nullptr;
}
