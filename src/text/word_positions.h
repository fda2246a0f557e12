// Where the words of a text lie. Documents and queries count with this, so that a text finds itself:
//
//   while ( tTokenizer.GetToken () )
//   {
//       tPositions.Take ( tTokenizer );
//       ... tPositions.GetPos () is its place; SetStored () unless the word is left out of the index
//   }

#pragma once

#include "text/word_hit.h"

#include <algorithm>

/// All that is stored of a word has one place: its lemmas, the word as written, the variants of a blended word, pairs
/// that begin with it.
class WordPositions_c
{
public:
	WordPositions_c () = default;
	/// The first word lies one place behind iPos. Each of the steps is added for what lies between two words.
	WordPositions_c ( int64_t iPos, int iStopwordStep, int iOvershortStep, int iBoundaryStep )
		: m_iPos ( iPos ), m_iStopwordStep ( iStopwordStep ), m_iOvershortStep ( iOvershortStep ),
		  m_iBoundaryStep ( iBoundaryStep )
	{
	}

	/// Goes to the place of the token just read.
	template <typename TOKENIZER> void Take ( TOKENIZER & tTokenizer )
	{
		if ( tTokenizer.TokenSharesPlace () )
			return;
		GoOn ( int64_t ( tTokenizer.GetOvershortCount () ) * m_iOvershortStep +
			   ( tTokenizer.GetBoundary () ? m_iBoundaryStep : 0 ) + ( m_bStored ? 1 : m_iStopwordStep ) );
		m_bStored = false;
	}
	// The same in steps, for whoever counts more than the words of the tokenizer
	void TakeNext ()
	{
		GoOn ( m_bStored ? 1 : m_iStopwordStep );
		m_bStored = false;
	}
	void PassShortWords ( int iWords ) { GoOn ( int64_t ( iWords ) * m_iOvershortStep ); }
	/// Something is stored here, so its word is no stopword. Pairs don't count: they may begin with one.
	void SetStored () { m_bStored = true; }
	uint32_t GetPos () const { return uint32_t ( m_iPos ); }

private:
	int64_t m_iPos = 0;
	int m_iStopwordStep = 1;
	int m_iOvershortStep = 1;
	int m_iBoundaryStep = 0;
	bool m_bStored = true;

	void GoOn ( int64_t iSteps )
	{
		m_iPos = std::clamp ( m_iPos + iSteps, int64_t ( 0 ), int64_t ( HitPos::MAX_POS ) );
	}
};
