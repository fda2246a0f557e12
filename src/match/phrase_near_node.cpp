/*
 * Builds the AND below phrase and proximity nodes and feeds its hits to their matchers. Operands
 * are sorted by their number of documents and joined by ExtAndWords_c if it takes them, else by a
 * tree of ExtAnd_c. ReadHits then hands out the hits of a document in parts, in the order of their
 * places.
 */
#include "match/phrase_near_node.h"

#include "match/and_words_node.h"
#include "match/boolean_nodes.h"

#include <algorithm>
#include <span>

namespace
{
struct Operand_t
{
	// The place in the query, counted from 1, has to be noted before sorting: counts of 900, 20
	// and 300 give the order 2, 3, 1.
	ExtNode_i * m_pNode;
	uint16_t m_uNodepos;
	int m_iDocs;
};
} // namespace

/// A chain, so that the rarest operand leads; of many operands halves, since each one in a chain copies the hits of all
/// before it.
static ExtNode_i * JoinOperands ( std::span<const Operand_t> dOperands, bool bHalves, const IVexQwordSetup & tSetup )
{
	if ( dOperands.size () == 1 )
		return dOperands[0].m_pNode;
	// Five operands are split into 2 and 3 by halves, or 4 and 1 in a chain. Neither side is ever
	// empty, which ends the recursion.
	const auto dLeft = dOperands.first ( bHalves ? dOperands.size () / 2 : dOperands.size () - 1 );
	const auto dRight = dOperands.subspan ( dLeft.size () );
	auto * pAnd =
		new ExtAnd_c ( JoinOperands ( dLeft, bHalves, tSetup ), JoinOperands ( dRight, bHalves, tSetup ), tSetup );
	// A side of several operands gets 0, as its places were set further down.
	const auto fnNodepos = [] ( std::span<const Operand_t> dSide )
	{ return dSide.size () == 1 ? dSide[0].m_uNodepos : uint16_t ( 0 ); };
	pAnd->SetNodePos ( fnNodepos ( dLeft ), fnNodepos ( dRight ) );
	return pAnd;
}

static ExtNode_i * JoinOperands ( const ExtOperands_t & dOperands, const TreeArgs_t & tArgs )
{
	vex::Vector_T<Operand_t> dOrder;
	for ( ExtNode_i * pNode : dOperands )
		dOrder.Add ( { pNode, uint16_t ( dOrder.GetLength () + 1 ), pNode->GetDocsCount () } );
	dOrder.Sort ( VexMemberFunctor_T ( &Operand_t::m_iDocs ) );

	ExtOperands_t dSorted;
	vex::Vector_T<uint16_t> dNodepos;
	for ( const Operand_t & tOperand : dOrder )
	{
		dSorted.Add ( tOperand.m_pNode );
		dNodepos.Add ( tOperand.m_uNodepos );
	}
	if ( ExtNode_i * pWords = ExtAndWords_c::Create ( dSorted, tArgs, dNodepos.Begin () ) )
		return pWords;
	const bool bHalves = dOrder.GetLength () >= VEX_MANY_OPERANDS && !tArgs.m_tSetup.m_pLimits->IsPredicted ();
	return JoinOperands ( { dOrder.begin (), dOrder.end () }, bHalves, tArgs.m_tSetup );
}

ExtNWayT::ExtNWayT ( const ExtOperands_t & dOperands, const TreeArgs_t & tArgs ) : ExtCollecting_c ( tArgs.m_tSetup )
{
	AddOperand ( JoinOperands ( dOperands, tArgs ) );
	m_pWords = dynamic_cast<ExtAndWords_c *> ( &Chain ().Node () );
	// The first operand of the query, not the rarest.
	m_iAtomPos = dOperands[0]->m_iAtomPos;
	AllocDocinfo ( tArgs.m_tSetup );
}

VecTraits_T<const ExtHit_t> ExtNWayT::ReadHits ()
{
	const auto fnIsLess = [] ( const ExtHit_t & a, const ExtHit_t & b )
	{
		return HitWithField ( a ) != HitWithField ( b ) ? HitWithField ( a ) < HitWithField ( b )
														: a.m_uQuerypos > b.m_uQuerypos;
	};

	m_dHitsRead.Resize ( 0 );
	bool bSorted = true;
	OperandReader_c & tChain = Chain ();
	for ( const ExtHit_t * pHit = tChain.GetHit (); pHit; tChain.NextHit (), pHit = tChain.GetHit () )
	{
		if ( !m_dHitsRead.IsEmpty () )
		{
			const ExtHit_t & tLast = m_dHitsRead.Last ();
			// A part ends only where the place changes, so hits at one place stay together. With a
			// chunk of 4 and places 1, 2, 3, 5, 5, 8, five hits are returned and 8 opens the next
			// part. A part shorter than the chunk tells FindMatches that the document is done.
			if ( m_dHitsRead.GetLength () >= m_iMaxChunk && HitWithField ( *pHit ) != HitWithField ( tLast ) )
				break;
			bSorted = bSorted && !fnIsLess ( *pHit, tLast );
		}
		m_dHitsRead.Add ( *pHit );
	}
	if ( !bSorted )
		std::stable_sort ( m_dHitsRead.begin (), m_dHitsRead.end (), fnIsLess );
	return m_dHitsRead;
}
