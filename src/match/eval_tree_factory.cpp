#include "match/eval_node.h"

#include "index/index.h"
#include "match/and_groups_node.h"
#include "match/and_words_node.h"
#include "match/before_node.h"
#include "match/boolean_nodes.h"
#include "match/notnear_node.h"
#include "match/or_window_node.h"
#include "match/or_words_node.h"
#include "match/payload_node.h"
#include "match/phrase_near_node.h"
#include "match/position_filter_nodes.h"
#include "match/quorum_groups_node.h"
#include "match/quorum_node.h"
#include "match/repeated_node.h"
#include "match/sentence_node.h"
#include "match/subtree_cache.h"
#include "match/term_nodes.h"
#include "match/word_readers.h"
#include "query/fulltext/query_tree.h"
#include "text/mark_words.h"

#include <algorithm>
#include <cassert>
#include <span>

static void Warn ( const TreeArgs_t & tArgs, const CVexString & sWarning )
{
	if ( tArgs.m_pWarning )
		*tArgs.m_pWarning = sWarning;
}

static void DeleteAll ( ExtOperands_t & dNodes )
{
	for ( ExtNode_i * pNode : dNodes )
		delete pNode;
	dNodes.Reset ();
}

/// Takes over the node of a word.
static ExtNode_i * LimitPlaces (
	ExtNode_i * pNode, const XQKeyword_t & tWord, const XQNode_t & tNode, const TreeArgs_t & tArgs )
{
	if ( !PlaceLimits_c::IsLimited ( tNode.m_dSpec, tWord ) )
		return pNode;
	return new ExtTermPos_c ( pNode, PlaceLimits_c ( tNode.m_dSpec, tWord, tArgs ), tArgs.m_tSetup );
}

ExtNode_i * ExtNode_i::Create ( const XQKeyword_t & tWord, const XQNode_t * pNode, const TreeArgs_t & tArgs )
{
	return Create ( CreateQueryWord ( tWord, tArgs.m_tSetup, tArgs.m_tSetup.m_pDict.Ptr () ), tWord, pNode, tArgs );
}

ExtNode_i * ExtNode_i::Create (
	IVexQword * pQword, const XQKeyword_t & tWord, const XQNode_t * pNode, const TreeArgs_t & tArgs )
{
	const XQLimitSpec_t & tSpec = pNode->m_dSpec;
	if ( pQword->m_bHasHitlist )
		return LimitPlaces (
			new ExtTerm_c ( pQword, tSpec.m_dFieldMask, tArgs.m_tSetup, pNode->m_bNotWeighted ), tWord, *pNode, tArgs );
	if ( PlaceLimits_c::IsLimited ( tSpec, tWord ) )
		Warn ( tArgs, "hitlist unavailable, position limit ignored" );
	return new ExtTermHitless_c ( pQword, tSpec.m_dFieldMask, tArgs.m_tSetup, pNode->m_bNotWeighted );
}

static ExtNode_i * CreatePayload ( const XQNode_t & tNode, const TreeArgs_t & tArgs )
{
	const XQKeyword_t & tWord = tNode.m_dWords[0];
	TreeArgs_t tReading = tArgs;
	tReading.m_bReadsHits |= PlaceLimits_c::IsLimited ( tNode.m_dSpec, tWord );
	return LimitPlaces ( new ExtPayload_c ( tNode, tReading ), tWord, tNode, tArgs );
}

static bool IsSingleWord ( const XQNode_t * pNode )
{
	return pNode->m_dWords.GetLength () == 1;
}

/// The limit by which one span of its zones must hold all of a subtree; null for none.
static const XQLimitSpec_t * FindZonespan ( const XQNode_t & tNode )
{
	const XQOperator_e eOp = tNode.GetOp ();
	if ( eOp == VEX_QUERY_QUORUM || eOp == VEX_QUERY_MAYBE || eOp == VEX_QUERY_BEFORE )
		return nullptr;
	if ( !tNode.m_dWords.IsEmpty () )
		return tNode.m_dSpec.m_iZoneSpan ? &tNode.m_dSpec : nullptr;
	const XQLimitSpec_t * pFound = nullptr;
	for ( const XQNode_t * pChild : tNode.m_dChildren )
	{
		const XQLimitSpec_t * pLimit = FindZonespan ( *pChild );
		if ( !pLimit || ( pFound && pLimit->m_iZoneSpan != pFound->m_iZoneSpan ) )
			return nullptr;
		pFound = pLimit;
		if ( eOp == VEX_QUERY_ANDNOT )
			break; // the others are only excluded
	}
	return pFound;
}

