// A full-text query as a tree of operators and words. The parser makes it, rewrites change it in place, and the matcher
// reads it. A node has words or children, never both; nodes own their children.

#pragma once

#include "base/bitvec.h"
#include "base/vector.h"
#include "query/query_keyword.h"

#include <cstdint>

/// Bytes of stack for each level of a tree: every pass over it calls itself for the children. Measured over nests of
/// all operators; NEAR and AND NOT take the most, about twice what the others do.
constexpr int XQ_LEVEL_STACK = 512;

enum XQOperator_e : int
{
	VEX_QUERY_AND = 0, ///< also of a node with one word
	VEX_QUERY_OR = 1,
	VEX_QUERY_MAYBE = 2,
	VEX_QUERY_NOT = 3,	  ///< one child; below the second child of an ANDNOT
	VEX_QUERY_ANDNOT = 4, ///< the first child, and not the second
	VEX_QUERY_BEFORE = 5,
	VEX_QUERY_PHRASE = 6,
	VEX_QUERY_PROXIMITY = 7,
	VEX_QUERY_QUORUM = 8,
	VEX_QUERY_NEAR = 9,
	VEX_QUERY_NOTNEAR = 10,
	VEX_QUERY_SENTENCE = 11,
	VEX_QUERY_PARAGRAPH = 12,
	VEX_QUERY_NULL = 13 ///< matches nothing; only while a query is parsed
};

/// Where a node may match.
struct XQLimitSpec_t
{
	bool m_bFieldSpec = false; ///< the query names the fields
	FieldMask_t m_dFieldMask;
	int m_iFieldMaxPos = 0;		 ///< only the first positions of a field; 0 for all
	vex::Vector_T<int> m_dZones; ///< numbers in XQQuery_t::m_dZones
	int m_iZoneSpan = 0;		 ///< all in one span of the zone: the number of this limit; 0 for any places in it

	XQLimitSpec_t () { m_dFieldMask.Negate (); }
	XQLimitSpec_t ( const XQLimitSpec_t & rhs );
	XQLimitSpec_t & operator= ( const XQLimitSpec_t & rhs );

	void Reset ();
	void SetFieldSpec ( const FieldMask_t & dMask, int iMaxPos );
	void SetZoneSpec ( const vex::Vector_T<int> & dZones, int iZoneSpan );
	bool HasAllFields () const;
	bool HasNoFields () const;
	bool operator== ( const XQLimitSpec_t & rhs ) const;
};

/// Most nodes have one word, and a wildcard makes thousands of them: the first word gets no room for more.
struct XQWordsRelimit_t
{
	static int64_t Relimit ( int64_t iLimit, int64_t iWant )
	{
		return iWant == 1 ? 1 : vex::DefaultRelimit::Relimit ( iLimit, iWant );
	}
};
using XQWords_t = vex::Vector_T<XQKeyword_t, vex::DefaultCopy_T<XQKeyword_t>, XQWordsRelimit_t>;

struct XQNode_t
{
	XQNode_t * m_pParent = nullptr;
	vex::Vector_T<XQNode_t *> m_dChildren; ///< owned
	XQWords_t m_dWords;					   ///< one, or all words of a phrase, proximity or quorum node
	XQLimitSpec_t m_dSpec;
	int m_iOpArg = 0;				///< the distance, or the threshold of a quorum: a number of words or a percentage
	int m_iAtomPos = -1;			///< position of the word that was moved into this child
	int m_iOrder = 0;				///< number of the common subtree
	int m_iCounter = 0;				///< how often it occurs; 0 for a subtree that occurs once
	bool m_bVirtuallyPlain = false; ///< the words of a phrase, proximity or quorum node are its children
	bool m_bNotWeighted = false;
	bool m_bPercentOp = false; ///< the quorum's threshold is a percentage

	explicit XQNode_t ( const XQLimitSpec_t & dSpec ) : m_dSpec ( dSpec ) {}
	~XQNode_t ();
	XQNode_t ( const XQNode_t & ) = delete;
	XQNode_t & operator= ( const XQNode_t & ) = delete;

	XQOperator_e GetOp () const { return m_eOp; }
	/// Leaves the children alone.
	void SetOp ( XQOperator_e eOp ) { m_eOp = eOp; }
	/// Replaces the children by those that are not null.
	void SetOp ( XQOperator_e eOp, XQNode_t * pLeft, XQNode_t * pRight = nullptr );
	/// Swaps the children in.
	void SetOp ( XQOperator_e eOp, vex::Vector_T<XQNode_t *> & dChildren );
	void AddChild ( XQNode_t * pChild );

	// The inner limits of a tree win over those that are set later.
	void SetFieldSpec ( const FieldMask_t & dMask, int iMaxPos );
	void SetZoneSpec ( const vex::Vector_T<int> & dZones, int iZoneSpan );
	void CopySpecs ( const XQNode_t & tFrom );
	/// No field limits in the whole tree.
	void ClearFieldMask ();

	/// Of operators and words. Equal hashes don't mean equal subtrees: vexIsSameSubtree() tells.
	uint64_t GetHash () const;
	/// Of the whole subtree: after a change below, hashes are wrong.
	void ForgetHashes ();

	/// A deep copy without a parent.
	XQNode_t * Clone () const;
	/// The words and their limits.
	XQNode_t * CopyKeywordNode () const;

private:
	XQOperator_e m_eOp = VEX_QUERY_AND;
	mutable uint64_t m_uHash = 0;
};

/// Operators with a list of words in a certain order or number.
inline bool vexIsPhraseLike ( XQOperator_e eOp )
{
	return eOp == VEX_QUERY_PHRASE || eOp == VEX_QUERY_PROXIMITY || eOp == VEX_QUERY_QUORUM;
}

/// Makes each word of a phrase, proximity or quorum node a child, so that it can become several words.
void vexMoveWordsToChildren ( XQNode_t & tNode );

/// True when the words differ in nothing but the place, and b lies iDistance behind a.
bool vexIsSameWord ( const XQKeyword_t & a, const XQKeyword_t & b, int iDistance );
/// True when both match the same documents at the same places with the same weight. The places of the words in the
/// query may differ by one distance for all of them.
bool vexIsSameSubtree ( const XQNode_t & a, const XQNode_t & b );

struct XQQuery_t
{
	CVexString m_sParseError;
	CVexString m_sParseWarning;
	vex::Vector_T<CVexString> m_dZones; ///< distinct names, lower-case
	XQNode_t * m_pRoot = nullptr;		///< owned
	bool m_bKeepZoneSpans = false;		///< for whoever ranks
	bool m_bSingleWord = false;
	bool m_bEmpty = false; ///< the text held nothing to search for

	XQQuery_t () = default;
	~XQQuery_t () { delete m_pRoot; }
	XQQuery_t ( const XQQuery_t & ) = delete;
	XQQuery_t & operator= ( const XQQuery_t & ) = delete;

	/// Without the messages. The query must have a root.
	XQQuery_t * Clone () const;
};
