/*
 * Finds subtrees that occur more than once in a batch of queries, and gives the nodes of each such
 * group a common number and the size of the group. Before that the trees are rewritten in place,
 * for AND and then for OR, so that operands shared by different nodes form equal subtrees of their
 * own. Nodes that repeat a word are noted in advance and keep their operands untouched. Hashes are
 * the keys of all tables, so they are forgotten before each stage that follows a possible change.
 */
#include "query/fulltext/common_subtrees.h"

#include "base/open_hash.h"
#include "base/ordered_hash.h"
#include "query/fulltext/query_tree.h"

#include <algorithm>
#include <bit>
#include <string_view>
#include <unordered_map>
#include <unordered_set>
#include <vector>

namespace
{
/// Single words are cheap to read again.
bool IsCommonCandidate ( const XQNode_t & tNode )
{
	// A node that has only operands has 0 words and passes. A NOT passes even with a single word.
	return tNode.m_dWords.GetLength () != 1 || tNode.GetOp () == VEX_QUERY_NOT;
}

/// Zones are numbers in the list of one query.
bool HasZones ( const XQNode_t & tNode )
{
	if ( !tNode.m_dSpec.m_dZones.IsEmpty () )
		return true;
	for ( const XQNode_t * pChild : tNode.m_dChildren )
		if ( HasZones ( *pChild ) )
			return true;
	return false;
}

/// The nodes that have a word in two of their operands. It weighs what it does in the first one, so these have to keep
/// their order.
class RepeatingNodes_c
{
public:
	void AddQuery ( const XQNode_t & tRoot )
	{
		// The same word in two queries is no repetition, so the places start afresh. m_iWords runs
		// on, so no stored place lies before the first word of the current root.
		m_hLastPlaces.clear ();
		Walk ( tRoot );
	}
	bool Has ( const XQNode_t & tNode ) const { return m_hFound.contains ( &tNode ); }

private:
	struct Above_t
	{
		// The value of m_iWords on entering the node. It never falls from the root downwards,
		// which the binary search in AddWord needs.
		int m_iFirstWord;
		const XQNode_t * m_pNode;
	};
	std::vector<Above_t> m_dAbove; ///< from the root to the current node
	// The keys point into the words of the tree and do not own them.
	std::unordered_map<std::string_view, int> m_hLastPlaces;
	int m_iWords = 0;
	std::unordered_set<const XQNode_t *> m_hFound;

	void Walk ( const XQNode_t & tNode )
	{
		m_dAbove.push_back ( { m_iWords, &tNode } );
		for ( const XQNode_t * pChild : tNode.m_dChildren )
			Walk ( *pChild );
		for ( const XQKeyword_t & tWord : tNode.m_dWords )
			AddWord ( tWord );
		m_dAbove.pop_back ();
	}
	void AddWord ( const XQKeyword_t & tWord )
	{
		const auto [tLast, bNew] = m_hLastPlaces.try_emplace ( tWord.m_sWord.View (), m_iWords );
		if ( !bNew )
		{
			// the lowest node that has both places
			const auto tBelow = std::upper_bound ( m_dAbove.begin (), m_dAbove.end (), tLast->second,
				[] ( int iWord, const Above_t & tAbove ) { return iWord < tAbove.m_iFirstWord; } );
			// In x AND (y OR x) the places are 0, 1 and 2. At the second x the path starts at 0, 1
			// and 2, and the last start not above 0 is that of the AND, so the AND is noted.
			m_hFound.insert ( tBelow[-1].m_pNode );
			// Keeping the latest place makes the next repetition find the lowest node, not one
			// further up.
			tLast->second = m_iWords;
		}
		m_iWords++;
	}
};

/// Regroups the operands of one operator: those that several nodes share come together in a node of their own.
class RevealCommon_t
{
public:
	RevealCommon_t ( XQOperator_e eOp, const RepeatingNodes_c & tRepeating )
		: m_eOp ( eOp ), m_tRepeating ( tRepeating )
	{
	}

	void Transform ( VecTraits_T<XQNode_t *> dRoots )
	{
		// All trees are read before any is changed, so giving up here or in Intersect leaves them
		// as they were.
		for ( XQNode_t * pRoot : dRoots )
			if ( !Associate ( *pRoot ) )
				return;
		int iBits = 0;
		// Associate has limited the shared operands to MAX_BITS, so each one fits into a 64-bit
		// mask.
		for ( auto & tEntry : m_hOperands )
			if ( tEntry.m_tValue.m_bShared )
				tEntry.m_tValue.m_iBit = iBits++;
		if ( !iBits )
			return;
		for ( XQNode_t * pRoot : dRoots )
			CollectMasks ( *pRoot );
		if ( !Intersect () )
			return;
		Choose ();
		for ( XQNode_t * pRoot : dRoots )
			Regroup ( *pRoot );
	}

private:
	static constexpr int MAX_BITS = 63;
	/// Every pair of masks may give another one.
	static constexpr int MAX_MASKS = 256;

