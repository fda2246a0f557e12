// For tests: queries and documents that repeat a few words.

#pragma once

#include <random>
#include <string>
#include <vector>

/// Queries of all operators, with few words so that they repeat.
class RandomQuery_c
{
public:
	// Keeps a reference to the generator, which must outlive this object. The same seed gives the
	// same queries and documents.
	explicit RandomQuery_c ( std::mt19937 & tRandom, std::vector<std::string> dWords = { "a", "b", "c", "d" } )
		: m_tRandom ( tRandom ), m_dWords ( std::move ( dWords ) )
	{
	}

	std::string Make ( int iDepth )
	{
		// "and" is listed twice and so comes up twice as often. The 12 names must agree with the
		// limit drawn below.
		static const char * const dOps[] = { "and", "or", "maybe", "andnot", "before", "near", "notnear", "sentence",
			"phrase", "proximity", "quorum", "and" };
		const int iOp = Below ( 12 );
		// Depth 0 ends the nesting; above it, one in five is a plain word.
		if ( !iDepth || !Below ( 5 ) )
			return Word ();
		const std::string sOp = dOps[iOp];
		const bool bWords = sOp == "phrase" || sOp == "proximity" || sOp == "quorum";
		int iOperands = 2 + Below ( 3 );
		// Three or four words for the fixed argument 2, so that a quorum never needs all of its
		// words.
		if ( sOp == "quorum" )
			iOperands = 3 + Below ( 2 );
		std::string sQuery = "(" + sOp + "/" + std::to_string ( sOp == "quorum" ? 2 : 1 + Below ( 4 ) );
		for ( int i = 0; i < iOperands; i++ )
			sQuery += " " + ( bWords ? Word () : Make ( iDepth - 1 ) );
		return sQuery + ")";
	}
	std::string Document ()
	{
		std::string sText;
		// Between 1 and 14 tokens, of which about one in eight is a sentence end or a field
		// border. The words are "a" to "d", whatever m_dWords holds.
		for ( int i = 1 + Below ( 14 ); i > 0; i-- )
			sText += !Below ( 8 ) ? ( Below ( 2 ) ? " . " : " | " ) : std::string ( " " ) + char ( 'a' + Below ( 4 ) );
		return sText;
	}
	int Below ( int iLimit ) { return int ( m_tRandom () % uint32_t ( iLimit ) ); }

private:
	std::mt19937 & m_tRandom;
	const std::vector<std::string> m_dWords;

	std::string Word () { return m_dWords[size_t ( Below ( int ( m_dWords.size () ) ) )]; }
};
