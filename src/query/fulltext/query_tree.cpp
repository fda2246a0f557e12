/*
 * Builds, limits, hashes, compares and copies the trees that stand for queries. Nodes own their
 * children by raw pointers: AddChild() also sets the parent, and deleting a node deletes all below
 * it. Limits of fields and zones are handed down the tree, but only fill gaps. Two subtrees are
 * compared by their cached hashes first and then node by node.
 */
#include "query/fulltext/query_tree.h"

#include "base/checksum.h"

#include <bit>

XQLimitSpec_t::XQLimitSpec_t ( const XQLimitSpec_t & rhs ) : XQLimitSpec_t ()
{
	*this = rhs;
}

XQLimitSpec_t & XQLimitSpec_t::operator= ( const XQLimitSpec_t & rhs )
{
	if ( this == &rhs )
		return *this;
	// What follows copies only the limits that rhs has, so the old ones must go first. A zone span
	// is taken over only together with zones.
	Reset ();
	if ( rhs.m_bFieldSpec )
		SetFieldSpec ( rhs.m_dFieldMask, rhs.m_iFieldMaxPos );
	if ( !rhs.m_dZones.IsEmpty () )
		SetZoneSpec ( rhs.m_dZones, rhs.m_iZoneSpan );
	return *this;
}

void XQLimitSpec_t::Reset ()
{
	m_bFieldSpec = false;
	// Clearing and then negating sets every bit: no limit means all fields.
	m_dFieldMask.UnsetAll ();
	m_dFieldMask.Negate ();
	m_iFieldMaxPos = 0;
	m_dZones.Reset ();
	m_iZoneSpan = 0;
}

void XQLimitSpec_t::SetFieldSpec ( const FieldMask_t & dMask, int iMaxPos )
{
	// Set even if the mask has all fields. The flag, not the mask, keeps a later outer limit from
	// replacing this one.
	m_bFieldSpec = true;
	m_dFieldMask = dMask;
	m_iFieldMaxPos = iMaxPos;
}

void XQLimitSpec_t::SetZoneSpec ( const vex::Vector_T<int> & dZones, int iZoneSpan )
{
	m_dZones = dZones;
	m_iZoneSpan = iZoneSpan;
}

bool XQLimitSpec_t::HasAllFields () const
{
	// Every bit of the mask counts, also those past the last field of a schema. With three fields,
	// a mask of 7 is still a limit.
	for ( uint32_t uWord : m_dFieldMask.m_dMask )
		if ( ~uWord )
			return false;
	return true;
}

bool XQLimitSpec_t::HasNoFields () const
{
	for ( uint32_t uWord : m_dFieldMask.m_dMask )
		if ( uWord )
			return false;
	return true;
}

bool XQLimitSpec_t::operator== ( const XQLimitSpec_t & rhs ) const
{
	// m_bFieldSpec takes no part, so naming all fields equals having no field limit. Zones must be
	// in the same order.
	return !memcmp ( m_dFieldMask.m_dMask, rhs.m_dFieldMask.m_dMask, sizeof ( m_dFieldMask.m_dMask ) ) &&
		   m_iFieldMaxPos == rhs.m_iFieldMaxPos && m_iZoneSpan == rhs.m_iZoneSpan &&
		   std::equal ( m_dZones.begin (), m_dZones.end (), rhs.m_dZones.begin (), rhs.m_dZones.end () );
}

XQNode_t::~XQNode_t ()
{
	// A child that moves to another tree must leave m_dChildren before this node is deleted.
	for ( XQNode_t * pChild : m_dChildren )
		delete pChild;
}

void XQNode_t::SetOp ( XQOperator_e eOp, XQNode_t * pLeft, XQNode_t * pRight )
{
	m_eOp = eOp;
	// The old children are dropped, not deleted. The caller must have them elsewhere by now, for
	// instance as pLeft.
	m_dChildren.Resize ( 0 );
	if ( pLeft )
		AddChild ( pLeft );
	if ( pRight )
		AddChild ( pRight );
}

void XQNode_t::SetOp ( XQOperator_e eOp, vex::Vector_T<XQNode_t *> & dChildren )
{
	m_eOp = eOp;
	// The caller's vector now holds the former children, whose parent pointers still lead here;
	// the caller has to take care of them.
	m_dChildren.SwapData ( dChildren );
	for ( XQNode_t * pChild : m_dChildren )
		pChild->m_pParent = this;
}

