/*
 * Turns the tree that the parser built into one that can be computed, or reports why it can't be.
 * FixupTree runs the passes in a fixed order: multiforms, field limits, stopwords, phrases of one
 * word, operands that match nothing, negations and thresholds. Two kinds of emptiness are kept
 * apart: a null pointer is an operand that simply vanishes, a VEX_QUERY_NULL node one that matches
 * no document. The passes don't free nodes but mark them with DropNode; m_dSpawned lists them
 * until the end, when the marked ones are deleted, or all of them after an error.
 */
#include "query/fulltext/parse_fixups.h"

#include "base/whole_characters.h"

namespace
{
// Keeps at most 255 bytes. The prefix must be shorter than the buffer, as the message is written
// behind it into the room that is left.
CVexString FormatMessage ( const char * sPrefix, const char * sFmt, va_list tArgs )
{
	char sMessage[257]; // one byte more than is kept, to cut between characters
	const int iPrefix = snprintf ( sMessage, sizeof ( sMessage ), "%s", sPrefix );
	vsnprintf ( sMessage + iPrefix, sizeof ( sMessage ) - size_t ( iPrefix ), sFmt, tArgs );
	sMessage[vexCutLength ( sMessage, 255 )] = '\0';
	return sMessage;
}

/// A node that was dropped is its own parent.
bool IsDropped ( const XQNode_t * pNode )
{
	return pNode->m_pParent == pNode;
}

bool IsNull ( const XQNode_t * pNode )
{
	return pNode->GetOp () == VEX_QUERY_NULL;
}
} // namespace

// Returns false in all cases, so that callers can write "return Error ( ... )". A later error
// replaces the text of an earlier one.
bool XQParseHelper_c::Error ( const char * sFmt, ... )
{
	va_list tArgs;
	va_start ( tArgs, sFmt );
	m_pParsed->m_sParseError = FormatMessage ( "query error: ", sFmt, tArgs );
	va_end ( tArgs );
	m_bError = true;
	return false;
}

// Keeps the last warning only and lets the parse go on.
void XQParseHelper_c::Warning ( const char * sFmt, ... )
{
	va_list tArgs;
	va_start ( tArgs, sFmt );
	m_pParsed->m_sParseWarning = FormatMessage ( "query warning: ", sFmt, tArgs );
	va_end ( tArgs );
}

// Nodes have to be made here to be freed after an error: Cleanup knows only those in m_dSpawned.
XQNode_t * XQParseHelper_c::SpawnNode ( const XQLimitSpec_t & tSpec )
{
	return m_dSpawned.Add ( new XQNode_t ( tSpec ) );
}

// Marks the whole subtree without freeing it, so pointers kept elsewhere can still be tested with
// IsDropped. A child that is to survive must be taken out of the list first.
void XQParseHelper_c::DropNode ( XQNode_t * pNode )
{
	for ( XQNode_t * pChild : pNode->m_dChildren )
		DropNode ( pChild );
	pNode->m_dChildren.Resize ( 0 );
	pNode->m_pParent = pNode;
}

void XQParseHelper_c::Cleanup ()
{
	for ( XQNode_t * pNode : m_dSpawned )
	{
		// The list holds each node once, so it is emptied of children first and no parent can
		// reach a child that is already gone.
		pNode->m_dChildren.Resize ( 0 );
		delete pNode;
	}
	m_dSpawned.Resize ( 0 );
}

// Returns null only after an error. A query with nothing left in it gives a fresh node without
// words, limited by tSpec.
XQNode_t * XQParseHelper_c::FixupTree ( XQNode_t * pRoot, const XQLimitSpec_t & tSpec )
{
	// Comes before the sweep, which would drop a node whose main word is a stopword and lose its
	// other forms with it.
	FixupDestForms ();
	if ( pRoot )
	{
		DeleteNodesWOFields ( pRoot );
		pRoot = SweepNulls ( pRoot );
	}
	if ( pRoot )
	{
		// Follows the sweep, because a phrase may be down to one word only after its stopwords are
		// gone.
		DowngradeSingleWordNodes ( pRoot );
		pRoot = FixupNulls ( pRoot );
	}
	if ( pRoot && !IsNull ( pRoot ) )
	{
		bool bOk = FixupNots ( pRoot ) && CheckQuorumProximity ( pRoot );
		// FixupNots pairs a negation with its siblings, and the root has none.
		if ( bOk && pRoot->GetOp () == VEX_QUERY_NOT )
			bOk = Error ( "query is non-computable (single NOT operator)" );
		if ( !bOk )
		{
			Cleanup ();
			return nullptr;
		}
	}
	if ( pRoot && IsNull ( pRoot ) )
	{
		DropNode ( pRoot );
		pRoot = nullptr;
	}

	// From here on the nodes that are left belong to the returned tree. The list is cleared so
	// that a later Cleanup doesn't free them.
	for ( XQNode_t * pNode : m_dSpawned )
		if ( IsDropped ( pNode ) )
			delete pNode;
	m_dSpawned.Resize ( 0 );
	return pRoot ? pRoot : new XQNode_t ( tSpec );
}

