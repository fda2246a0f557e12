#include "match/eval_tree_factory.h"

#include "match/and_words_node.h"
#include "match/before_node.h"
#include "match/boolean_nodes.h"
#include "match/many_or_node.h"
#include "match/notnear_node.h"
#include "match/or_window_node.h"
#include "match/payload_node.h"
#include "match/phrase_near_node.h"
#include "match/position_filter_nodes.h"
#include "match/quorum_node.h"
#include "match/sentence_node.h"
#include "match/subtree_cache.h"
#include "match/term_nodes.h"
#include "query/fulltext/query_tree.h"

#include <algorithm>

// how indexes spell the borders of sentences and paragraphs
static constexpr const char * SENTENCE_BORDER = "\3sentence";
static constexpr const char * PARAGRAPH_BORDER = "\3paragraph";

static void Warn ( const IVexQwordSetup & tSetup, const CVexString & sWarning )
{
	if ( tSetup.m_pWarning )
		*tSetup.m_pWarning = sWarning;
}

static void DeleteAll ( ExtOperands_t & dNodes )
{
	for ( ExtNode_i * pNode : dNodes )
		delete pNode;
	dNodes.Reset ();
}

IVexQword * CreateQueryWord ( const XQKeyword_t & tWord, const IVexQwordSetup & tSetup, CVexDict * pDict )
{
	uint8_t sBuffer[142] = {};
	static_assert ( sizeof ( sBuffer ) >= VEX_WORD_BUFFER );
	const std::string_view sWord = tWord.m_sWord.View ();
	std::copy_n ( sWord.begin (), std::min ( sWord.size (), sizeof ( sBuffer ) - 1 ), sBuffer );

	IVexQword * pQword = tSetup.QwordSpawn ( tWord );
	pQword->m_sWord = tWord.m_sWord;
	pQword->m_uWordID = tWord.m_bMorphed ? pDict->GetWordIDNonStemmed ( sBuffer ) : pDict->GetWordID ( sBuffer );
	sBuffer[VEX_MAX_KEYWORD] = '\0';
	pQword->m_sDictWord = reinterpret_cast<const char *> ( sBuffer );
	pQword->m_bExpanded = tWord.m_bExpanded;
	tSetup.QwordSetup ( pQword );
	if ( tWord.m_bFieldStart )
		pQword->m_eTermPos = tWord.m_bFieldEnd ? TERM_POS_FIELD_WHOLE : TERM_POS_FIELD_START;
	else
		pQword->m_eTermPos = tWord.m_bFieldEnd ? TERM_POS_FIELD_END : TERM_POS_ANYWHERE;
	pQword->m_fBoost = tWord.m_fBoost;
	pQword->m_iAtomPos = tWord.m_iAtomPos;
	return pQword;
}

ExtNode_i * ExtNode_i::Create ( const XQKeyword_t & tWord, const XQNode_t * pNode, const IVexQwordSetup & tSetup )
{
	return Create ( CreateQueryWord ( tWord, tSetup, tSetup.m_pDict.Ptr () ), pNode, tSetup );
}

template <typename ACCEPT>
static ExtNode_i * CreateTermPos ( ExtTerm_c * pTerm, const IVexQwordSetup & tSetup, ACCEPT fnAccept )
{
	return new ExtTermPos_c<ACCEPT> ( pTerm, std::move ( fnAccept ), tSetup );
}