void XQNode_t::AddChild ( XQNode_t * pChild )
{
	m_dChildren.Add ( pChild );
	pChild->m_pParent = this;
}

void XQNode_t::SetFieldSpec ( const FieldMask_t & dMask, int iMaxPos )
{
	// The walk goes on below a node that keeps its own limit. A child there that has none gets the
	// mask passed in, not that of its parent.
	if ( !m_dSpec.m_bFieldSpec )
		m_dSpec.SetFieldSpec ( dMask, iMaxPos );
	for ( XQNode_t * pChild : m_dChildren )
		pChild->SetFieldSpec ( dMask, iMaxPos );
}

void XQNode_t::SetZoneSpec ( const vex::Vector_T<int> & dZones, int iZoneSpan )
{
	if ( m_dSpec.m_dZones.IsEmpty () )
		m_dSpec.SetZoneSpec ( dZones, iZoneSpan );
	for ( XQNode_t * pChild : m_dChildren )
		pChild->SetZoneSpec ( dZones, iZoneSpan );
}

void XQNode_t::CopySpecs ( const XQNode_t & tFrom )
{
	// Fills the gaps of this node alone; the children are not touched, unlike in SetFieldSpec()
	// and SetZoneSpec().
	if ( !m_dSpec.m_bFieldSpec && tFrom.m_dSpec.m_bFieldSpec )
		m_dSpec.SetFieldSpec ( tFrom.m_dSpec.m_dFieldMask, tFrom.m_dSpec.m_iFieldMaxPos );
	if ( m_dSpec.m_dZones.IsEmpty () && !tFrom.m_dSpec.m_dZones.IsEmpty () )
		m_dSpec.SetZoneSpec ( tFrom.m_dSpec.m_dZones, tFrom.m_dSpec.m_iZoneSpan );
}

void XQNode_t::ClearFieldMask ()
{
	// m_bFieldSpec and the position limit stay, so a node that had a field limit still ignores a
	// later SetFieldSpec().
	m_dSpec.m_dFieldMask.UnsetAll ();
	m_dSpec.m_dFieldMask.Negate ();
	for ( XQNode_t * pChild : m_dChildren )
		pChild->ClearFieldMask ();
}

uint64_t XQNode_t::GetHash () const
{
	// Zero stands for a hash that is not known yet. Should a real hash be zero, it is merely
	// computed again each time.
	if ( m_uHash )
		return m_uHash;
	uint64_t uHash = 0;
	// Adding 100 between the XORs makes the order count; XOR alone would give "a b" and "b a" the
	// same hash.
	for ( const XQKeyword_t & tWord : m_dWords )
		uHash = ( uHash ^ vexFNV64 ( tWord.m_sWord.cstr () ) ) + 100;
	for ( const XQNode_t * pChild : m_dChildren )
		uHash = ( uHash ^ pChild->GetHash () ) + 100;
	// Limits, places and m_iOpArg are left out, so proximities of 2 and 3 over the same words
	// share a hash.
	const char sOp[] = { char ( m_eOp ), '\0' };
	m_uHash = vexFNV64 ( sOp ) ^ ( uHash + 1000000 );
	return m_uHash;
}

void XQNode_t::ForgetHashes ()
{
	// The nodes above keep their hashes, so after a change call this on the root, or on the
	// highest node that will be hashed again.
	m_uHash = 0;
	for ( XQNode_t * pChild : m_dChildren )
		pChild->ForgetHashes ();
}

XQNode_t * XQNode_t::Clone () const
{
	// Members are copied one by one, so a new member of the node needs a line here. The hash,
	// m_iOrder and m_iCounter start afresh in the copy.
	XQNode_t * pCopy = CopyKeywordNode ();
	pCopy->m_eOp = m_eOp;
	pCopy->m_iOpArg = m_iOpArg;
	pCopy->m_iAtomPos = m_iAtomPos;
	pCopy->m_bVirtuallyPlain = m_bVirtuallyPlain;
	pCopy->m_bNotWeighted = m_bNotWeighted;
	pCopy->m_bPercentOp = m_bPercentOp;
	for ( const XQNode_t * pChild : m_dChildren )
		pCopy->AddChild ( pChild->Clone () );
	return pCopy;
}

XQNode_t * XQNode_t::CopyKeywordNode () const
{
	XQNode_t * pCopy = new XQNode_t ( m_dSpec );
	pCopy->m_dWords = m_dWords;
	return pCopy;
}