	struct Operand_t
	{
		uint64_t m_uParent = 0; ///< the first node that has it
		bool m_bShared = false;
		// Stays -1 for an operand that is not shared, which keeps it out of all masks and groups.
		int m_iBit = -1;
	};
	using NodeSet_t = vex::Vector_T<uint64_t>; ///< one bit for each node

	const XQOperator_e m_eOp;
	const RepeatingNodes_c & m_tRepeating;
	CVexOrderedHash<Operand_t, uint64_t, IdentityHash_fn, 128> m_hOperands; ///< by their hashes
	int m_iShared = 0;
	CVexHash<int> m_hNodes; ///< numbers from 1, by hashes
	CVexOrderedHash<NodeSet_t, uint64_t, IdentityHash_fn, 128> m_hMasks;
	vex::Vector_T<uint64_t> m_dChosen;

	bool IsOwn ( const XQNode_t & tNode ) const
	{
		// Grouping changes the order of operands, so repeating nodes are left out. A node without
		// children has nothing to regroup.
		return tNode.GetOp () == m_eOp && !tNode.m_dChildren.IsEmpty () && !m_tRepeating.Has ( tNode );
	}
	/// Words that must lie in one span of a zone stay together.
	int GetBit ( const XQNode_t & tOperand ) const
	{
		const Operand_t * pOperand = tOperand.m_dSpec.m_iZoneSpan ? nullptr : m_hOperands ( tOperand.GetHash () );
		return pOperand ? pOperand->m_iBit : -1;
	}

	bool Associate ( const XQNode_t & tNode )
	{
		for ( const XQNode_t * pChild : tNode.m_dChildren )
			if ( !Associate ( *pChild ) )
				return false;
		if ( !IsOwn ( tNode ) )
			return true;
		for ( const XQNode_t * pChild : tNode.m_dChildren )
		{
			// The table grows only for a new hash, which tells a first occurrence from a later
			// one. An operand is shared once a node with another hash has it too; two equal
			// parents do not count, as they match as a whole anyway.
			const int iOperands = m_hOperands.GetLength ();
			Operand_t & tOperand = m_hOperands.AddUnique ( pChild->GetHash () );
			if ( m_hOperands.GetLength () > iOperands )
				tOperand.m_uParent = tNode.GetHash ();
			else if ( tOperand.m_uParent != tNode.GetHash () && !std::exchange ( tOperand.m_bShared, true ) &&
					  ++m_iShared > MAX_BITS )
				return false;
		}
		return true;
	}

	void CollectMasks ( const XQNode_t & tNode )
	{
		uint64_t uMask = 0;
		if ( IsOwn ( tNode ) )
			for ( const XQNode_t * pChild : tNode.m_dChildren )
				if ( const int iBit = GetBit ( *pChild ); iBit >= 0 )
					uMask |= uint64_t ( 1 ) << iBit;
		if ( uMask )
		{
			// Equal nodes get the same number and so count once when masks are weighed.
			int & iNode = m_hNodes.Acquire ( int64_t ( tNode.GetHash () ) );
			if ( !iNode )
				iNode = m_hNodes.GetLength ();
			NodeSet_t & dNodes = m_hMasks.AddUnique ( uMask );
			// Node 70 needs two words and is bit 6 of the second.
			while ( dNodes.GetLength () <= iNode / 64 )
				dNodes.Add ( 0 );
			dNodes[iNode / 64] |= uint64_t ( 1 ) << ( iNode % 64 );
		}
		for ( const XQNode_t * pChild : tNode.m_dChildren )
			CollectMasks ( *pChild );
	}

	static void Merge ( NodeSet_t & dTo, const NodeSet_t & dFrom )
	{
		while ( dTo.GetLength () < dFrom.GetLength () )
			dTo.Add ( 0 );
		for ( int64_t i = 0; i < dFrom.GetLength (); i++ )
			dTo[i] |= dFrom[i];
	}

	/// Finds what every two nodes have in common, and what that has in common.
	bool Intersect ()
	{
		vex::Vector_T<uint64_t> dMasks;
		for ( const auto & tEntry : m_hMasks )
			dMasks.Add ( tEntry.m_tKey );
		// dMasks grows inside the loop, so a common part that is found gets its own turn against
		// all masks before it.
		for ( int64_t i = 0; i < dMasks.GetLength (); i++ )
			for ( int64_t j = 0; j < i; j++ )
			{
				const uint64_t uCommon = dMasks[i] & dMasks[j];
				// Bounds the work, since the number of pairs grows with the square of the masks.
				if ( dMasks.GetLength () > MAX_MASKS )
					return false;
				if ( !uCommon )
					continue;
				// Must be asked before AddUnique, which would make every mask exist. Masks 7 and
				// 14, for example, give 6, which then receives the nodes of both.
				if ( !m_hMasks.Exists ( uCommon ) )
					dMasks.Add ( uCommon );
				NodeSet_t & dNodes = m_hMasks.AddUnique ( uCommon );
				Merge ( dNodes, *m_hMasks ( dMasks[i] ) );
				Merge ( dNodes, *m_hMasks ( dMasks[j] ) );
			}
		return dMasks.GetLength () <= MAX_MASKS;
	}