/// One word that became several is a node for each of them.
void XQParseHelper_c::FixupDestForms ()
{
	// The main word is followed by m_iCount forms that start at m_iFirst in m_dDestForms. A count
	// of 2 makes three nodes under an AND: the word itself and the forms m_iFirst and m_iFirst +
	// 1.
	for ( const Multiform_t & tMultiform : m_dMultiforms )
	{
		XQNode_t * pNode = tMultiform.m_pNode;
		if ( IsDropped ( pNode ) || pNode->m_dWords.IsEmpty () )
			continue;
		XQKeyword_t tWord = std::move ( pNode->m_dWords[0] );
		pNode->m_dWords.Resize ( 0 );
		const bool bExact = tWord.m_sWord.Length () > 1 && tWord.m_sWord.Begins ( "=" );
		// Taken off the word, which is copied for each form: the start mark belongs to the first
		// form only and the end mark to the last.
		const bool bFieldStart = std::exchange ( tWord.m_bFieldStart, false );
		const bool bFieldEnd = std::exchange ( tWord.m_bFieldEnd, false );

		vex::Vector_T<XQNode_t *> dWords;
		for ( int i = 0; i <= tMultiform.m_iCount; i++ )
		{
			if ( i )
			{
				const DestForm_t & tForm = m_dDestForms[tMultiform.m_iFirst + i - 1];
				tWord.m_iAtomPos = tForm.m_iAtomPos;
				// A form without text must stay without it, since SweepNulls knows stopwords by
				// that; a "=" in front would make it a word.
				tWord.m_sWord =
					bExact && tForm.m_sWord.cstr () ? vexFormat ( "=%s", tForm.m_sWord.cstr () ) : tForm.m_sWord;
			}
			dWords.Add ( SpawnNode ( pNode->m_dSpec ) )->m_dWords.Add ( tWord );
		}
		dWords[0]->m_dWords[0].m_bFieldStart = bFieldStart;
		dWords.Last ()->m_dWords[0].m_bFieldEnd = bFieldEnd;
		pNode->SetOp ( VEX_QUERY_AND, dWords );
	}
}

/// A limit to unknown fields only can't match.
void XQParseHelper_c::DeleteNodesWOFields ( XQNode_t * pNode )
{
	for ( int i = 0; i < pNode->m_dChildren.GetLength (); )
	{
		XQNode_t * pChild = pNode->m_dChildren[i];
		if ( pChild->m_dSpec.HasNoFields () )
		{
			DropNode ( pChild );
			// i stays where it is, as another child may now be in this place.
			pNode->m_dChildren.RemoveFast ( i );
			continue;
		}
		DeleteNodesWOFields ( pChild );
		i++;
	}
}

/// Puts the only child of a node in its place. Whether it lost other children matters to a negation: without a positive
/// part beside it, it matches nothing.
XQNode_t * XQParseHelper_c::CollapseNode ( XQNode_t * pNode, bool bLostChildren )
{
	// Needs exactly one child. It is taken out of the list before DropNode, which would mark it as
	// well. The caller has to put the returned node where pNode was.
	XQNode_t * pChild = pNode->m_dChildren[0];
	pChild->m_pParent = pNode->m_pParent;
	pNode->m_dChildren.Resize ( 0 );
	DropNode ( pNode );
	// In "the -leaf" with the stopword "the" only the negation is left; it becomes a node that
	// matches nothing instead of an error.
	if ( bLostChildren && pChild->GetOp () == VEX_QUERY_NOT )
	{
		for ( XQNode_t * pNegated : pChild->m_dChildren )
			DropNode ( pNegated );
		pChild->SetOp ( VEX_QUERY_NULL, nullptr );
	}
	return pChild;
}

