/*
 * Turns a parsed query into readable text, either indented with a node a line or all in one line.
 * Both forms set up an Explainer_t with their separator and indent and let Explain() walk the tree
 * from the root down. Nested ScopedComma_c blocks write the brackets and commas into the shared
 * m_tOut, so the methods just add their items in order.
 */
#include "match/query_explain.h"

#include "base/string_builder.h"
#include "index/schema.h"
#include "query/fulltext/query_tree.h"

CVexString vexXQNodeToStr ( const XQNode_t * pNode )
{
	// Indexed by the number of the operator, so the order must follow that of the operators. A
	// number outside the table, such as 40, gives "OPERATOR-40".
	static const char * const dNames[] = { "AND", "OR", "MAYBE", "NOT", "ANDNOT", "BEFORE", "PHRASE", "PROXIMITY",
		"QUORUM", "NEAR", "NOTNEAR", "SENTENCE", "PARAGRAPH" };
	const int iOp = pNode->GetOp ();
	return iOp >= 0 && iOp < int ( std::size ( dNames ) ) ? CVexString ( dNames[iOp] )
														  : vexFormat ( "OPERATOR-%d", iOp );
}

CVexString vexXQNodeGetExtraStr ( const XQNode_t * pNode )
{
	switch ( pNode->GetOp () )
	{
	case VEX_QUERY_PROXIMITY:
	case VEX_QUERY_NEAR: return vexFormat ( "distance=%d", pNode->m_iOpArg );
	case VEX_QUERY_QUORUM: return vexFormat ( "count=%d", pNode->m_iOpArg );
	default: return "";
	}
}

namespace
{
struct Explainer_t
{
	const CVexSchema & m_tSchema;
	const vex::Vector_T<CVexString> * m_pZones;
	const char * m_sSeparator;
	const char * m_sIndent;
	StringBuilder_c m_tOut;

	void AddLimits ( const XQLimitSpec_t & tSpec )
	{
		if ( tSpec.m_bFieldSpec && !tSpec.HasAllFields () )
		{
			ScopedComma_c tFields ( m_tOut, ", ", "fields=(", ")" );
			for ( int i = 0; i < m_tSchema.GetFieldsCount (); i++ )
				if ( tSpec.m_dFieldMask.Test ( i ) )
					m_tOut << m_tSchema.GetField ( i ).m_sName;
		}
		if ( tSpec.m_iFieldMaxPos )
			m_tOut.Appendf ( "max_field_pos=%d", tSpec.m_iFieldMaxPos );
		// Zones are indexes into *m_pZones, so the list must belong to the same parsed query.
		// Without a list, as in the brief form, there are no names to show.
		if ( !m_pZones || tSpec.m_dZones.IsEmpty () )
			return;
		ScopedComma_c tZones ( m_tOut, ", ", tSpec.m_iZoneSpan ? "zonespans=(" : "zones=(", ")" );
		for ( int iZone : tSpec.m_dZones )
			m_tOut << ( *m_pZones )[iZone];
	}

	// Gives, for example, KEYWORD(cat, querypos=1, expanded, boost=2.000000). Flags that are not
	// set and a boost of 1 leave no trace.
	void AddWord ( const XQKeyword_t & tWord )
	{
		ScopedComma_c tKeyword ( m_tOut, ", ", "KEYWORD(", ")" );
		m_tOut << tWord.m_sWord;
		m_tOut.Appendf ( "querypos=%d", tWord.m_iAtomPos );
		const struct
		{
			bool m_bSet;
			const char * m_sName;
		} dFlags[] = { { tWord.m_bExcluded, "excluded" }, { tWord.m_bExpanded, "expanded" },
			{ tWord.m_bFieldStart, "field_start" }, { tWord.m_bFieldEnd, "field_end" },
			{ tWord.m_bMorphed, "morphed" } };
		for ( const auto & tFlag : dFlags )
			if ( tFlag.m_bSet )
				m_tOut += tFlag.m_sName;
		if ( !( tWord.m_fBoost == 1.0f ) )
			m_tOut.Appendf ( "boost=%f", double ( tWord.m_fBoost ) );
	}

	void AddNode ( const XQNode_t * pNode, int iDepth )
	{
		if ( iDepth )
		{
			// the first item of the parent's block: it brings the bracket or the comma
			m_tOut += m_sSeparator;
			for ( int i = 0; i < iDepth; i++ )
				m_tOut.AppendRawChars ( m_sIndent );
		}
		m_tOut.AppendRawChars ( vexXQNodeToStr ( pNode ).cstr () );
		if ( iDepth )
			m_tOut.SkipNextComma (); // the operands belong to the name
		ScopedComma_c tBlock ( m_tOut, ", ", "(", ")" );
		m_tOut << vexXQNodeGetExtraStr ( pNode );
		// A node with both children and words prints the children; its words are left out below,
		// and this mark tells that it has some.
		if ( !pNode->m_dChildren.IsEmpty () && !pNode->m_dWords.IsEmpty () )
			m_tOut += "virtually-plain";
		if ( !pNode->m_dWords.IsEmpty () )
			AddLimits ( pNode->m_dSpec );
		for ( const XQNode_t * pChild : pNode->m_dChildren )
			AddNode ( pChild, iDepth + 1 );
		if ( pNode->m_dChildren.IsEmpty () )
			for ( const XQKeyword_t & tWord : pNode->m_dWords )
				AddWord ( tWord );
	}

	CVexString Explain ( const XQNode_t * pNode )
	{
		CVexString sResult;
		AddNode ( pNode, 0 );
		// Closes the blocks that are still open before the text leaves the builder.
		m_tOut.FinishBlocks ();
		m_tOut.MoveTo ( sResult );
		return sResult;
	}
};
} // namespace

CVexString vexExplainQuery (
	const XQNode_t * pNode, const CVexSchema & tSchema, const vex::Vector_T<CVexString> & dZones )
{
	return Explainer_t{ tSchema, &dZones, "\n", "  ", {} }.Explain ( pNode );
}

CVexString vexExplainQueryBrief ( const XQNode_t * pNode, const CVexSchema & tSchema )
{
	return Explainer_t{ tSchema, nullptr, " ", "", {} }.Explain ( pNode );
}