static bool IsZonespan ( const XQNode_t & tNode, const TreeArgs_t & tArgs )
{
	return tArgs.m_pZoneChecker && tNode.GetOp () == VEX_QUERY_AND &&
		   std::any_of ( tNode.m_dChildren.begin (), tNode.m_dChildren.end (),
			   [] ( const XQNode_t * pChild ) { return FindZonespan ( *pChild ); } );
}

/// For operators that don't tell where all of their match lies.
static void WarnOfZonespan ( const char * sOperator, const XQNode_t & tNode, const TreeArgs_t & tArgs )
{
	if ( ( !tNode.m_dWords.IsEmpty () && tNode.m_dSpec.m_iZoneSpan ) ||
		 std::any_of ( tNode.m_dChildren.begin (), tNode.m_dChildren.end (),
			 [] ( const XQNode_t * pChild ) { return FindZonespan ( *pChild ); } ) )
		Warn ( tArgs, vexFormat ( "%s operator is incompatible with ZONESPAN, ZONESPAN ignored", sOperator ) );
}

/// What several queries have in common is evaluated once.
static bool IsShared ( const XQNode_t & tNode, const TreeArgs_t & tArgs )
{
	return tNode.m_iCounter && tArgs.m_pNodeCache;
}

/// Whether operands are asked for hits though nobody reads those of the node.
static bool ReadsHits ( const XQNode_t & tNode, const TreeArgs_t & tArgs )
{
	const XQOperator_e eOp = tNode.GetOp ();
	const bool bOnlyDocs =
		eOp == VEX_QUERY_AND || eOp == VEX_QUERY_OR || eOp == VEX_QUERY_MAYBE || eOp == VEX_QUERY_ANDNOT;
	// what is kept for other queries must have all that they may want
	return !bOnlyDocs || IsShared ( tNode, tArgs ) || IsZonespan ( tNode, tArgs );
}

// Trees are deep, so a level must need little of the stack: what makes operators is kept out of line, or each level
// would have room for all of them.

/// Happens once on the way to a leaf at most.
[[gnu::noinline]] static ExtNode_i * CreateWithHits ( const XQNode_t & tNode, const TreeArgs_t & tArgs )
{
	TreeArgs_t tWithHits = tArgs;
	tWithHits.m_bReadsHits = true;
	return ExtNode_i::Create ( &tNode, tWithHits );
}

/// The rarest operand first, so that it leads.
static void SortByDocs ( ExtOperands_t & dNodes )
{
	struct Counted_t
	{
		int m_iDocs;
		ExtNode_i * m_pNode;
	};
	vex::Vector_T<Counted_t> dCounted;
	for ( ExtNode_i * pNode : dNodes )
		dCounted.Add ( { pNode->GetDocsCount (), pNode } );
	dCounted.Sort ( VexMemberFunctor_T ( &Counted_t::m_iDocs ) );
	for ( int64_t i = 0; i < dNodes.GetLength (); i++ )
		dNodes[i] = dCounted[i].m_pNode;
}

/// Null for no nodes.
template <typename JOIN> static ExtNode_i * Fold ( const ExtOperands_t & dNodes, JOIN && fnJoin )
{
	ExtNode_i * pResult = dNodes.IsEmpty () ? nullptr : dNodes[0];
	for ( int64_t i = 1; i < dNodes.GetLength (); i++ )
		pResult = fnJoin ( pResult, dNodes[i] );
	return pResult;
}

/// The same for joins that may begin anywhere.
template <typename JOIN> static ExtNode_i * FoldHalves ( std::span<ExtNode_i * const> dNodes, const JOIN & fnJoin )
{
	if ( dNodes.size () == 1 )
		return dNodes[0];
	const size_t uHalf = dNodes.size () / 2;
	return fnJoin ( FoldHalves ( dNodes.first ( uHalf ), fnJoin ), FoldHalves ( dNodes.subspan ( uHalf ), fnJoin ) );
}

