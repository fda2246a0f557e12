/*
 * Settles which kinds of widening a search uses and rewrites the query tree in two separate
 * passes. vexQueryExpandKeywords makes a keyword an OR of itself and its starred and exact forms;
 * vexExpandXQNode looks up patterns in the dictionary and puts the words found in their place.
 * Both go down recursively, move the words of phrase-like nodes into children so that each can be
 * replaced alone, and hang the returned node back into its parent. The second pass carries one
 * context through the tree, with the limits, the statistics, the payloads and whether the current
 * part excludes documents.
 */
#include "query/fulltext/keyword_expansion.h"

#include "base/whole_characters.h"
#include "base/wildcard.h"
#include "index/query_result.h"
#include "index/search_limits.h"
#include "query/fulltext/query_tree.h"
#include "text/dictionary/dictionary.h"

// An explicit option replaces the index's flags altogether, then the bits that the index can't
// serve are cleared. QUERY_OPT_ENABLED gives 1 | 2 = 3; an index without prefixes and infixes
// leaves 1, and one without exact words as well leaves 0.
int ExpandKeywords ( int iIndexFlags, QueryOption_e eOption, const CVexIndexSettings & tSettings )
{
	const bool bParts = tSettings.m_iMinPrefixLen > 0 || tSettings.m_iMinInfixLen > 0;
	int iFlags = iIndexFlags;
	if ( eOption != QUERY_OPT_DEFAULT )
		iFlags = eOption == QUERY_OPT_ENABLED	   ? KWE_EXACT | KWE_STAR
				 : eOption == QUERY_OPT_MORPH_NONE ? KWE_MORPH_NONE
												   : 0;
	if ( !bParts )
		iFlags &= ~KWE_STAR;
	if ( !tSettings.m_bIndexExactWords )
		iFlags &= ~( KWE_EXACT | KWE_MORPH_NONE );
	return iFlags;
}

// Both links are set because the child may be a new node that doesn't know its parent yet.
static void ReplaceChild ( XQNode_t & tNode, int64_t i, XQNode_t * pChild )
{
	tNode.m_dChildren[i] = pChild;
	pChild->m_pParent = &tNode;
}

// Returns either pNode or a new OR node that has pNode as its first child, so the caller must
// store the result in place of pNode.
static XQNode_t * ExpandKeywordNode ( XQNode_t * pNode, const CVexIndexSettings & tSettings, int iFlags )
{
	const CVexString & sWord = pNode->m_dWords[0].m_sWord;
	// Words that already carry '=' or a star at either end stay as they were written.
	if ( sWord.IsEmpty () || sWord.Begins ( "=" ) || sWord.Begins ( "*" ) || sWord.Ends ( "*" ) )
		return pNode;
	// Exact form only: "cats" becomes "=cats" in place, and the other flags no longer matter.
	if ( tSettings.m_bIndexExactWords && ( iFlags & KWE_MORPH_NONE ) )
	{
		pNode->m_dWords[0].m_sWord = vexFormat ( "=%s", sWord.cstr () );
		return pNode;
	}

	// The OR stands where the keyword stood, so it needs the same limits and position.
	XQNode_t * pExpanded = new XQNode_t ( pNode->m_dSpec );
	pExpanded->m_iAtomPos = pNode->m_iAtomPos;
	pExpanded->SetOp ( VEX_QUERY_OR, pNode );
	const auto fnAdd = [&] ( const CVexString & sForm )
	{
		XQNode_t * pForm = pNode->CopyKeywordNode ();
		pForm->m_dWords[0].m_sWord = sForm;
		pExpanded->AddChild ( pForm );
	};
	// One starred form is enough: "*cat*" covers whatever "cat*" would match.
	if ( ( iFlags & KWE_STAR ) && tSettings.m_iMinInfixLen > 0 )
		fnAdd ( vexFormat ( "*%s*", sWord.cstr () ) );
	else if ( ( iFlags & KWE_STAR ) && tSettings.m_iMinPrefixLen > 0 )
		fnAdd ( vexFormat ( "%s*", sWord.cstr () ) );
	if ( tSettings.m_bIndexExactWords && ( iFlags & KWE_EXACT ) )
		fnAdd ( vexFormat ( "=%s", sWord.cstr () ) );
	return pExpanded;
}

XQNode_t * vexQueryExpandKeywords ( XQNode_t * pNode, const CVexIndexSettings & tSettings, int iFlags )
{
	if ( !pNode->m_dWords.IsEmpty () && !vexIsPhraseLike ( pNode->GetOp () ) )
		return ExpandKeywordNode ( pNode, tSettings, iFlags );
	if ( !pNode->m_dWords.IsEmpty () )
		vexMoveWordsToChildren ( *pNode );
	for ( int64_t i = 0; i < pNode->m_dChildren.GetLength (); i++ )
		ReplaceChild ( *pNode, i, vexQueryExpandKeywords ( pNode->m_dChildren[i], tSettings, iFlags ) );
	return pNode;
}