/// Takes out stopwords and what is empty without them.
XQNode_t * XQParseHelper_c::SweepNulls ( XQNode_t * pNode )
{
	if ( !pNode->m_dWords.IsEmpty () )
	{
		// Moves the words that have a text to the front. They keep their positions, so a phrase
		// still knows the gap that a stopword left.
		int64_t iLeft = 0;
		for ( int64_t i = 0; i < pNode->m_dWords.GetLength (); i++ )
			if ( pNode->m_dWords[i].m_sWord.cstr () )
			{
				if ( i != iLeft )
					pNode->m_dWords[iLeft] = std::move ( pNode->m_dWords[i] );
				iLeft++;
			}
		pNode->m_dWords.Resize ( iLeft );
		if ( iLeft )
			return pNode;
		DropNode ( pNode );
		return nullptr;
	}

	int64_t iLeft = 0;
	bool bHasFirst = true;
	const int64_t iChildren = pNode->m_dChildren.GetLength ();
	// iLeft never passes i, so no child is overwritten before it is read. bHasFirst turns false
	// only when child 0 vanished.
	for ( int64_t i = 0; i < iChildren; i++ )
		if ( XQNode_t * pChild = SweepNulls ( pNode->m_dChildren[i] ) )
			pNode->m_dChildren[iLeft++] = pChild;
		else
			bHasFirst &= i > 0;
	pNode->m_dChildren.Resize ( iLeft );
	if ( !iLeft )
	{
		DropNode ( pNode );
		return nullptr;
	}
	// the others are only excluded
	if ( pNode->GetOp () == VEX_QUERY_NOTNEAR && !bHasFirst )
	{
		for ( XQNode_t * pExcluded : pNode->m_dChildren )
			DropNode ( pExcluded );
		pNode->SetOp ( VEX_QUERY_NULL, nullptr );
		return pNode;
	}
	// A negation keeps its single operand; for other operators one operand is the same as the
	// operand alone.
	if ( iLeft > 1 || pNode->GetOp () == VEX_QUERY_NOT )
		return pNode;
	return CollapseNode ( pNode, iLeft < iChildren );
}

void XQParseHelper_c::DowngradeSingleWordNodes ( XQNode_t * pNode )
{
	for ( XQNode_t * pChild : pNode->m_dChildren )
		DowngradeSingleWordNodes ( pChild );
	if ( pNode->m_dWords.GetLength () != 1 || !vexIsPhraseLike ( pNode->GetOp () ) )
		return;
	// A threshold of 3 with one word left can't be reached, so the user is told that it no longer
	// holds. A percentage is relative to the number of words and needs no warning.
	if ( pNode->GetOp () == VEX_QUERY_QUORUM && !pNode->m_bPercentOp && pNode->m_iOpArg > 1 )
		m_pParsed->m_sParseWarning =
			vexFormat ( "quorum threshold too high (words=%d, thresh=%d); replacing quorum operator with AND operator",
				1, pNode->m_iOpArg );
	pNode->SetOp ( VEX_QUERY_AND );
}

/// Decides what an operator is without an operand that matches nothing. Returns null for a negation of nothing: it
/// excludes no document.
XQNode_t * XQParseHelper_c::FixupNulls ( XQNode_t * pNode )
{
	if ( pNode->m_dChildren.IsEmpty () )
		return pNode;

	bool bNull = false;
	int64_t iLeft = 0;
	const int64_t iChildren = pNode->m_dChildren.GetLength ();
	for ( int64_t i = 0; i < iChildren; i++ )
	{
		XQNode_t * pChild = FixupNulls ( pNode->m_dChildren[i] );
		if ( pChild && IsNull ( pChild ) )
		{
			// An OR just loses the operand, and a NOT of nothing excludes nothing. MAYBE and
			// NOTNEAR depend on their first operand alone. Any other operator needs all its
			// operands, so one that matches nothing empties the whole node.
			switch ( pNode->GetOp () )
			{
			case VEX_QUERY_OR:
			case VEX_QUERY_NOT: break;
			case VEX_QUERY_MAYBE:
			case VEX_QUERY_NOTNEAR: bNull |= i == 0; break;
			default: bNull = true;
			}
			DropNode ( pChild );
			pChild = nullptr;
		}
		if ( pChild )
			pNode->m_dChildren[iLeft++] = pChild;
	}
	pNode->m_dChildren.Resize ( iLeft );

	// The null pointer tells the parent to leave the negation out: "a -b" is just a when b matches
	// nothing.
	if ( !iLeft && pNode->GetOp () == VEX_QUERY_NOT )
	{
		DropNode ( pNode );
		return nullptr;
	}
	// Also reached by an OR that lost all its operands.
	if ( bNull || !iLeft )
	{
		for ( XQNode_t * pChild : pNode->m_dChildren )
			DropNode ( pChild );
		pNode->SetOp ( VEX_QUERY_NULL, nullptr );
		return pNode;
	}
	// a negation that is left alone is reported for what it is
	if ( iLeft == 1 && iLeft < iChildren && pNode->m_dChildren[0]->GetOp () != VEX_QUERY_NOT )
		return CollapseNode ( pNode, false );
	return pNode;
}