/// What a chain finds, to the last bit of the weights. Each level copies what it joins, so both sides get about as many
/// documents: those of a frequent word are copied but once or twice.
static ExtNode_i * JoinEvenly ( std::span<ExtNode_i * const> dNodes, const TreeArgs_t & tArgs )
{
	if ( dNodes.size () == 1 )
		return dNodes[0];
	int64_t iDocs = 0;
	for ( ExtNode_i * pNode : dNodes )
		iDocs += pNode->GetDocsCount ();
	size_t uLeft = 1;
	for ( int64_t iLeft = dNodes[0]->GetDocsCount (); uLeft + 1 < dNodes.size (); uLeft++ )
	{
		const int64_t iNext = dNodes[uLeft]->GetDocsCount ();
		if ( iLeft * 2 + iNext >= iDocs )
			break;
		iLeft += iNext;
	}
	ExtNode_i * pLeft = JoinEvenly ( dNodes.first ( uLeft ), tArgs );
	auto * pOr = new ExtOr_c ( pLeft, JoinEvenly ( dNodes.subspan ( uLeft ), tArgs ), tArgs.m_tSetup );
	pOr->WeighAsChain ();
	return pOr;
}

template <typename NODE> static ExtNode_i * FoldInto ( const ExtOperands_t & dNodes, const TreeArgs_t & tArgs )
{
	// in a chain each operand copies the hits of all before it
	constexpr bool ANY_ORDER = std::is_same_v<NODE, ExtAnd_c> || std::is_same_v<NODE, ExtOr_c>;
	if constexpr ( std::is_same_v<NODE, ExtAnd_c> )
	{
		if ( ExtNode_i * pWords = ExtAndWords_c::Create ( dNodes, tArgs ) )
			return pWords;
		if ( ExtNode_i * pGroups = ExtAndGroups_c::Create ( dNodes, tArgs ) )
			return pGroups;
	}
	constexpr int64_t LONG_OR = 16; // measured with words that are limited to places
	if ( std::is_same_v<NODE, ExtOr_c> && dNodes.GetLength () >= LONG_OR && dNodes.GetLength () < VEX_MANY_OPERANDS )
		return JoinEvenly ( { dNodes.begin (), dNodes.end () }, tArgs );
	const auto fnJoin = [&] ( ExtNode_i * pLeft, ExtNode_i * pRight ) -> ExtNode_i *
	{ return new NODE ( pLeft, pRight, tArgs.m_tSetup ); };
	return ANY_ORDER && dNodes.GetLength () >= VEX_MANY_OPERANDS
			   ? FoldHalves ( { dNodes.begin (), dNodes.end () }, fnJoin )
			   : Fold ( dNodes, fnJoin );
}

/// Two lists are merged sooner than added up in a window, unless both words are frequent: then whose document comes
/// next is anybody's guess.
static bool IsMergedSooner ( const ExtOperands_t & dNodes, const IVexQwordSetup & tSetup )
{
	// a word is frequent that one of so many documents has: measured with two words, ordered by a column
	constexpr int64_t MANY = 20;
	return dNodes.GetLength () == 2 &&
		   ( !tSetup.m_pIndex || std::min ( dNodes[0]->GetDocsCount (), dNodes[1]->GetDocsCount () ) * MANY <
									 tSetup.m_pIndex->GetStats ().m_iTotalDocuments );
}

/// Each kind wins where it is used. Null for no nodes.
static ExtNode_i * JoinOr ( const ExtOperands_t & dNodes, const TreeArgs_t & tArgs )
{
	const bool bOnlyDocs = dNodes.GetLength () > 1 && !tArgs.m_bReadsHits && !tArgs.m_tSetup.m_iInlineRowitems;
	if ( !bOnlyDocs || IsMergedSooner ( dNodes, tArgs.m_tSetup ) )
		if ( ExtNode_i * pWords = ExtOrWords_c::Create ( dNodes, tArgs ) )
			return pWords;
	if ( bOnlyDocs )
		return new ExtOrWindow_c ( dNodes, tArgs.m_tSetup );
	if ( dNodes.GetLength () <= ExtOrWords_c::MAX_WORDS )
		return FoldInto<ExtOr_c> ( dNodes, tArgs );
	ExtOperands_t dHalves[2];
	for ( int64_t i = 0; i < dNodes.GetLength (); i++ )
		dHalves[i >= dNodes.GetLength () / 2].Add ( dNodes[i] );
	return new ExtOr_c ( JoinOr ( dHalves[0], tArgs ), JoinOr ( dHalves[1], tArgs ), tArgs.m_tSetup );
}

