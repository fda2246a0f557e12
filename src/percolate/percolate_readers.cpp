/*
 * Turns one keyword of a stored query into a stream of documents and hits from a segment. Setup
 * must come first: it collects the entries of the word, or of all words that fit its wildcards,
 * and puts them in order of document ids. GetNextDoc then folds neighbouring entries with one id
 * into one match and leaves their position in m_iHitlistPos. SeekHitlist takes such a position and
 * merges the hits of the same entries.
 */
#include "percolate/percolate_readers.h"

#include "base/wildcard.h"
#include "query/fulltext/keyword_expansion.h"

#include <algorithm>

void vexFindWildcardWords ( const RtStreams_t & tStreams, const SegmentFormat_t & tFormat, const char * sWildcard,
	const WordFound_fn & fnFound )
{
	if ( vexIsWild ( *sWildcard ) && tFormat.m_iMinInfixLen > 0 )
	{
		vexFindInfixedWords ( tStreams, tFormat.m_iCheckpointStep, vexLongestPlainPart ( sWildcard ), sWildcard,
			tFormat.m_bExactForms, tFormat.m_bUtf8, fnFound );
		return;
	}
	// Without infixes a leading wildcard is dropped, so *cat* is looked up as cat*.
	while ( vexIsWild ( *sWildcard ) )
		sWildcard++;
	// The flag serves as a count: one mark goes before the prefix with exact forms, none without.
	std::string sPrefix ( tFormat.m_bExactForms, char ( MAGIC_WORD_HEAD_NONSTEMMED ) );
	sPrefix.append ( sWildcard, std::find_if ( sWildcard, sWildcard + strlen ( sWildcard ), vexIsWild ) );
	vexFindPrefixedWords ( tStreams, tFormat.m_iCheckpointStep, sPrefix, sWildcard, fnFound );
}

// Entries are appended word by word, so a document with two of the words is in m_dDocs twice until
// GetNextDoc joins them.
void PercolateQword_t::AddWord ( const RtWord_t & tWord )
{
	m_iHits += int ( tWord.m_uHitCount );
	RtDocReader_t tDocs ( *m_pStreams, tWord );
	while ( const RtDoc_t * pDoc = tDocs.UnzipDoc () )
		m_dDocs.Add ( *pDoc );
}

bool PercolateQword_t::Setup ( const RtStreams_t & tStreams, const SegmentFormat_t & tFormat, bool bWildcards )
{
	m_pStreams = &tStreams;
	m_dDocs.Resize ( 0 );
	m_iNextDoc = 0;
	m_iDocs = m_iHits = 0;

	// a wordform may give a word with such letters, which stands for itself
	if ( !bWildcards || !vexHasExpandableWildcards ( m_sWord.cstr () ) )
	{
		RtWordReader_t tWords ( tStreams, true, tFormat.m_iCheckpointStep );
		if ( const RtWord_t * pWord = tWords.FindWord ( m_sDictWord.View (), 0 ) )
			AddWord ( *pWord );
		m_iDocs = int ( m_dDocs.GetLength () );
		return m_iDocs > 0;
	}

	vexFindWildcardWords (
		tStreams, tFormat, m_sDictWord.cstr (), [this] ( const RtWord_t & tWord ) { AddWord ( tWord ); } );
	// GetNextDoc and SeekHitlist find the entries of a document only if they are neighbours.
	std::stable_sort ( m_dDocs.begin (), m_dDocs.end (),
		[] ( const RtDoc_t & a, const RtDoc_t & b ) { return a.m_uDocumentId < b.m_uDocumentId; } );
	// Counts ids, not entries: 3, 3, 7 gives 2 documents.
	for ( int64_t i = 0; i < m_dDocs.GetLength (); i++ )
		m_iDocs += !i || m_dDocs[i].m_uDocumentId != m_dDocs[i - 1].m_uDocumentId;
	return m_iDocs > 0;
}

const CVexMatch & PercolateQword_t::GetNextDoc ( uint32_t * )
{
	// An id of 0 tells the caller that there are no more documents.
	m_tMatch.m_uDocID = 0;
	if ( m_iNextDoc == m_dDocs.GetLength () )
		return m_tMatch;
	m_iHitlistPos = m_iNextDoc;
	m_tMatch.m_uDocID = m_dDocs[m_iNextDoc].m_uDocumentId;
	m_dQwordFields.UnsetAll ();
	m_uMatchHits = 0;
	for ( ; m_iNextDoc < m_dDocs.GetLength () && m_dDocs[m_iNextDoc].m_uDocumentId == m_tMatch.m_uDocID; m_iNextDoc++ )
	{
		m_dQwordFields.m_dMask[0] |= m_dDocs[m_iNextDoc].m_uFieldMask;
		m_uMatchHits += m_dDocs[m_iNextDoc].m_uHitCount;
	}
	m_bAllFieldsKnown = false;
	return m_tMatch;
}

void PercolateQword_t::SeekHitlist ( int64_t iPos )
{
	m_dHits.Resize ( 0 );
	m_iNextHit = 0;
	int64_t iEnd = iPos;
	for ( ; iEnd < m_dDocs.GetLength () && m_dDocs[iEnd].m_uDocumentId == m_dDocs[iPos].m_uDocumentId; iEnd++ )
	{
		RtHitReader_t tHits ( *m_pStreams, m_dDocs[iEnd] );
		while ( const uint32_t uHit = tHits.UnzipHit () )
			m_dHits.Add ( uHit );
	}
	if ( iEnd - iPos < 2 )
		return;

	// words at the same place are one hit, which ends the field if any of them does
	const auto fnPlace = [] ( uint32_t uHit ) { return uHit & ~HitPos::END_FLAG; };
	// Of two hits at one place the one with END_FLAG is the larger number and sorts first, and
	// std::unique keeps the first, so the flag survives.
	std::sort ( m_dHits.begin (), m_dHits.end (),
		[fnPlace] ( uint32_t a, uint32_t b )
		{ return fnPlace ( a ) != fnPlace ( b ) ? fnPlace ( a ) < fnPlace ( b ) : a > b; } );
	m_dHits.Resize ( std::unique ( m_dHits.begin (), m_dHits.end (),
						 [fnPlace] ( uint32_t a, uint32_t b ) { return fnPlace ( a ) == fnPlace ( b ); } ) -
					 m_dHits.begin () );
}