	/// Takes the masks that save most, and their operands away from the others.
	void Choose ()
	{
		struct Weighted_t
		{
			int64_t m_iNodes;
			uint64_t m_uMask;
			int64_t GetWeight () const { return m_iNodes * m_iNodes * std::popcount ( m_uMask ); }
			// Turned round, so that sorting puts the heaviest first.
			bool operator<( const Weighted_t & rhs ) const { return GetWeight () > rhs.GetWeight (); }
		};
		vex::Vector_T<Weighted_t> dWeighted;
		for ( const auto & tEntry : m_hMasks )
		{
			int64_t iNodes = 0;
			for ( uint64_t uWord : tEntry.m_tValue )
				iNodes += std::popcount ( uWord );
			// What only one node has is not worth a group.
			if ( iNodes > 1 )
				dWeighted.Add ( { iNodes, tEntry.m_tKey } );
		}
		dWeighted.Sort ();
		uint64_t uTaken = 0;
		// Mask 6 with three nodes weighs 9 * 2 = 18, mask 3 with two nodes 4 * 2 = 8. So 6 is
		// taken whole and only 1 is left of 3. The chosen masks thus never overlap, and an operand
		// belongs to one group at most.
		for ( const Weighted_t & tWeighted : dWeighted )
			if ( const uint64_t uMask = tWeighted.m_uMask & ~uTaken )
			{
				m_dChosen.Add ( uMask );
				uTaken |= uMask;
			}
	}

	void Regroup ( XQNode_t & tNode )
	{
		// The node goes before its children, while its operands are still as Associate saw them
		// and their hashes lead to the right bits.
		if ( IsOwn ( tNode ) )
			RegroupChildren ( tNode );
		for ( XQNode_t * pChild : tNode.m_dChildren )
			Regroup ( *pChild );
	}

	void RegroupChildren ( XQNode_t & tNode )
	{
		vex::Vector_T<XQNode_t *> dRest;
		vex::Vector_T<int> dOrder; // groups by first use
		vex::Vector_T<vex::Vector_T<XQNode_t *>> dGroups;
		for ( int64_t i = 0; i < m_dChosen.GetLength (); i++ )
			dGroups.Add ( vex::Vector_T<XQNode_t *> () );
		bool bAnyPair = false;
		for ( XQNode_t * pChild : tNode.m_dChildren )
		{
			const int iBit = GetBit ( *pChild );
			int iGroup = 0;
			// Stops at the only group with this bit, or at the end if there is none.
			while ( iBit >= 0 && iGroup < m_dChosen.GetLength () && !( m_dChosen[iGroup] >> iBit & 1 ) )
				iGroup++;
			if ( iBit < 0 || iGroup == m_dChosen.GetLength () )
			{
				dRest.Add ( pChild );
				continue;
			}
			if ( dGroups[iGroup].IsEmpty () )
				dOrder.Add ( iGroup );
			dGroups[iGroup].Add ( pChild );
			bAnyPair |= dGroups[iGroup].GetLength () > 1;
		}
		// Without two operands in one group nothing is gained. If all operands fall into one
		// group, the node already is that group; this also stops Regroup from wrapping a new group
		// again when it descends into it.
		if ( !bAnyPair || ( dRest.IsEmpty () && dOrder.GetLength () == 1 ) )
			return;
		for ( int iGroup : dOrder )
		{
			// A group of one would only add a level, so its operand goes back to the rest.
			if ( dGroups[iGroup].GetLength () == 1 )
			{
				dRest.Add ( dGroups[iGroup][0] );
				continue;
			}
			XQNode_t * pGroup = new XQNode_t ( tNode.m_dSpec );
			pGroup->SetOp ( m_eOp, dGroups[iGroup] );
			dRest.Add ( pGroup );
		}
		tNode.SetOp ( m_eOp, dRest );
	}
};

class CommonSubtrees_c
{
public:
	void Collect ( const XQNode_t & tNode, bool bMark, bool bCollect )
	{
		if ( !IsCommonCandidate ( tNode ) )
			return;
		MarkedNode_t * pMarked = m_hNodes ( tNode.GetHash () );
		// bMark allows a node to count as found again, bCollect allows it to be stored as new. A
		// different subtree with the same hash is not counted, but its children still are looked
		// at.
		if ( bMark && pMarked && IsEqual ( *pMarked, tNode ) )
		{
			pMarked->MarkIt ( true );
			// The whole subtree is counted now, so its parts are visited without bMark. Those
			// already in the table lose a count instead of gaining one.
			for ( const XQNode_t * pChild : tNode.m_dChildren )
				Collect ( *pChild, false, bCollect && !m_hNodes.Exists ( pChild->GetHash () ) );
			return;
		}
		if ( bCollect && !pMarked )
			m_hNodes.AddUnique ( tNode.GetHash () ).m_pNode = &tNode;
		else if ( !bCollect && pMarked )
			pMarked->MarkIt ( false );
		for ( const XQNode_t * pChild : tNode.m_dChildren )
			Collect ( *pChild, bMark, bCollect );
	}