// Null, "", "cat" and "**" give false, "ca*" gives true.
bool vexHasExpandableWildcards ( const char * sWord )
{
	bool bWild = false;
	bool bOther = false;
	for ( ; sWord && *sWord; sWord++ )
		( vexIsWild ( *sWord ) ? bWild : bOther ) = true;
	return bWild && bOther;
}

// Picks the dictionary lookup. Patterns that begin with a wildcard use infixes if the index has
// them, all others use the prefix before their first wildcard. The lookup gets both the plain part
// and the whole pattern. Minimum lengths are compared in characters, while the dictionary is given
// bytes.
bool vexExpandGetWords ( const char * sWord, const ExpansionContext_t & tContext, IVexWordlist::Args_t & tArgs )
{
	// wildcards stand for words as written anyway
	sWord += *sWord == '=';
	if ( vexIsWild ( *sWord ) && tContext.m_iMinInfixLen > 0 )
	{
		const std::string_view sInfix = vexLongestPlainPart ( sWord );
		if ( vexCountCharacters ( sInfix ) < tContext.m_iMinInfixLen )
			return false;
		tContext.m_pWordlist->GetInfixedWords ( sInfix.data (), int ( sInfix.size () ), sWord, tArgs );
		return true;
	}

	// Without infixes a leading wildcard can't be looked up and is dropped: "*cat*" is searched as
	// "cat*".
	while ( vexIsWild ( *sWord ) )
		sWord++;
	int iPrefix = 0;
	while ( sWord[iPrefix] && !vexIsWild ( sWord[iPrefix] ) )
		iPrefix++;
	if ( vexCountCharacters ( { sWord, size_t ( iPrefix ) } ) < tContext.m_iMinPrefixLen )
		return false;
	vex::Vector_T<char> sPrefix;
	// Such a dictionary puts this byte before words as written, so the prefix must begin with it
	// too: "cat*" is looked up with 4 bytes.
	if ( tContext.m_bHasExactForms )
		sPrefix.Add ( char ( MAGIC_WORD_HEAD_NONSTEMMED ) );
	sPrefix.Append ( { sWord, iPrefix } );
	// Taken before the terminator is added, which must not count as part of the prefix.
	const int iBytes = int ( sPrefix.GetLength () );
	sPrefix.Add ( '\0' );
	tContext.m_pWordlist->GetPrefixedWords ( sPrefix.Begin (), iBytes, sWord, tArgs );
	return true;
}

namespace
{
/// Makes a tree of alternatives whose height grows with the logarithm of their number.
class ExpandedTree_c
{
public:
	// m_tWord is a template for the new keywords: they keep the pattern's position and flags, and
	// only m_sWord changes. tArgs and the limits of tNode are held by reference and must outlive
	// the builder.
	ExpandedTree_c ( const IVexWordlist::Args_t & tArgs, const XQNode_t & tNode, const XQKeyword_t & tWord )
		: m_tArgs ( tArgs ), m_tSpec ( tNode.m_dSpec ), m_bNotWeighted ( tNode.m_bNotWeighted ), m_tWord ( tWord )
	{
		m_tWord.m_bExpanded = true;
		m_tWord.m_sWildcard = tWord.m_sWord;
	}

	// The recursion takes the upper half and the loop goes on with the lower one. Words 0 to 6
	// give the root 3, 1 and 0; 3 becomes an OR of itself, 5 and 4, while 5 takes in 6 and 1 takes
	// in 2.
	void Build ( XQNode_t & tParent, int iFirst, int iLast )
	{
		while ( iFirst <= iLast )
		{
			const int iMiddle = ( iFirst + iLast ) / 2;
			// A word that gets alternatives moves into a child of its own first, so that no node
			// has both words and children.
			if ( !tParent.m_dWords.IsEmpty () )
			{
				XQNode_t * pOwn = NewNode ();
				pOwn->m_dWords.SwapData ( tParent.m_dWords );
				tParent.AddChild ( pOwn );
			}
			XQNode_t * pWord = NewNode ();
			m_tWord.m_sWord = m_tArgs.GetWordExpanded ( iMiddle );
			pWord->m_dWords.Add ( m_tWord );
			tParent.AddChild ( pWord );
			tParent.SetOp ( VEX_QUERY_OR );
			Build ( *pWord, iMiddle + 1, iLast );
			iLast = iMiddle - 1;
		}
	}

private:
	const IVexWordlist::Args_t & m_tArgs;
	const XQLimitSpec_t & m_tSpec;
	const bool m_bNotWeighted;
	XQKeyword_t m_tWord;

