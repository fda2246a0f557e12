// What a stored query asks of the words of a document: words and wildcards, joined by AND, OR and AND NOT. It is a
// short list of steps in postfix notation, so a look at it costs little time and memory.

#pragma once

#include "base/checksum.h"
#include "base/vector.h"

#include <cstdint>
#include <string_view>
#include <utility>

class DictMap_t;
struct XQNode_t;

/// The number by which conditions, documents and lists of queries know a word in its form of the dictionary.
inline uint64_t vexHashTerm ( std::string_view sTerm )
{
	// the lowest bits are free for steps
	return vexFNV64 ( sTerm.data (), int64_t ( sTerm.size () ), VEX_FNV64_SEED ) & ~uint64_t ( 7 );
}

class WordCondition_c
{
public:
	/// No document is excluded.
	WordCondition_c () = default;
	/// All that the tree matches have what is asked for. True when no others have it, so that nobody needs the tree.
	[[nodiscard]] bool Set ( const XQNode_t & tRoot, const DictMap_t & tTerms, bool bWildcards );

	/// Calculates with sets of any kind: SETS has a Set_t and the calls below.
	template <typename SETS> typename SETS::Set_t Run ( SETS & tSets ) const
	{
		if ( m_dSteps.IsEmpty () )
			return tSets.All ();
		typename SETS::Set_t dStack[MAX_DEPTH + 1] = {}; // the first one stays empty
		typename SETS::Set_t * pTop = dStack;
		for ( const uint64_t * pStep = m_dSteps.begin (); pStep < m_dSteps.end (); pStep++ )
		{
			const uint64_t uTerm = *pStep & ~uint64_t ( 7 );
			switch ( Step_e ( *pStep & 7 ) )
			{
			case Step_e::WORD: *++pTop = tSets.Word ( uTerm ); break;
			case Step_e::AND_WORD: *pTop = tSets.And ( std::move ( *pTop ), tSets.Word ( uTerm ) ); break;
			case Step_e::OR_WORD: *pTop = tSets.Or ( std::move ( *pTop ), tSets.Word ( uTerm ) ); break;
			case Step_e::NOT_WORD: *pTop = tSets.AndNot ( std::move ( *pTop ), tSets.Word ( uTerm ) ); break;
			case Step_e::WILDCARD:
				*++pTop = tSets.Wildcard ( reinterpret_cast<const char *> ( pStep + 1 ) );
				pStep += uTerm / 8;
				break;
			case Step_e::AND:
				pTop--;
				*pTop = tSets.And ( std::move ( *pTop ), pTop[1] );
				break;
			case Step_e::OR:
				pTop--;
				*pTop = tSets.Or ( std::move ( *pTop ), pTop[1] );
				break;
			case Step_e::NOT:
				pTop--;
				*pTop = tSets.AndNot ( std::move ( *pTop ), pTop[1] );
				break;
			}
		}
		return dStack[1];
	}

	int64_t CountSteps () const { return m_dSteps.GetLength (); }
	/// The steps lie elsewhere.
	void Prefetch () const { __builtin_prefetch ( m_dSteps.Begin () ); }

private:
	/// In the lowest bits of a step. Those of words have the word above, a wildcard the number of steps behind it that
	/// hold its text. The others join the last two sets.
	enum class Step_e : uint64_t
	{
		WORD,
		AND_WORD,
		OR_WORD,
		NOT_WORD,
		WILDCARD,
		AND,
		OR,
		NOT
	};
	class Builder_c;

	static constexpr int MAX_DEPTH = 16;
	CVexFixedVector<uint64_t> m_dSteps;
};