/// The operands of an OR and of the ORs among them, which wildcards make: long flat lists are fast. What is kept for
/// other queries stays whole.
static void CollectOrOperands (
	const XQNode_t & tNode, const TreeArgs_t & tArgs, vex::Vector_T<const XQNode_t *> & dOperands )
{
	for ( const XQNode_t * pChild : tNode.m_dChildren )
		if ( pChild->GetOp () == VEX_QUERY_OR && !pChild->m_dChildren.IsEmpty () && !IsShared ( *pChild, tArgs ) )
			CollectOrOperands ( *pChild, tArgs, dOperands );
		else
			dOperands.Add ( pChild );
}

[[gnu::noinline]] static ExtNode_i * CreateOr ( const XQNode_t & tNode, const TreeArgs_t & tArgs )
{
	vex::Vector_T<const XQNode_t *> dOperands;
	CollectOrOperands ( tNode, tArgs, dOperands );
	ExtOperands_t dNodes;
	for ( const XQNode_t * pOperand : dOperands )
		if ( ExtNode_i * pNode = ExtNode_i::Create ( pOperand, tArgs ) )
			dNodes.Add ( pNode );
	return JoinOr ( dNodes, tArgs );
}

static ExtOperands_t CreateChildren ( const XQNode_t & tNode, const TreeArgs_t & tArgs )
{
	ExtOperands_t dNodes;
	for ( const XQNode_t * pChild : tNode.m_dChildren )
		if ( ExtNode_i * pNode = ExtNode_i::Create ( pChild, tArgs ) )
			dNodes.Add ( pNode );
	return dNodes;
}

static int CountPlaces ( const ExtOperands_t & dNodes )
{
	vex::Vector_T<int> dPlaces;
	for ( const ExtNode_i * pNode : dNodes )
		dPlaces.Add ( pNode->m_iAtomPos );
	dPlaces.Uniq ();
	return int ( dPlaces.GetLength () );
}

[[gnu::noinline]] static ExtNode_i * LimitToSpan (
	ExtNode_i * pNode, const vex::Vector_T<int> & dZones, const TreeArgs_t & tArgs )
{
	return new ExtTermPos_c ( pNode, PlaceLimits_c ( dZones, tArgs ), tArgs.m_tSetup );
}

static bool IsExcluded ( const XQNode_t & tNode )
{
	const XQNode_t * pNode = &tNode;
	while ( !pNode->m_dChildren.IsEmpty () )
		pNode = pNode->m_dChildren[0];
	return !pNode->m_dWords.IsEmpty () && pNode->m_dWords[0].m_bExcluded;
}

/// Of words and groups of them. Null for others.
static ExtNode_i * CreateQuorumOfWords (
	const ExtOperands_t & dNodes, const XQNode_t & tNode, const TreeArgs_t & tArgs )
{
	const int iThreshold = std::max ( ExtQuorum_c::GetThreshold ( tNode, int ( dNodes.GetLength () ) ), 1 );
	ExtOperands_t dOrder;
	vex::Vector_T<uint64_t> dWordIDs;
	dOrder.Append ( dNodes );
	for ( const ExtNode_i * pNode : dNodes )
		dWordIDs.Add ( pNode->GetWordID () );
	dWordIDs.Uniq ();
	if ( dWordIDs.GetLength () < dNodes.GetLength () )
		return ExtQuorumGroups_c::Create ( dNodes, tArgs, iThreshold );
	std::stable_sort ( dOrder.begin (), dOrder.end (),
		[] ( const ExtNode_i * a, const ExtNode_i * b ) { return a->m_iAtomPos < b->m_iAtomPos; } );
	ExtNode_i * pWords = ExtOrWords_c::Create ( dOrder, tArgs, iThreshold );
	if ( !pWords )
		return ExtQuorumGroups_c::Create ( dNodes, tArgs, iThreshold );
	pWords->m_iAtomPos = dNodes[0]->m_iAtomPos;
	return pWords;
}