	/// Counts the nodes to sign first: each one tells how many there are.
	void Count ( XQNode_t & tNode )
	{
		// Needs the finished marks of all queries, because a later tree can still take a mark back
		// in Collect.
		MarkedNode_t * pMarked = IsCommonCandidate ( tNode ) ? m_hNodes ( tNode.GetHash () ) : nullptr;
		if ( pMarked && pMarked->m_bMarked && IsEqual ( *pMarked, tNode ) )
			pMarked->m_dSigned.Add ( &tNode );
		for ( XQNode_t * pChild : tNode.m_dChildren )
			Count ( *pChild );
	}

	int Sign ()
	{
		int iOrder = 0;
		for ( auto & tEntry : m_hNodes )
		{
			const vex::Vector_T<XQNode_t *> & dSigned = tEntry.m_tValue.m_dSigned;
			// A number is used up only by a group of two or more, so the numbers run from 0
			// without holes and the result is their count.
			if ( dSigned.GetLength () < 2 )
				continue;
			for ( XQNode_t * pNode : dSigned )
			{
				pNode->m_iOrder = iOrder;
				pNode->m_iCounter = int ( dSigned.GetLength () );
			}
			iOrder++;
		}
		return iOrder;
	}

private:
	struct MarkedNode_t
	{
		int m_iCounter = 1;
		// The first node found with this hash. It belongs to its tree, which must not change until
		// Sign is done.
		const XQNode_t * m_pNode = nullptr;
		bool m_bMarked = false;
		vex::Vector_T<XQNode_t *> m_dSigned;

		/// Parts of a subtree that was found again count with it, not by themselves.
		void MarkIt ( bool bMark )
		{
			if ( bMark )
			{
				m_bMarked = true;
				m_iCounter++;
				return;
			}
			// A part found twice by itself has count 2; when a larger subtree around it is found
			// again, it drops to 1 and loses its mark.
			if ( m_bMarked && m_iCounter > 1 )
				m_iCounter--;
			if ( m_iCounter <= 1 )
				m_bMarked = false;
		}
	};
	CVexOrderedHash<MarkedNode_t, uint64_t, IdentityHash_fn, 128> m_hNodes;

	static bool IsEqual ( const MarkedNode_t & tMarked, const XQNode_t & tNode )
	{
		return vexIsSameSubtree ( *tMarked.m_pNode, tNode ) && !HasZones ( tNode );
	}
};
} // namespace

int vexMarkCommonSubtrees ( int iQueries, const XQQuery_t * pQueries )
{
	vex::Vector_T<XQNode_t *> dRoots;
	for ( int i = 0; i < iQueries; i++ )
		if ( pQueries[i].m_pRoot )
			dRoots.Add ( pQueries[i].m_pRoot );
	// Done before any regrouping, as it goes by the order of the words in the queries. Nodes are
	// remembered by address, so new groups are not among them.
	RepeatingNodes_c tRepeating;
	for ( const XQNode_t * pRoot : dRoots )
		tRepeating.AddQuery ( *pRoot );
	// The OR pass works on trees that already contain the groups of the AND pass.
	for ( XQOperator_e eOp : { VEX_QUERY_AND, VEX_QUERY_OR } )
	{
		for ( XQNode_t * pRoot : dRoots )
			pRoot->ForgetHashes ();
		RevealCommon_t ( eOp, tRepeating ).Transform ( dRoots );
	}

	CommonSubtrees_c tSubtrees;
	for ( XQNode_t * pRoot : dRoots )
		pRoot->ForgetHashes ();
	for ( XQNode_t * pRoot : dRoots )
		tSubtrees.Collect ( *pRoot, true, true );
	// A pass of its own over all roots, after the last Collect, so that the first occurrence of a
	// subtree is signed like the later ones.
	for ( XQNode_t * pRoot : dRoots )
		tSubtrees.Count ( *pRoot );
	return tSubtrees.Sign ();
}
