#include "match/or_window_node.h"

#include "base/log.h"

#include <bit>

/// What the documents of a range of ids weigh so far.
class ExtOrWindow_c::Window_c : public ReusedMemory_c
{
public:
	/// The window must be empty.
	void MoveTo ( uint64_t uFirst )
	{
		m_uFirst = uFirst;
		m_uEnd = std::min ( uFirst, DOCID_MAX - SIZE ) + SIZE;
	}
	uint64_t GetEnd () const { return m_uEnd; }

	/// Returns the first document that lies outside of the window: behind it, unless the index is damaged.
	const ExtDoc_t * Add ( const ExtDoc_t * pDoc )
	{
		const uint64_t uSize = m_uEnd - m_uFirst;
		uint64_t uPlace = pDoc->m_uDocid - m_uFirst;
		if ( uPlace >= uSize )
			return pDoc;
		const uint64_t uFirst = uPlace;
		uint64_t uLast;
		do
		{
			Cell_t & tCell = m_dCells[uPlace];
			tCell = { tCell.m_fWeight + pDoc->m_fTFIDF, tCell.m_uFields | pDoc->m_uDocFields };
			m_dFound[uPlace / 64] |= 1ull << uPlace % 64;
			uLast = uPlace;
			uPlace = ( ++pDoc )->m_uDocid - m_uFirst;
		} while ( uPlace < uSize );
		m_uUsed |= ( 2ull << uLast / 64 ) - ( 1ull << uFirst / 64 );
		return pDoc;
	}
	/// Moves up to so many documents to pDocs and returns their number.
	int Take ( ExtDoc_t * pDocs, int iWanted )
	{
		int iDocs = 0;
		for ( ; m_uUsed; m_uUsed &= m_uUsed - 1 )
		{
			const uint64_t uWord = uint64_t ( std::countr_zero ( m_uUsed ) );
			uint64_t uFound = m_dFound[uWord];
			for ( ; uFound && iDocs < iWanted; uFound &= uFound - 1 )
			{
				const uint64_t uPlace = uWord * 64 + uint64_t ( std::countr_zero ( uFound ) );
				const Cell_t tCell = std::exchange ( m_dCells[uPlace], Cell_t () );
				pDocs[iDocs++] = { m_uFirst + uPlace, nullptr, 0, tCell.m_uFields, tCell.m_fWeight };
			}
			m_dFound[uWord] = uFound;
			if ( uFound )
				break;
		}
		return iDocs;
	}

private:
	/// Cells that fit into the nearest cache.
	static constexpr uint64_t SIZE = 4096;

	struct Cell_t
	{
		float m_fWeight = -0.0f; ///< unlike 0, it leaves every number as it is
		uint32_t m_uFields = 0;
	};
	Cell_t m_dCells[SIZE];
	uint64_t m_dFound[SIZE / 64] = {};
	static_assert ( SIZE / 64 == 64 );
	uint64_t m_uUsed = 0; ///< m_dFound[i] is 0 where bit i is
	uint64_t m_uFirst = 0;
	uint64_t m_uEnd = 0;
};

ExtOrWindow_c::ExtOrWindow_c ( const vex::Vector_T<ExtNode_i *> & dOperands, const IVexQwordSetup & tSetup )
	: ExtLongOr_c ( dOperands, tSetup ), m_dNext ( m_dOperands.size () )
{
}

ExtOrWindow_c::~ExtOrWindow_c () = default;

void ExtOrWindow_c::Reset ( const IVexQwordSetup & tSetup )
{
	ExtLongOr_c::Reset ( tSetup );
	std::fill ( m_dNext.begin (), m_dNext.end (), 0 );
	m_uNext = 0;
	EmptyWindow ();
}

/// Costs little when all documents were taken.
void ExtOrWindow_c::EmptyWindow ()
{
	while ( m_pWindow && m_pWindow->Take ( m_dDocs, MAX_CHUNK ) )
		;
}

void ExtOrWindow_c::HintDocid ( uint64_t uMinID )
{
	if ( m_pWindow && uMinID < m_pWindow->GetEnd () )
		return; // what it has is passed over faster than taken out
	EmptyWindow ();
	m_uNext = DOCID_MAX;
	for ( size_t i = 0; i < m_dNext.size (); i++ )
	{
		Operand_t & tOperand = m_dOperands[i];
		while ( m_dNext[i] < uMinID )
		{
			tOperand.m_pDoc = vexSkipDocs ( tOperand.m_pDoc, uMinID );
			if ( !tOperand.m_pDoc )
			{
				tOperand.m_pNode->HintDocid ( uMinID );
				tOperand.m_pDoc = tOperand.m_pNode->GetDocsChunk ();
			}
			m_dNext[i] = tOperand.m_pDoc ? tOperand.m_pDoc->m_uDocid : DOCID_MAX;
		}
		m_uNext = std::min ( m_uNext, m_dNext[i] );
	}
}

/// Returns the operand's next document behind the window.
uint64_t ExtOrWindow_c::AddDocs ( Operand_t & tOperand )
{
	while ( true )
	{
		if ( tOperand.m_pDoc )
			tOperand.m_pDoc = m_pWindow->Add ( tOperand.m_pDoc );
		if ( tOperand.m_pDoc && tOperand.m_pDoc->m_uDocid != DOCID_MAX )
			return tOperand.m_pDoc->m_uDocid;
		tOperand.m_pDoc = tOperand.m_pNode->GetDocsChunk ();
		if ( !tOperand.m_pDoc )
			return DOCID_MAX;
	}
}

void ExtOrWindow_c::FillWindow ()
{
	m_pWindow->MoveTo ( m_uNext );
	const uint64_t uEnd = m_pWindow->GetEnd ();
	m_uNext = DOCID_MAX;
	for ( size_t i = 0; i < m_dNext.size (); i++ )
	{
		// in the order of the query, which decides how weights are rounded
		if ( m_dNext[i] < uEnd )
			m_dNext[i] = AddDocs ( m_dOperands[i] );
		m_uNext = std::min ( m_uNext, m_dNext[i] );
	}
}

const ExtDoc_t * ExtOrWindow_c::GetDocsChunk ()
{
	if ( !m_pWindow )
		m_pWindow = std::make_unique<Window_c> ();
	int iDocs = 0;
	while ( true )
	{
		iDocs += m_pWindow->Take ( m_dDocs + iDocs, m_iMaxChunk - iDocs );
		if ( iDocs == m_iMaxChunk || m_uNext == DOCID_MAX )
			return ReturnDocsChunk ( iDocs );
		FillWindow ();
	}
}

const ExtHit_t * ExtOrWindow_c::GetHitsChunk ( const ExtDoc_t * )
{
	vexDie ( "INTERNAL ERROR: hits wanted of an OR that has none" );
}
