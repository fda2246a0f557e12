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
		for ( uint64_t uPlace; ( uPlace = pDoc->m_uDocid - m_uFirst ) < uSize; pDoc++ )
			Add ( uPlace, { pDoc->m_fTFIDF, pDoc->m_uDocFields } );
		return pDoc;
	}
	/// An empty window over the same ids, for weights that must be summed up before they are added here.
	Window_c & GetInner ()
	{
		if ( !m_pInner )
			m_pInner = std::make_unique<Window_c> ();
		m_pInner->MoveTo ( m_uFirst );
		return *m_pInner;
	}
	void AddInner ()
	{
		m_pInner->Take (
			[this] ( uint64_t uPlace, const Cell_t & tCell )
			{
				Add ( uPlace, tCell );
				return true;
			} );
	}
	/// Costs little when all documents were taken, as they are but for a search that ends early.
	void Clear ()
	{
		Take ( [] ( uint64_t, const Cell_t & ) { return true; } );
	}
	/// Moves up to so many documents to pDocs and returns their number.
	int Take ( ExtDoc_t * pDocs, int iWanted )
	{
		int iDocs = 0;
		Take (
			[&] ( uint64_t uPlace, const Cell_t & tCell )
			{
				pDocs[iDocs++] = { m_uFirst + uPlace, nullptr, 0, tCell.m_uFields, tCell.m_fWeight };
				return iDocs < iWanted;
			} );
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
	size_t m_uWord = 0; ///< of m_dFound; those before are 0 when documents are taken
	uint64_t m_uFirst = 0;
	uint64_t m_uEnd = 0;
	std::unique_ptr<Window_c> m_pInner;

	void Add ( uint64_t uPlace, const Cell_t & tAdded )
	{
		Cell_t & tCell = m_dCells[uPlace];
		tCell = { tCell.m_fWeight + tAdded.m_fWeight, tCell.m_uFields | tAdded.m_uFields };
		m_dFound[uPlace / 64] |= 1ull << uPlace % 64;
	}
	/// In ascending order, until fnTake has enough.
	template <typename TAKE> void Take ( TAKE && fnTake )
	{
		for ( ; m_uWord < std::size ( m_dFound ); m_uWord++ )
			for ( uint64_t & uFound = m_dFound[m_uWord]; uFound; )
			{
				const uint64_t uPlace = m_uWord * 64 + uint64_t ( std::countr_zero ( uFound ) );
				uFound &= uFound - 1;
				if ( !fnTake ( uPlace, std::exchange ( m_dCells[uPlace], Cell_t () ) ) )
					return;
			}
		m_uWord = 0;
	}
};

ExtOrWindow_c::Operand_t::Operand_t ( ExtNode_i * pNode )
	: m_pNode ( pNode ), m_pInner ( dynamic_cast<ExtOrWindow_c *> ( pNode ) )
{
}

void ExtOrWindow_c::Operand_t::AddTo ( Window_c & tWindow )
{
	if ( m_uNext >= tWindow.GetEnd () )
		return;
	if ( m_pInner )
	{
		m_pInner->AddTo ( tWindow );
		m_uNext = m_pInner->GetNext ();
		return;
	}
	while ( true )
	{
		if ( m_pDoc )
			m_pDoc = tWindow.Add ( m_pDoc );
		m_uNext = m_pDoc ? m_pDoc->m_uDocid : DOCID_MAX;
		if ( m_uNext != DOCID_MAX )
			return;
		m_pDoc = m_pNode->GetDocsChunk ();
		if ( !m_pDoc )
			return;
	}
}

ExtOrWindow_c::ExtOrWindow_c ( ExtNode_i * pLeft, ExtNode_i * pRight, const IVexQwordSetup & tSetup )
	: ExtTwofer_c ( pLeft, pRight, tSetup ), m_tFirst ( pLeft ), m_tSecond ( pRight )
{
	// A sum of two is the same in either order. The first operand finds the window empty and needs none of its own,
	// which matters when it has operands itself.
	if ( !m_tFirst.m_pInner )
		std::swap ( m_tFirst, m_tSecond );
}

ExtOrWindow_c::~ExtOrWindow_c () = default;

void ExtOrWindow_c::Reset ( const IVexQwordSetup & tSetup )
{
	ExtTwofer_c::Reset ( tSetup );
	for ( Operand_t * pOperand : { &m_tFirst, &m_tSecond } )
		*pOperand = Operand_t ( pOperand->m_pNode );
	if ( m_pWindow )
		m_pWindow->Clear ();
}

void ExtOrWindow_c::AddTo ( Window_c & tWindow )
{
	m_tFirst.AddTo ( tWindow );
	if ( !m_tSecond.m_pInner )
		m_tSecond.AddTo ( tWindow );
	else if ( m_tSecond.m_uNext < tWindow.GetEnd () )
	{
		m_tSecond.AddTo ( tWindow.GetInner () );
		tWindow.AddInner ();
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
		if ( iDocs == m_iMaxChunk || GetNext () == DOCID_MAX )
			return ReturnDocsChunk ( iDocs );
		m_pWindow->MoveTo ( GetNext () );
		AddTo ( *m_pWindow );
	}
}

const ExtHit_t * ExtOrWindow_c::GetHitsChunk ( const ExtDoc_t * )
{
	vexDie ( "INTERNAL ERROR: hits wanted of an OR that has none" );
}