/// Operands whose places are unknown can't take part in a phrase; the document must have them anyway. A quorum only
/// counts its operands, so it keeps them all.
template <typename NODE>
[[gnu::noinline]] static ExtNode_i * CreatePositional ( const XQNode_t & tNode, const TreeArgs_t & tArgs )
{
	constexpr bool QUORUM = std::is_same_v<NODE, ExtQuorum_c>;
	const bool bWords = !tNode.m_dWords.IsEmpty ();
	ExtOperands_t dNodes;
	ExtOperands_t dHitless;
	if ( bWords )
		for ( const XQKeyword_t & tWord : tNode.m_dWords )
		{
			IVexQword * pQword = CreateQueryWord ( tWord, tArgs.m_tSetup, tArgs.m_tSetup.m_pDict.Ptr () );
			const bool bSetAside = !QUORUM && !pQword->m_bHasHitlist;
			( bSetAside ? dHitless : dNodes ).Add ( ExtNode_i::Create ( pQword, tWord, &tNode, tArgs ) );
		}
	else
		for ( ExtNode_i * pChild : CreateChildren ( tNode, tArgs ) )
			( !QUORUM && pChild->GotHitless () ? dHitless : dNodes ).Add ( pChild );

	const int iPlaces = CountPlaces ( dNodes );
	if ( iPlaces <= 1 )
	{
		Warn ( tArgs, vexFormat ( "can't create phrase node, hitlists unavailable (hitlists=%d, nodes=%d)", iPlaces,
						  int ( bWords ? tNode.m_dWords.GetLength () : tNode.m_dChildren.GetLength () ) ) );
		dNodes.Append ( dHitless );
		// what is not known to be there must not exclude a document
		if ( !dHitless.IsEmpty () && !IsExcluded ( tNode ) )
			return FoldInto<ExtAnd_c> ( dNodes, tArgs );
		DeleteAll ( dNodes );
		return nullptr;
	}

	if constexpr ( QUORUM )
		if ( ExtNode_i * pWords = CreateQuorumOfWords ( dNodes, tNode, tArgs ) )
			return pWords;
	ExtNode_i * pResult = new NODE ( dNodes, tNode, tArgs );
	if ( const XQLimitSpec_t * pLimit = FindZonespan ( tNode ) )
		pResult = LimitToSpan ( pResult, pLimit->m_dZones, tArgs );
	if ( dHitless.IsEmpty () )
		return pResult;
	if ( bWords )
		return new ExtAnd_c ( pResult, FoldInto<ExtAnd_c> ( dHitless, tArgs ), tArgs.m_tSetup );
	for ( ExtNode_i * pHitless : dHitless )
		pResult = new ExtAnd_c ( pResult, pHitless, tArgs.m_tSetup );
	return pResult;
}

/// All words or any of them, in place of a quorum.
static ExtNode_i * CreateQuorumFallback ( const XQNode_t & tNode, const TreeArgs_t & tArgs, bool bAll )
{
	ExtOperands_t dNodes;
	for ( const XQKeyword_t & tWord : tNode.m_dWords )
		dNodes.Add ( ExtNode_i::Create ( tWord, &tNode, tArgs ) );
	for ( ExtNode_i * pChild : CreateChildren ( tNode, tArgs ) )
		dNodes.Add ( pChild );
	SortByDocs ( dNodes );
	return bAll ? FoldInto<ExtAnd_c> ( dNodes, tArgs ) : JoinOr ( dNodes, tArgs );
}

[[gnu::noinline]] static ExtNode_i * CreateQuorum ( const XQNode_t & tNode, const TreeArgs_t & tArgs )
{
	constexpr int MAX_WORDS = 256;
	WarnOfZonespan ( "quorum", tNode, tArgs );
	const int iWords = int ( tNode.m_dWords.GetLength () + tNode.m_dChildren.GetLength () );
	const int iThreshold = ExtQuorum_c::GetThreshold ( tNode, iWords );
	if ( iThreshold >= iWords )
	{
		if ( !tNode.m_bPercentOp )
			Warn ( tArgs, vexFormat ( "quorum threshold too high (words=%d, thresh=%d); replacing quorum operator with "
									  "AND operator",
							  iWords, tNode.m_iOpArg ) );
		return CreateQuorumFallback ( tNode, tArgs, true );
	}
	if ( iWords > MAX_WORDS )
	{
		Warn ( tArgs, vexFormat ( "too many words (%d) for quorum; replacing with an AND", iWords ) );
		return CreateQuorumFallback ( tNode, tArgs, true );
	}
	if ( iThreshold == 1 )
		return CreateQuorumFallback ( tNode, tArgs, false );
	return CreatePositional<ExtQuorum_c> ( tNode, tArgs );
}