ExtNode_i * ExtNode_i::Create ( IVexQword * pQword, const XQNode_t * pNode, const IVexQwordSetup & tSetup )
{
	const XQLimitSpec_t & tSpec = pNode->m_dSpec;
	if ( tSpec.m_iFieldMaxPos )
		pQword->m_eTermPos = TERM_POS_FIELD_LIMIT;
	if ( !tSpec.m_dZones.IsEmpty () )
		pQword->m_eTermPos = TERM_POS_ZONES;
	if ( !pQword->m_bHasHitlist )
	{
		if ( pQword->m_eTermPos != TERM_POS_ANYWHERE )
			Warn ( tSetup, "hitlist unavailable, position limit ignored" );
		return new ExtTermHitless_c ( pQword, tSpec.m_dFieldMask, tSetup, pNode->m_bNotWeighted );
	}

	const TermPosFilter_e eFilter = pQword->m_eTermPos;
	auto * pTerm = new ExtTerm_c ( pQword, tSpec.m_dFieldMask, tSetup, pNode->m_bNotWeighted );
	const auto fnIsFirst = [] ( const ExtHit_t & tHit ) { return HitPos::GetPos ( tHit.m_uHitpos ) == 1; };
	const auto fnIsLast = [] ( const ExtHit_t & tHit ) { return HitPos::IsEnd ( tHit.m_uHitpos ); };
	switch ( eFilter )
	{
	case TERM_POS_ANYWHERE: return pTerm;
	case TERM_POS_FIELD_LIMIT:
		return CreateTermPos ( pTerm, tSetup,
			[iMax = tSpec.m_iFieldMaxPos] ( const ExtHit_t & tHit )
			{ return int ( HitPos::GetPos ( tHit.m_uHitpos ) ) <= iMax; } );
	case TERM_POS_FIELD_START: return CreateTermPos ( pTerm, tSetup, fnIsFirst );
	case TERM_POS_FIELD_END: return CreateTermPos ( pTerm, tSetup, fnIsLast );
	case TERM_POS_FIELD_WHOLE:
		return CreateTermPos (
			pTerm, tSetup, [=] ( const ExtHit_t & tHit ) { return fnIsFirst ( tHit ) && fnIsLast ( tHit ); } );
	case TERM_POS_ZONES:
		return CreateTermPos ( pTerm, tSetup,
			[pZones = tSetup.m_pZoneChecker, dZones = tSpec.m_dZones] ( const ExtHit_t & tHit )
			{
				return std::any_of ( dZones.begin (), dZones.end (),
					[&] ( int iZone ) { return pZones->IsInZone ( iZone, tHit, nullptr ) == ZoneChecker_i::INSIDE; } );
			} );
	}
	return pTerm;
}

static bool IsSingleWord ( const XQNode_t * pNode )
{
	return pNode->m_dWords.GetLength () == 1;
}

/// The node of a keyword that is limited to a span of a zone; one of them when it was expanded to several at its place.
static const XQNode_t * FindZonespanWord ( const XQNode_t & tNode )
{
	if ( IsSingleWord ( &tNode ) )
		return tNode.m_dSpec.m_bZoneSpan ? &tNode : nullptr;
	const XQNode_t * pFound = nullptr;
	if ( tNode.GetOp () == VEX_QUERY_OR )
		for ( const XQNode_t * pChild : tNode.m_dChildren )
		{
			const XQNode_t * pWord = FindZonespanWord ( *pChild );
			if ( !pWord || ( pFound && pWord->m_dWords[0].m_iAtomPos != pFound->m_dWords[0].m_iAtomPos ) )
				return nullptr;
			pFound = pWord;
		}
	return pFound;
}

static bool IsZonespan ( const XQNode_t & tNode )
{
	return tNode.GetOp () == VEX_QUERY_AND && !tNode.m_dChildren.IsEmpty () &&
		   std::all_of ( tNode.m_dChildren.begin (), tNode.m_dChildren.end (),
			   [] ( const XQNode_t * pChild ) { return FindZonespanWord ( *pChild ) != nullptr; } );
}

namespace
{
/// Tells operands whether somebody may ask them for hits.
class ScopedHits_c
{
public:
	ScopedHits_c ( const IVexQwordSetup & tSetup, const XQNode_t & tNode )
		: m_bReadsHits ( tSetup.m_bReadsHits ), m_tSetup ( tSetup )
	{
		const XQOperator_e eOp = tNode.GetOp ();
		const bool bOnlyDocs =
			eOp == VEX_QUERY_AND || eOp == VEX_QUERY_OR || eOp == VEX_QUERY_MAYBE || eOp == VEX_QUERY_ANDNOT;
		// what is kept for other queries must have all that they may want
		tSetup.m_bReadsHits |= !bOnlyDocs || ( tNode.m_iCounter && tSetup.m_pNodeCache ) || IsZonespan ( tNode );
	}
	~ScopedHits_c () { m_tSetup.m_bReadsHits = m_bReadsHits; }
	ScopedHits_c ( const ScopedHits_c & ) = delete;
	ScopedHits_c & operator= ( const ScopedHits_c & ) = delete;

private:
	const bool m_bReadsHits;
	const IVexQwordSetup & m_tSetup;
};
} // namespace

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

