/*
 * Turns a query tree into one line of text by a recursive walk that writes to a single string
 * builder. A node with words prints them, with its field limit in front and in quotes if the
 * operator is phrase-like or NEAR. A node with children prints these with the operator's name
 * between them. Zones, position limits, boosts and the field limits of nodes with children are
 * left out, so different trees can give the same text.
 */
#include "query/fulltext/query_to_text.h"

#include "base/string_builder.h"
#include "index/schema.h"
#include "query/fulltext/query_tree.h"

namespace
{
const char * GetOperatorName ( XQOperator_e eOp )
{
	// Indexed by the value of XQOperator_e, so the order must follow the enum up to NEAR, which is
	// 9. Later operators, such as NOTNEAR with 10, miss the table and get the fallback.
	static constexpr const char * dNames[] = {
		" ", "|", "MAYBE", "NOT", "AND NOT", "BEFORE", "PHRASE", "(unknown-op)", "(unknown-op)", "NEAR" };
	return eOp <= VEX_QUERY_NEAR ? dNames[eOp] : "(unknown-op)";
}

void PrintFields ( StringBuilder_c & tOut, const FieldMask_t & dMask, const CVexSchema * pSchema )
{
	ScopedComma_c tList ( tOut, "," );
	// Without a schema each bit set in the mask is printed, whether or not an index has such a
	// field.
	const int iFields = pSchema ? pSchema->GetFieldsCount () : VEX_MAX_FIELDS;
	for ( int i = 0; i < iFields; i++ )
		if ( !dMask.Test ( i ) )
			continue;
		else if ( pSchema )
			tOut += pSchema->GetField ( i ).m_sName.cstr ();
		else
			tOut.Appendf ( "%d", i );
}

void PrintWords ( StringBuilder_c & tOut, const XQNode_t & tNode )
{
	const bool bQuoted = vexIsPhraseLike ( tNode.GetOp () ) || tNode.GetOp () == VEX_QUERY_NEAR;
	if ( bQuoted )
		tOut += "\"";
	{
		// The block ends the word list before the closing quote and the operator's number are
		// written, so that they are no further items of it.
		ScopedComma_c tList ( tOut, " " );
		for ( const XQKeyword_t & tWord : tNode.m_dWords )
			tOut << tWord.m_sWord;
	}
	if ( bQuoted )
		tOut += "\"";
	// Two words with an argument of 5 give "a b"~5 as a proximity, "a b"/5 as a quorum and "a
	// b"NEAR/5 as a NEAR node.
	if ( tNode.GetOp () == VEX_QUERY_PROXIMITY )
		tOut.Appendf ( "~%d", tNode.m_iOpArg );
	else if ( tNode.GetOp () == VEX_QUERY_QUORUM )
		tOut.Appendf ( "/%d", tNode.m_iOpArg );
	else if ( tNode.GetOp () == VEX_QUERY_NEAR )
		tOut.Appendf ( "NEAR/%d", tNode.m_iOpArg );
}

void Print ( StringBuilder_c & tOut, const XQNode_t & tNode, const CVexSchema * pSchema )
{
	if ( !tNode.m_dWords.IsEmpty () )
	{
		const bool bLimited = !tNode.m_dSpec.HasAllFields ();
		// A single word without a limit stays bare; a limit always brings brackets, as in (
		// @title: hello ).
		const bool bBrackets = bLimited || ( tNode.GetOp () == VEX_QUERY_AND && tNode.m_dWords.GetLength () > 1 );
		if ( bBrackets )
			tOut += "( ";
		if ( bLimited )
		{
			tOut += "@";
			PrintFields ( tOut, tNode.m_dSpec.m_dFieldMask, pSchema );
			tOut += ": ";
		}
		PrintWords ( tOut, tNode );
		if ( bBrackets )
			tOut += " )";
		return;
	}

	const int iChildren = int ( tNode.m_dChildren.GetLength () );
	const bool bPhrase = tNode.GetOp () == VEX_QUERY_PHRASE;
	if ( iChildren > 1 )
		tOut += "( ";
	// each further child of a phrase puts one more pair of quotes around all that stands before it
	for ( int i = 1; bPhrase && i < iChildren; i++ )
		tOut += "\"";
	// A phrase of the children a, b and c comes out as ( ""a b" c" ).
	for ( int i = 0; i < iChildren; i++ )
	{
		if ( i && bPhrase )
			tOut += " ";
		else if ( i )
			tOut.Appendf ( " %s ", GetOperatorName ( tNode.GetOp () ) );
		Print ( tOut, *tNode.m_dChildren[i], pSchema );
		if ( i && bPhrase )
			tOut += "\"";
	}
	if ( iChildren > 1 )
		tOut += " )";
}
} // namespace

CVexString vexReconstructNode ( const XQNode_t * pNode, const CVexSchema * pSchema )
{
	StringBuilder_c tOut;
	if ( pNode )
		Print ( tOut, *pNode, pSchema );
	return tOut.cstr ();
}