[[gnu::noinline]] static ExtNode_i * CreateOrder ( const XQNode_t & tNode, const TreeArgs_t & tArgs )
{
	WarnOfZonespan ( "BEFORE", tNode, tArgs );
	if ( tNode.m_dChildren.GetLength () < 2 )
	{
		Warn ( tArgs, "order node requires at least two children" );
		return nullptr;
	}
	ExtOperands_t dNodes;
	for ( const XQNode_t * pChild : tNode.m_dChildren )
	{
		ExtNode_i * pNode = ExtNode_i::Create ( pChild, tArgs );
		if ( pNode )
			dNodes.Add ( pNode );
		if ( pNode && !pNode->GotHitless () )
			continue;
		Warn ( tArgs, "failed to create order node, hitlist unavailable" );
		DeleteAll ( dNodes );
		return nullptr;
	}
	return new ExtOrder_c ( dNodes, tArgs.m_tSetup );
}

static ExtNode_i * CreateUnit (
	ExtNode_i * pFirst, ExtNode_i * pSecond, const XQNode_t & tNode, const TreeArgs_t & tArgs )
{
	const char * sMark = tNode.GetOp () == VEX_QUERY_SENTENCE ? MAGIC_WORD_SENTENCE : MAGIC_WORD_PARAGRAPH;
	return new ExtUnit_c ( pFirst, pSecond, CreateMarkTerm ( sMark, tArgs.m_tSetup ), tArgs.m_tSetup );
}

/// In a long chain each operand would copy the hits of all before it.
static ExtNode_i * JoinMaybe ( const ExtOperands_t & dNodes, const TreeArgs_t & tArgs )
{
	if ( dNodes.GetLength () < VEX_MANY_OPERANDS || tArgs.m_tSetup.m_pLimits->IsPredicted () )
		return FoldInto<ExtMaybe_c> ( dNodes, tArgs );
	ExtOperands_t dOthers;
	dOthers.Append ( { dNodes.begin () + 1, dNodes.GetLength () - 1 } );
	return new ExtMaybe_c ( dNodes[0], FoldInto<ExtOr_c> ( dOthers, tArgs ), tArgs.m_tSetup );
}

/// What the first operand matches, and the others change. Without it nothing is left to change.
static bool NeedsFirst ( XQOperator_e eOp )
{
	return eOp == VEX_QUERY_ANDNOT || eOp == VEX_QUERY_MAYBE || eOp == VEX_QUERY_NOTNEAR;
}

[[gnu::noinline]] static ExtNode_i * CreateOperator ( const XQNode_t & tNode, const TreeArgs_t & tArgs )
{
	if ( tNode.GetOp () == VEX_QUERY_MAYBE )
		WarnOfZonespan ( "MAYBE", tNode, tArgs );
	ExtOperands_t dNodes;
	for ( int64_t i = 0; i < tNode.m_dChildren.GetLength (); i++ )
	{
		if ( ExtNode_i * pNode = ExtNode_i::Create ( tNode.m_dChildren[i], tArgs ) )
			dNodes.Add ( pNode );
		else if ( !i && NeedsFirst ( tNode.GetOp () ) )
			return nullptr;
	}
	switch ( tNode.GetOp () )
	{
	case VEX_QUERY_AND: return FoldInto<ExtAnd_c> ( dNodes, tArgs );
	case VEX_QUERY_MAYBE: return JoinMaybe ( dNodes, tArgs );
	case VEX_QUERY_ANDNOT: return FoldInto<ExtAndNot_c> ( dNodes, tArgs );
	case VEX_QUERY_NOTNEAR:
		return Fold ( dNodes,
			[&] ( ExtNode_i * pLeft, ExtNode_i * pRight ) -> ExtNode_i *
			{ return new ExtNotNear_c ( pLeft, pRight, tArgs.m_tSetup, tNode.m_iOpArg ); } );
	case VEX_QUERY_SENTENCE:
	case VEX_QUERY_PARAGRAPH:
		return Fold ( dNodes,
			[&] ( ExtNode_i * pLeft, ExtNode_i * pRight ) { return CreateUnit ( pLeft, pRight, tNode, tArgs ); } );
	default: assert ( dNodes.GetLength () <= 1 ); return dNodes.IsEmpty () ? nullptr : dNodes[0];
	}
}

static bool IsAndOfWords ( const XQNode_t & tNode )
{
	return tNode.GetOp () == VEX_QUERY_AND &&
		   std::all_of ( tNode.m_dChildren.begin (), tNode.m_dChildren.end (), IsSingleWord );
}