template <typename NODE> static ExtNode_i * FoldInto ( const ExtOperands_t & dNodes, const IVexQwordSetup & tSetup )
{
	if constexpr ( std::is_same_v<NODE, ExtAnd_c> )
		if ( ExtNode_i * pWords = ExtAndWords_c::Create ( dNodes, tSetup ) )
			return pWords;
	return Fold ( dNodes,
		[&] ( ExtNode_i * pLeft, ExtNode_i * pRight ) -> ExtNode_i * { return new NODE ( pLeft, pRight, tSetup ); } );
}

static ExtNode_i * CreateOr ( const XQNode_t & tNode, const ExtOperands_t & dNodes, const IVexQwordSetup & tSetup )
{
	if ( !tSetup.m_bReadsHits && !tSetup.m_iInlineRowitems )
		return FoldInto<ExtOrWindow_c> ( dNodes, tSetup );
	if ( dNodes.GetLength () >= ExtManyOr_c::MIN_OPERANDS &&
		 std::all_of ( tNode.m_dChildren.begin (), tNode.m_dChildren.end (), IsSingleWord ) )
		return new ExtManyOr_c ( dNodes, tSetup );
	return FoldInto<ExtOr_c> ( dNodes, tSetup );
}

static ExtOperands_t CreateChildren ( const XQNode_t & tNode, const IVexQwordSetup & tSetup )
{
	ExtOperands_t dNodes;
	for ( const XQNode_t * pChild : tNode.m_dChildren )
		if ( ExtNode_i * pNode = ExtNode_i::Create ( pChild, tSetup ) )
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

/// Operands whose places are unknown can't take part in a phrase; the document must have them anyway. A quorum only
/// counts its operands, so it keeps them all.
template <typename NODE> static ExtNode_i * CreatePositional ( const XQNode_t & tNode, const IVexQwordSetup & tSetup )
{
	constexpr bool QUORUM = std::is_same_v<NODE, ExtQuorum_c>;
	const bool bWords = !tNode.m_dWords.IsEmpty ();
	ExtOperands_t dNodes;
	ExtOperands_t dHitless;
	if ( bWords )
		for ( const XQKeyword_t & tWord : tNode.m_dWords )
		{
			IVexQword * pQword = CreateQueryWord ( tWord, tSetup, tSetup.m_pDict.Ptr () );
			const bool bSetAside = !QUORUM && !pQword->m_bHasHitlist;
			( bSetAside ? dHitless : dNodes ).Add ( ExtNode_i::Create ( pQword, &tNode, tSetup ) );
		}
	else
		for ( ExtNode_i * pChild : CreateChildren ( tNode, tSetup ) )
			( !QUORUM && pChild->GotHitless () ? dHitless : dNodes ).Add ( pChild );

	const int iPlaces = CountPlaces ( dNodes );
	if ( iPlaces <= 1 )
	{
		DeleteAll ( dNodes );
		DeleteAll ( dHitless );
		Warn ( tSetup, vexFormat ( "can't create phrase node, hitlists unavailable (hitlists=%d, nodes=%d)", iPlaces,
						   int ( bWords ? tNode.m_dWords.GetLength () : tNode.m_dChildren.GetLength () ) ) );
		return nullptr;
	}

	ExtNode_i * pResult = new NODE ( dNodes, tNode, tSetup );
	if ( dHitless.IsEmpty () )
		return pResult;
	if ( bWords )
		return new ExtAnd_c ( pResult, FoldInto<ExtAnd_c> ( dHitless, tSetup ), tSetup );
	for ( ExtNode_i * pHitless : dHitless )
		pResult = new ExtAnd_c ( pResult, pHitless, tSetup );
	return pResult;
}

/// All words or any of them, in place of a quorum.
template <typename NODE>
static ExtNode_i * CreateQuorumFallback ( const XQNode_t & tNode, const IVexQwordSetup & tSetup )
{
	ExtOperands_t dNodes;
	for ( const XQKeyword_t & tWord : tNode.m_dWords )
		dNodes.Add ( ExtNode_i::Create ( tWord, &tNode, tSetup ) );
	for ( ExtNode_i * pChild : CreateChildren ( tNode, tSetup ) )
		dNodes.Add ( pChild );
	SortByDocs ( dNodes );
	return FoldInto<NODE> ( dNodes, tSetup );
}

static ExtNode_i * CreateQuorum ( const XQNode_t & tNode, const IVexQwordSetup & tSetup )
{
	constexpr int MAX_WORDS = 256;
	const int iWords = int ( tNode.m_dWords.GetLength () + tNode.m_dChildren.GetLength () );
	const int iThreshold = ExtQuorum_c::GetThreshold ( tNode, iWords );
	if ( iThreshold >= iWords )
	{
		if ( !tNode.m_bPercentOp )
			Warn (
				tSetup, vexFormat ( "quorum threshold too high (words=%d, thresh=%d); replacing quorum operator with "
									"AND operator",
							iWords, tNode.m_iOpArg ) );
		return CreateQuorumFallback<ExtAnd_c> ( tNode, tSetup );
	}
	if ( iWords > MAX_WORDS )
	{
		Warn ( tSetup, vexFormat ( "too many words (%d) for quorum; replacing with an AND", iWords ) );
		return CreateQuorumFallback<ExtAnd_c> ( tNode, tSetup );
	}
	if ( iThreshold == 1 )
		return CreateQuorumFallback<ExtOr_c> ( tNode, tSetup );
	return CreatePositional<ExtQuorum_c> ( tNode, tSetup );
}

static ExtNode_i * CreateOrder ( const XQNode_t & tNode, const IVexQwordSetup & tSetup )
{
	for ( const XQNode_t * pChild : tNode.m_dChildren )
		if ( pChild->m_dSpec.m_bZoneSpan )
			Warn ( tSetup, "BEFORE operator is incompatible with ZONESPAN, ZONESPAN ignored" );
	if ( tNode.m_dChildren.GetLength () < 2 )
	{
		Warn ( tSetup, "order node requires at least two children" );
		return nullptr;
	}
	ExtOperands_t dNodes;
	for ( const XQNode_t * pChild : tNode.m_dChildren )
	{
		ExtNode_i * pNode = ExtNode_i::Create ( pChild, tSetup );
		if ( pNode )
			dNodes.Add ( pNode );
		if ( pNode && !pNode->GotHitless () )
			continue;
		Warn ( tSetup, "failed to create order node, hitlist unavailable" );
		DeleteAll ( dNodes );
		return nullptr;
	}
	return new ExtOrder_c ( dNodes, tSetup );
}

static ExtNode_i * CreateUnit (
	ExtNode_i * pFirst, ExtNode_i * pSecond, const XQNode_t & tNode, const IVexQwordSetup & tSetup )
{
	XQKeyword_t tBorder;
	tBorder.m_sWord = tNode.GetOp () == VEX_QUERY_SENTENCE ? SENTENCE_BORDER : PARAGRAPH_BORDER;
	IVexQword * pQword = CreateQueryWord ( tBorder, tSetup, tSetup.m_pDict.Ptr () );
	return new ExtUnit_c (
		pFirst, pSecond, new ExtTerm_c ( pQword, tNode.m_dSpec.m_dFieldMask, tSetup, true ), tSetup );
}

/// What the first operand matches, and the others change. Without it nothing is left to change.
static bool NeedsFirst ( XQOperator_e eOp )
{
	return eOp == VEX_QUERY_ANDNOT || eOp == VEX_QUERY_MAYBE || eOp == VEX_QUERY_NOTNEAR;
}

static ExtNode_i * CreateOperator ( const XQNode_t & tNode, const IVexQwordSetup & tSetup )
{
	ExtOperands_t dNodes;
	for ( int64_t i = 0; i < tNode.m_dChildren.GetLength (); i++ )
	{
		if ( ExtNode_i * pNode = ExtNode_i::Create ( tNode.m_dChildren[i], tSetup ) )
			dNodes.Add ( pNode );
		else if ( !i && NeedsFirst ( tNode.GetOp () ) )
			return nullptr;
	}
	switch ( tNode.GetOp () )
	{
	case VEX_QUERY_AND: return FoldInto<ExtAnd_c> ( dNodes, tSetup );
	case VEX_QUERY_OR: return CreateOr ( tNode, dNodes, tSetup );
	case VEX_QUERY_MAYBE: return FoldInto<ExtMaybe_c> ( dNodes, tSetup );
	case VEX_QUERY_ANDNOT: return FoldInto<ExtAndNot_c> ( dNodes, tSetup );
	case VEX_QUERY_NOTNEAR:
		return Fold ( dNodes,
			[&] ( ExtNode_i * pLeft, ExtNode_i * pRight ) -> ExtNode_i *
			{ return new ExtNotNear_c ( pLeft, pRight, tSetup, tNode.m_iOpArg ); } );
	case VEX_QUERY_SENTENCE:
	case VEX_QUERY_PARAGRAPH:
		return Fold ( dNodes,
			[&] ( ExtNode_i * pLeft, ExtNode_i * pRight ) { return CreateUnit ( pLeft, pRight, tNode, tSetup ); } );
	default:
		// these have one operand
		return Fold ( dNodes,
			[] ( ExtNode_i * pLeft, ExtNode_i * pRight )
			{
				delete pRight;
				return pLeft;
			} );
	}
}

static bool IsAndOfWords ( const XQNode_t & tNode )
{
	return tNode.GetOp () == VEX_QUERY_AND &&
		   std::all_of ( tNode.m_dChildren.begin (), tNode.m_dChildren.end (), IsSingleWord );
}

static ExtNode_i * CreateAndOfWords ( const XQNode_t & tNode, const IVexQwordSetup & tSetup )
{
	ExtOperands_t dNodes = CreateChildren ( tNode, tSetup );
	SortByDocs ( dNodes );
	return FoldInto<ExtAnd_c> ( dNodes, tSetup );
}

static ExtNode_i * CreateZonespan ( const XQNode_t & tNode, const IVexQwordSetup & tSetup )
{
	ExtOperands_t dNodes = CreateChildren ( tNode, tSetup );
	SortByDocs ( dNodes );
	const vex::Vector_T<int> & dZones = FindZonespanWord ( *tNode.m_dChildren[0] )->m_dSpec.m_dZones;
	return Fold ( dNodes,
		[&] ( ExtNode_i * pLeft, ExtNode_i * pRight ) -> ExtNode_i *
		{ return new ExtAndZonespan_c ( pLeft, pRight, tSetup, dZones ); } );
}

ExtNode_i * ExtNode_i::Create ( const XQNode_t * pNode, const IVexQwordSetup & tSetup )
{
	const XQNode_t & tNode = *pNode;
	const int64_t iWords = tNode.m_dWords.GetLength ();
	const int64_t iChildren = tNode.m_dChildren.GetLength ();
	if ( !iWords && !iChildren )
		return nullptr;

	const ScopedHits_c tHits ( tSetup, tNode );
	ExtNode_i * pResult = nullptr;
	if ( iWords || tNode.m_bVirtuallyPlain )
	{
		if ( ( iWords ? iWords : iChildren ) == 1 )
		{
			if ( !iWords )
				return Create ( tNode.m_dChildren[0], tSetup );
			const XQKeyword_t & tWord = tNode.m_dWords[0];
			if ( tWord.m_bExpanded && tWord.m_pPayload )
				return new ExtPayload_c ( tNode, tSetup );
			return Create ( tWord, pNode, tSetup );
		}
		switch ( tNode.GetOp () )
		{
		case VEX_QUERY_PHRASE: pResult = CreatePositional<ExtNWay_c<FSMphrase>> ( tNode, tSetup ); break;
		case VEX_QUERY_PROXIMITY: pResult = CreatePositional<ExtNWay_c<FSMproximity>> ( tNode, tSetup ); break;
		case VEX_QUERY_NEAR: pResult = CreatePositional<ExtNWay_c<FSMmultinear>> ( tNode, tSetup ); break;
		case VEX_QUERY_QUORUM: pResult = CreateQuorum ( tNode, tSetup ); break;
		default: return nullptr;
		}
	}
	else if ( tNode.GetOp () == VEX_QUERY_BEFORE )
		pResult = CreateOrder ( tNode, tSetup );
	else if ( IsZonespan ( tNode ) )
		return CreateZonespan ( tNode, tSetup );
	else if ( IsAndOfWords ( tNode ) )
		pResult = CreateAndOfWords ( tNode, tSetup );
	else if ( tNode.GetOp () == VEX_QUERY_NEAR )
		pResult = CreatePositional<ExtNWay_c<FSMmultinear>> ( tNode, tSetup );
	else if ( tNode.GetOp () == VEX_QUERY_PHRASE )
		pResult = CreatePositional<ExtNWay_c<FSMphrase>> ( tNode, tSetup );
	else
		pResult = CreateOperator ( tNode, tSetup );

	if ( pResult && tNode.m_iCounter && tSetup.m_pNodeCache )
		return tSetup.m_pNodeCache->CreateProxy ( pResult, tNode, tSetup );
	return pResult;
}