/// Splits each node with negations into a positive and a negated part.
bool XQParseHelper_c::FixupNots ( XQNode_t * pNode )
{
	// Goes from the leaves up, so the children are settled before their parent is split. "a -b -c"
	// becomes an ANDNOT of AND(a) and an OR of the two NOT nodes.
	for ( XQNode_t * pChild : pNode->m_dChildren )
		if ( !FixupNots ( pChild ) )
			return false;

	vex::Vector_T<XQNode_t *> dNots;
	for ( int i = 0; i < pNode->m_dChildren.GetLength (); )
		if ( pNode->m_dChildren[i]->GetOp () == VEX_QUERY_NOT )
		{
			dNots.Add ( pNode->m_dChildren[i] );
			pNode->m_dChildren.RemoveFast ( i );
		}
		else
			i++;
	if ( dNots.IsEmpty () )
		return true;

	// Without a positive part there is nothing to take the documents away from.
	if ( pNode->m_dChildren.IsEmpty () )
		return Error ( "query is non-computable (node consists of NOT operators only)" );
	const XQOperator_e eOp = pNode->GetOp ();
	if ( eOp == VEX_QUERY_OR || eOp == VEX_QUERY_MAYBE || eOp == VEX_QUERY_NEAR )
		return Error ( "query is non-computable (NOT is not allowed within %s)", eOp == VEX_QUERY_OR	  ? "OR"
																				 : eOp == VEX_QUERY_MAYBE ? "MAYBE"
																										  : "NEAR" );
	if ( eOp == VEX_QUERY_BEFORE )
		return Error ( "query is non-computable (NOT cannot be used as before operand)" );

	// The node itself stays and only changes its operator, so the links from its parent remain
	// valid.
	XQNode_t * pPositive = SpawnNode ( pNode->m_dSpec );
	pPositive->SetOp ( VEX_QUERY_AND, pNode->m_dChildren );
	XQNode_t * pNegated = dNots[0];
	if ( dNots.GetLength () > 1 )
	{
		pNegated = SpawnNode ( pNode->m_dSpec );
		pNegated->SetOp ( VEX_QUERY_OR, dNots );
	}
	pNode->SetOp ( VEX_QUERY_ANDNOT, pPositive, pNegated );
	return true;
}

// Runs after single words were downgraded, so it sees only operators that still count. A
// percentage must lie from 1 to 100 and is reported as a fraction, 150 as 1.5; a plain quorum or
// proximity must be at least 1. Stops at the first violation.
bool XQParseHelper_c::CheckQuorumProximity ( const XQNode_t * pNode )
{
	const int iArg = pNode->m_iOpArg;
	if ( pNode->GetOp () == VEX_QUERY_QUORUM )
	{
		if ( pNode->m_bPercentOp && ( iArg < 1 || iArg > 100 ) )
			return Error ( "quorum threshold out of bounds 0.0 and 1.0f (%f)", iArg * 0.01 );
		if ( iArg < 1 )
			return Error ( "quorum threshold too low (%d)", iArg );
	}
	if ( pNode->GetOp () == VEX_QUERY_PROXIMITY && iArg < 1 )
		return Error ( "proximity threshold too low (%d)", iArg );
	for ( const XQNode_t * pChild : pNode->m_dChildren )
		if ( !CheckQuorumProximity ( pChild ) )
			return false;
	return true;
}
