// The base of full-text query parsers: it owns the nodes while a tree grows, and cleans the finished tree.

#pragma once

#include "query/fulltext/query_tree.h"

#include "base/refcount.h"
#include "text/dictionary/dictionary.h"
#include "text/tokenizer.h"

class CVexSchema;

class XQParseHelper_c
{
public:
	XQParseHelper_c () = default;
	virtual ~XQParseHelper_c () { XQParseHelper_c::Cleanup (); }
	XQParseHelper_c ( const XQParseHelper_c & ) = delete;
	XQParseHelper_c & operator= ( const XQParseHelper_c & ) = delete;

	/// Makes the tree of the grammar one that can be searched. The caller owns the result; it is null on errors only. A
	/// query without words gives an empty node with the given limits.
	XQNode_t * FixupTree ( XQNode_t * pRoot, const XQLimitSpec_t & tSpec );

	/// Returns false.
	bool Error ( const char * sFmt, ... ) __attribute__ ( ( format ( printf, 2, 3 ) ) );
	void Warning ( const char * sFmt, ... ) __attribute__ ( ( format ( printf, 2, 3 ) ) );

protected:
	/// Words that a wordform adds behind the word of a node.
	struct DestForm_t
	{
		CVexString m_sWord; ///< null for a stopword
		int m_iAtomPos;
	};
	struct Multiform_t
	{
		XQNode_t * m_pNode;
		int m_iFirst; ///< in m_dDestForms
		int m_iCount;
	};

	XQQuery_t * m_pParsed = nullptr;
	const CVexSchema * m_pSchema = nullptr;
	CVexRefcountedPtr<IVexTokenizer> m_pTokenizer;
	CVexRefcountedPtr<CVexDict> m_pDict;
	bool m_bStopOnInvalid = true; ///< an unknown field is an error
	bool m_bError = false;
	vex::Vector_T<DestForm_t> m_dDestForms;
	vex::Vector_T<Multiform_t> m_dMultiforms;

	XQNode_t * SpawnNode ( const XQLimitSpec_t & tSpec );
	/// Takes a subtree out of use. Its nodes are deleted at the end, with all others that the parse made: so none is
	/// deleted twice, and dropping one takes no search.
	static void DropNode ( XQNode_t * pNode );
	/// Deletes all nodes.
	virtual void Cleanup ();

	// The query language's own ways to name fields
	/// Goes behind the bracket that opens a list.
	virtual bool HandleFieldBlockStart ( const char *& pText );
	virtual bool HandleSpecialFields ( const char *& pText, FieldMask_t & tFields );
	/// A list must be closed.
	virtual bool NeedTrailingSeparator () { return true; }
	/// Reads what follows '@'. Without a name bIgnore is set, and nothing is read.
	bool ParseFields ( FieldMask_t & tFields, int & iMaxPos, bool & bIgnore );

private:
	vex::Vector_T<XQNode_t *> m_dSpawned;

	bool AddField ( FieldMask_t & tFields, const char * sName, int iLength );
	bool ParseFieldList ( const char *& pText, const char * pEnd, FieldMask_t & tFields );

	void FixupDestForms ();
	void DeleteNodesWOFields ( XQNode_t * pNode );
	XQNode_t * SweepNulls ( XQNode_t * pNode );
	XQNode_t * CollapseNode ( XQNode_t * pNode, bool bLostChildren );
	void DowngradeSingleWordNodes ( XQNode_t * pNode );
	XQNode_t * FixupNulls ( XQNode_t * pNode );
	bool FixupNots ( XQNode_t * pNode );
	bool CheckQuorumProximity ( const XQNode_t * pNode );
};