	XQNode_t * NewNode () const
	{
		XQNode_t * pNode = new XQNode_t ( m_tSpec );
		pNode->m_bNotWeighted = m_bNotWeighted;
		return pNode;
	}
};

/// Apart from the recursion, whose frames must stay small.
[[gnu::noinline]] void ExpandWildcards ( XQNode_t & tNode, ExpansionContext_t & tContext )
{
	IVexWordlist::Args_t tArgs ( tContext.m_bAllowPayload && tNode.m_dSpec.m_dZones.IsEmpty (),
		tContext.m_iExpansionLimit, tContext.m_bHasExactForms, tContext.m_eHitless, tContext.m_pIndexData );
	tArgs.m_pLimits = tContext.m_pLimits;
	if ( tArgs.m_pLimits )
		tArgs.m_pLimits->BeginWords ( false );
	tArgs.m_bNeedsAll = tContext.m_bExcludes;
	// A copy, because the node's words are cleared below while the pattern is still needed.
	XQKeyword_t tWord = tNode.m_dWords[0];
	if ( !vexExpandGetWords ( tWord.m_sWord.cstr (), tContext, tArgs ) )
	{
		tContext.m_pResult->m_sWarning = vexFormat ( "Query word length is less than min %s length. word: '%s' ",
			tContext.m_iMinInfixLen > 0 ? "infix" : "prefix", tWord.m_sWord.cstr () );
		return;
	}

	const int iWords = int ( tArgs.m_dExpanded.GetLength () );
	if ( !iWords && !tArgs.m_pPayload )
	{
		tContext.m_pResult->AddStat ( tWord.m_sWord, 0, 0 );
		tNode.m_dWords[0].m_bExpanded = true;
		// looked up without its stars it would find words that only share their stem with it
		if ( tContext.m_bHasExactForms )
			tNode.m_dWords[0].m_sWord = vexFormat ( "%c%s", MAGIC_WORD_HEAD_NONSTEMMED, tWord.m_sWord.cstr () );
		return;
	}
	tContext.m_pResult->AddStat ( tWord.m_sWord, tArgs.m_iTotalDocs, tArgs.m_iTotalHits );
	if ( iWords )
	{
		// Emptied first, or Build would keep the pattern itself as one of the alternatives.
		tNode.m_dWords.Reset ();
		ExpandedTree_c ( tArgs, tNode, tWord ).Build ( tNode, 0, iWords - 1 );
	}
	if ( !tArgs.m_pPayload )
		return;
	tArgs.m_pPayload->m_bMayBeCut = tArgs.m_pLimits && tArgs.m_pLimits->IsTimed () && !tArgs.m_bNeedsAll;
	tWord.m_bExpanded = true;
	// The plain pointer must be taken before ownership moves to m_pPayloads in the next step.
	tWord.m_pPayload = tArgs.m_pPayload.Ptr ();
	tContext.m_pPayloads->Add ( std::move ( tArgs.m_pPayload ) );
	if ( !iWords )
	{
		// With no separate words the payload replaces the pattern in the node itself; otherwise it
		// becomes one more alternative beside them.
		tNode.m_dWords[0] = std::move ( tWord );
		return;
	}
	XQNode_t * pMerged = new XQNode_t ( tNode.m_dSpec );
	pMerged->SetOp ( VEX_QUERY_OR );
	pMerged->m_dWords.Add ( std::move ( tWord ) );
	tNode.AddChild ( pMerged );
}

// Child 0 is the positive part; the later children of these operators take documents away.
bool ExcludesBy ( const XQNode_t & tNode, int64_t iChild )
{
	return iChild && ( tNode.GetOp () == VEX_QUERY_ANDNOT || tNode.GetOp () == VEX_QUERY_NOTNEAR );
}
} // namespace

// Once a part excludes, everything below it does too. For the excluded "c*" in "a -(b c*)"
// m_bNeedsAll is set, since a word left out there would let wrong documents through.
XQNode_t * vexExpandXQNode ( XQNode_t * pNode, ExpansionContext_t & tContext )
{
	if ( !pNode->m_dWords.IsEmpty () && vexIsPhraseLike ( pNode->GetOp () ) )
		vexMoveWordsToChildren ( *pNode );
	const bool bExcludes = tContext.m_bExcludes;
	// Children go first, so the nodes that ExpandWildcards adds are not visited again.
	for ( int64_t i = 0; i < pNode->m_dChildren.GetLength (); i++ )
	{
		tContext.m_bExcludes = bExcludes || ExcludesBy ( *pNode, i );
		ReplaceChild ( *pNode, i, vexExpandXQNode ( pNode->m_dChildren[i], tContext ) );
	}
	tContext.m_bExcludes = bExcludes;
	// a look through the dictionary may take as long as a search
	if ( !pNode->m_dWords.IsEmpty () && vexHasExpandableWildcards ( pNode->m_dWords[0].m_sWord.cstr () ) &&
		 !( tContext.m_pLimits && tContext.m_pLimits->MustStop () ) )
		ExpandWildcards ( *pNode, tContext );
	return pNode;
}