[[gnu::noinline]] static ExtNode_i * CreateAndOfWords ( const XQNode_t & tNode, const TreeArgs_t & tArgs )
{
	ExtOperands_t dNodes = CreateChildren ( tNode, tArgs );
	SortByDocs ( dNodes );
	return FoldInto<ExtAnd_c> ( dNodes, tArgs );
}

/// No further than to iEnough.
static int64_t CountWords ( const XQNode_t & tNode, int64_t iEnough )
{
	int64_t iWords = tNode.m_dWords.GetLength ();
	for ( int64_t i = 0; i < tNode.m_dChildren.GetLength () && iWords < iEnough; i++ )
		iWords += CountWords ( *tNode.m_dChildren[i], iEnough - iWords );
	return iWords;
}

/// Whether a node repeats most of its operands, or of their words.
static bool RepeatsMost ( const XQNode_t & tNode, const std::vector<EqualOperands_t> & dEqual )
{
	if ( dEqual.size () <= size_t ( tNode.m_dChildren.GetLength () ) / 2 )
		return true;
	int64_t iWords = 0;
	int64_t iDifferent = 0;
	for ( const EqualOperands_t & tEqual : dEqual )
	{
		const int64_t iOwn = CountWords ( *tNode.m_dChildren[tEqual.m_dOperands[0]], INT64_MAX );
		iWords += iOwn * int64_t ( tEqual.m_dOperands.size () );
		iDifferent += iOwn;
	}
	return iDifferent <= iWords / 2;
}

/// An AND or OR that repeats most of what it has; null for any other.
[[gnu::noinline]] static ExtNode_i * CreateRepeating ( const XQNode_t & tNode, const TreeArgs_t & tArgs )
{
	const bool bOr = tNode.GetOp () == VEX_QUERY_OR;
	// a predicted time pays for all that is read
	if ( ( !bOr && tNode.GetOp () != VEX_QUERY_AND ) || tArgs.m_tSetup.m_pLimits->IsPredicted () ||
		 CountWords ( tNode, VEX_MANY_OPERANDS ) < VEX_MANY_OPERANDS )
		return nullptr;
	const size_t uOperands = size_t ( tNode.m_dChildren.GetLength () );
	std::vector<EqualOperands_t> dEqual = vexFindEqualOperands ( tNode );
	if ( dEqual.size () == uOperands || !RepeatsMost ( tNode, dEqual ) )
		return nullptr;

	TreeArgs_t tDocsOnly = tArgs;
	tDocsOnly.m_bReadsHits = false;
	std::vector<const TreeArgs_t *> dArgs ( uOperands ); // null for those between the first and the last of their kind
	for ( const EqualOperands_t & tEqual : dEqual )
	{
		dArgs[tEqual.m_dOperands.back ()] = &tDocsOnly;
		dArgs[tEqual.m_dOperands.front ()] = &tArgs;
	}
	// in the order of the query, as the last warning stays
	std::vector<std::unique_ptr<ExtNode_i>> dMade ( uOperands );
	for ( size_t i = 0; i < uOperands; i++ )
		if ( dArgs[i] )
			dMade[i].reset ( ExtNode_i::Create ( tNode.m_dChildren[i], *dArgs[i] ) );

	ExtOperands_t dNodes;
	for ( EqualOperands_t & tEqual : dEqual )
	{
		ExtNode_i * pNode = dMade[tEqual.m_dOperands.front ()].release ();
		std::unique_ptr<ExtNode_i> & pLast = dMade[tEqual.m_dOperands.back ()];
		if ( pNode && pLast )
			pNode = new ExtRepeated_c ( pNode, pLast.release (), std::move ( tEqual.m_dDistances ), tArgs.m_tSetup );
		if ( pNode )
			dNodes.Add ( pNode );
	}
	if ( IsAndOfWords ( tNode ) )
		SortByDocs ( dNodes );
	return bOr ? JoinOr ( dNodes, tArgs ) : FoldInto<ExtAnd_c> ( dNodes, tArgs );
}