void vexMoveWordsToChildren ( XQNode_t & tNode )
{
	for ( XQKeyword_t & tWord : tNode.m_dWords )
	{
		// Each child is an AND node of one word with the limits of the whole, so it can be
		// rewritten by itself while the parent keeps its operator and argument.
		XQNode_t * pChild = new XQNode_t ( tNode.m_dSpec );
		pChild->m_iAtomPos = tWord.m_iAtomPos;
		pChild->m_bNotWeighted = tNode.m_bNotWeighted;
		pChild->m_dWords.Add ( std::move ( tWord ) );
		tNode.AddChild ( pChild );
	}
	tNode.m_dWords.Reset ();
	tNode.m_bVirtuallyPlain = true;
}

bool vexIsSameWord ( const XQKeyword_t & a, const XQKeyword_t & b, int iDistance )
{
	// Boosts are compared bit by bit, so 0.0 and -0.0 count as different.
	return b.m_iAtomPos - a.m_iAtomPos == iDistance && a.m_sWord == b.m_sWord &&
		   a.m_iSkippedBefore == b.m_iSkippedBefore && a.m_bFieldStart == b.m_bFieldStart &&
		   a.m_bFieldEnd == b.m_bFieldEnd && a.m_bFullStop == b.m_bFullStop &&
		   std::bit_cast<uint32_t> ( a.m_fBoost ) == std::bit_cast<uint32_t> ( b.m_fBoost ) &&
		   a.m_bExpanded == b.m_bExpanded && a.m_bExcluded == b.m_bExcluded && a.m_bMorphed == b.m_bMorphed &&
		   a.m_pPayload == b.m_pPayload;
}

namespace
{
// Walks two trees in step. It remembers the distance between the first two words, so each
// comparison needs a new object.
class SubtreeComparison_c
{
public:
	bool IsSame ( const XQNode_t & a, const XQNode_t & b )
	{
		// The equal lengths checked here let the loops below use one index for both nodes.
		if ( a.GetOp () != b.GetOp () || a.m_iOpArg != b.m_iOpArg || a.m_bPercentOp != b.m_bPercentOp ||
			 a.m_bVirtuallyPlain != b.m_bVirtuallyPlain || a.m_bNotWeighted != b.m_bNotWeighted ||
			 a.m_dWords.GetLength () != b.m_dWords.GetLength () ||
			 a.m_dChildren.GetLength () != b.m_dChildren.GetLength () || !( a.m_dSpec == b.m_dSpec ) )
			return false;
		for ( int i = 0; i < a.m_dWords.GetLength (); i++ )
			if ( !IsSame ( a.m_dWords[i], b.m_dWords[i] ) )
				return false;
		for ( int i = 0; i < a.m_dChildren.GetLength (); i++ )
			if ( !IsSame ( *a.m_dChildren[i], *b.m_dChildren[i] ) )
				return false;
		return true;
	}

private:
	bool m_bFirst = true;
	int m_iDistance = 0;

	bool IsSame ( const XQKeyword_t & a, const XQKeyword_t & b )
	{
		// The first pair of the whole walk sets the distance for all others. Words at 1 and 2
		// match words at 5 and 6 with a distance of 4; against 5 and 7 the second pair fails.
		if ( std::exchange ( m_bFirst, false ) )
			m_iDistance = b.m_iAtomPos - a.m_iAtomPos;
		return vexIsSameWord ( a, b, m_iDistance );
	}
};
} // namespace

bool vexIsSameSubtree ( const XQNode_t & a, const XQNode_t & b )
{
	// Different hashes settle most cases without a walk. They must be up to date: a stale one
	// makes equal trees look different.
	return a.GetHash () == b.GetHash () && SubtreeComparison_c ().IsSame ( a, b );
}

XQQuery_t * XQQuery_t::Clone () const
{
	XQQuery_t * pCopy = new XQQuery_t;
	// The nodes refer to zones by their index in this list, so it has to go along with the tree.
	pCopy->m_dZones = m_dZones;
	pCopy->m_pRoot = m_pRoot->Clone ();
	pCopy->m_bKeepZoneSpans = m_bKeepZoneSpans;
	pCopy->m_bSingleWord = m_bSingleWord;
	pCopy->m_bEmpty = m_bEmpty;
	return pCopy;
}