/// Joins the operands that must share a span, then these with the others.
[[gnu::noinline]] static ExtNode_i * CreateZonespan ( const XQNode_t & tNode, const TreeArgs_t & tArgs )
{
	vex::Vector_T<const XQNode_t *> dLeft;
	dLeft.Append ( { const_cast<const XQNode_t **> ( tNode.m_dChildren.Begin () ), tNode.m_dChildren.GetLength () } );
	ExtOperands_t dJoined;
	while ( !dLeft.IsEmpty () )
	{
		const XQLimitSpec_t * pLimit = FindZonespan ( *dLeft[0] );
		ExtOperands_t dNodes;
		int64_t iOthers = 0;
		for ( int64_t i = 0; i < dLeft.GetLength (); i++ )
		{
			const XQLimitSpec_t * pOther = i && pLimit ? FindZonespan ( *dLeft[i] ) : nullptr;
			if ( i && ( !pOther || pLimit->m_iZoneSpan != pOther->m_iZoneSpan ) )
				dLeft[iOthers++] = dLeft[i];
			else if ( ExtNode_i * pNode = ExtNode_i::Create ( dLeft[i], tArgs ) )
				dNodes.Add ( pNode );
		}
		dLeft.Resize ( iOthers );
		SortByDocs ( dNodes );
		if ( !dNodes.IsEmpty () )
			dJoined.Add ( Fold ( dNodes,
				[&] ( ExtNode_i * pLeft, ExtNode_i * pRight ) -> ExtNode_i *
				{ return new ExtAndZonespan_c ( pLeft, pRight, tArgs, pLimit->m_dZones ); } ) );
	}
	SortByDocs ( dJoined );
	return FoldInto<ExtAnd_c> ( dJoined, tArgs );
}

ExtNode_i * ExtNode_i::Create ( const XQNode_t * pNode, const TreeArgs_t & tArgs )
{
	const XQNode_t & tNode = *pNode;
	const int64_t iWords = tNode.m_dWords.GetLength ();
	const int64_t iChildren = tNode.m_dChildren.GetLength ();
	// wildcards make thousands of nodes, each of which touches new memory
	constexpr int64_t STEPS = 1000;
	if ( ( !iWords && !iChildren ) || tArgs.m_tSetup.m_pLimits->IsOverdue ( STEPS ) )
		return nullptr;

	if ( !tArgs.m_bReadsHits && ReadsHits ( tNode, tArgs ) )
		return CreateWithHits ( tNode, tArgs );
	ExtNode_i * pResult = nullptr;
	if ( iWords || tNode.m_bVirtuallyPlain )
	{
		if ( ( iWords ? iWords : iChildren ) == 1 )
		{
			if ( !iWords )
				return Create ( tNode.m_dChildren[0], tArgs );
			const XQKeyword_t & tWord = tNode.m_dWords[0];
			return tWord.m_bExpanded && tWord.m_pPayload ? CreatePayload ( tNode, tArgs )
														 : Create ( tWord, pNode, tArgs );
		}
		switch ( tNode.GetOp () )
		{
		case VEX_QUERY_PHRASE: pResult = CreatePositional<ExtNWay_c<FSMphrase>> ( tNode, tArgs ); break;
		case VEX_QUERY_PROXIMITY: pResult = CreatePositional<ExtNWay_c<FSMproximity>> ( tNode, tArgs ); break;
		case VEX_QUERY_NEAR: pResult = CreatePositional<ExtNWay_c<FSMmultinear>> ( tNode, tArgs ); break;
		case VEX_QUERY_QUORUM: pResult = CreateQuorum ( tNode, tArgs ); break;
		default: return nullptr;
		}
	}
	else if ( tNode.GetOp () == VEX_QUERY_BEFORE )
		pResult = CreateOrder ( tNode, tArgs );
	else if ( IsZonespan ( tNode, tArgs ) )
		return CreateZonespan ( tNode, tArgs );
	else if ( ExtNode_i * pRepeating = CreateRepeating ( tNode, tArgs ) )
		pResult = pRepeating;
	else if ( tNode.GetOp () == VEX_QUERY_OR )
		pResult = CreateOr ( tNode, tArgs );
	else if ( IsAndOfWords ( tNode ) )
		pResult = CreateAndOfWords ( tNode, tArgs );
	else if ( tNode.GetOp () == VEX_QUERY_NEAR )
		pResult = CreatePositional<ExtNWay_c<FSMmultinear>> ( tNode, tArgs );
	else if ( tNode.GetOp () == VEX_QUERY_PHRASE )
		pResult = CreatePositional<ExtNWay_c<FSMphrase>> ( tNode, tArgs );
	else
		pResult = CreateOperator ( tNode, tArgs );

	if ( pResult && IsShared ( tNode, tArgs ) )
		return tArgs.m_pNodeCache->CreateProxy ( pResult, tNode, tArgs );
	return pResult;
}
