// For tests: documents in memory, found by the same tree as those of an index, and queries without a parser.

#pragma once

#include "index/index.h"
#include "index/search_limits.h"
#include "match/eval_node.h"
#include "match/posting_reader.h"
#include "query/fulltext/query_tree.h"
#include "text/word_hit.h"

#include <cctype>
#include <gtest/gtest.h>
#include <map>
#include <sstream>
#include <string>
#include <vector>

// Keeps an inverted index in maps and hands out readers over it. QwordSpawn makes a reader, its
// m_sDictWord is then filled in, and QwordSetup attaches it to the word's documents. Readers point
// into m_hWords, so this object must outlive them.
class MemoryPostings_c : public IVexQwordSetup
{
public:
	using Hits_t = std::vector<uint32_t>;
	// Word, then document, then hits. The map keeps document ids ascending, which HintDocid relies
	// on when it skips ahead. Hits are ascending too as long as a document is added once, since
	// AddDoc appends them in text order.
	std::map<std::string, std::map<uint64_t, Hits_t>> m_hWords;
	SearchLimits_c m_tNoLimits;

	MemoryPostings_c ()
	{
		// EXPECT_TRUE reports a missing dictionary but lets the constructor go on.
		CVexString sError;
		m_pDict = vexCreateDictionaryKeywords ( CVexDictSettings (), nullptr, nullptr, "test", false, sError );
		EXPECT_TRUE ( m_pDict ) << sError.scstr ();
		m_pLimits = &m_tNoLimits;
	}

	/// Fields are separated by '|'. A '.' ends a sentence, and takes a place like a word.
	void AddDoc ( uint64_t uDocid, const std::string & sText )
	{
		// "a b . c|a" puts a, b, the sentence mark and c at places 1 to 4 of field 0, and the
		// second a at place 1 of field 1. An empty field between two bars still takes a number.
		std::istringstream tFields ( sText );
		int iField = 0;
		for ( std::string sField; std::getline ( tFields, sField, '|' ); iField++ )
		{
			std::istringstream tWords ( sField );
			// Collected first, because the last word of a field has to be known for its END_FLAG.
			std::vector<std::string> dWords;
			for ( std::string sWord; tWords >> sWord; )
				dWords.push_back ( sWord );
			uint32_t uPos = 0;
			for ( size_t i = 0; i < dWords.size (); i++ )
			{
				if ( dWords[i] == "." )
				{
					m_hWords["\3sentence"][uDocid].push_back ( HitPos::Create ( iField, ++uPos ) );
					continue;
				}
				uPos++;
				// A field whose last token is "." has no word with this flag.
				const uint32_t uEnd = i + 1 == dWords.size () ? HitPos::END_FLAG : 0;
				m_hWords[dWords[i]][uDocid].push_back ( HitPos::Create ( iField, uPos ) | uEnd );
			}
		}
	}

	// Takes over no more than the exclusion; the word itself has to be set before QwordSetup looks
	// it up.
	IVexQword * QwordSpawn ( const XQKeyword_t & tWord ) const override
	{
		auto * pReader = new Reader_c;
		pReader->m_bExcluded = tWord.m_bExcluded;
		return pReader;
	}
	// The cast requires a reader from QwordSpawn. For a word that is in no document the answer is
	// false, and m_pDocs stays null.
	bool QwordSetup ( IVexQword * pQword ) const override
	{
		auto & tReader = static_cast<Reader_c &> ( *pQword );
		const auto tWord = m_hWords.find ( tReader.m_sDictWord.scstr () );
		if ( tWord == m_hWords.end () )
			return false;
		tReader.m_pDocs = &tWord->second;
		tReader.m_tNext = tWord->second.begin ();
		tReader.m_iDocs = int ( tWord->second.size () );
		for ( const auto & [uDocid, dHits] : tWord->second )
			tReader.m_iHits += int ( dHits.size () );
		return true;
	}

private:
	struct Reader_c : IVexQword
	{
		const std::map<uint64_t, Hits_t> * m_pDocs = nullptr;
		std::map<uint64_t, Hits_t>::const_iterator m_tNext;
		const Hits_t * m_pHits = nullptr;
		size_t m_uNextHit = 0;
		CVexMatch m_tDoc;

		// Goes forward only, and stops at the first document that is not below uDocid without
		// consuming it, so GetNextDoc returns that one.
		void HintDocid ( uint64_t uDocid ) override
		{
			while ( m_pDocs && m_tNext != m_pDocs->end () && m_tNext->first < uDocid )
				++m_tNext;
		}
		const CVexMatch & GetNextDoc ( uint32_t * ) override
		{
			// Id 0 tells the caller that there are no more documents, so AddDoc must not be given
			// a document 0. The same m_tDoc is returned and overwritten by each call.
			m_tDoc.m_uDocID = 0;
			if ( m_tNext == m_pDocs->end () )
				return m_tDoc;
			m_tDoc.m_uDocID = m_tNext->first;
			// The document id doubles as the position of its hit list; SeekHitlist looks it up
			// again, even after m_tNext has moved on.
			m_iHitlistPos = int64_t ( m_tNext->first );
			m_uMatchHits = uint32_t ( m_tNext->second.size () );
			m_dQwordFields.UnsetAll ();
			for ( uint32_t uHit : m_tNext->second )
				m_dQwordFields.Set ( HitPos::GetField ( uHit ) );
			++m_tNext;
			return m_tDoc;
		}
		void SeekHitlist ( int64_t iPos ) override
		{
			m_pHits = &m_pDocs->at ( uint64_t ( iPos ) );
			m_uNextHit = 0;
		}
		// Places are counted from 1, which leaves 0 free to mark the end of the list.
		uint32_t GetNextHit () override { return m_uNextHit < m_pHits->size () ? ( *m_pHits )[m_uNextHit++] : 0; }
	};
};

/// Makes the tree of "(and a (near/2 b c))": the operator, its argument, then words or further operators. Words of a
/// phrase, proximity or quorum are its own, as the parser has them. "!a" is an excluded word, and "a*" a wildcard whose
/// words were merged into the list of "a".
class TreeBuilder_c
{
public:
	// Reads one tree and ignores what follows it. A new builder for each query makes m_iAtomPos
	// start again at 1.
	static std::unique_ptr<XQNode_t> Build ( const std::string & sQuery )
	{
		TreeBuilder_c tBuilder;
		tBuilder.m_tIn.str ( sQuery );
		return std::unique_ptr<XQNode_t> ( tBuilder.Parse () );
	}

private:
	std::istringstream m_tIn;
	int m_iAtomPos = 0;

	// The marks are taken off from the outside in: "!", then "*", "^" and "$". So "!^a$" is the
	// excluded word "a" at both the start and the end of a field. A letter must remain after the
	// marks.
	XQKeyword_t Word ()
	{
		std::string sWord;
		while ( m_tIn.peek () != ' ' && m_tIn.peek () != ')' && m_tIn.peek () != EOF )
			sWord += char ( m_tIn.get () );
		XQKeyword_t tWord;
		if ( sWord.front () == '!' )
		{
			tWord.m_bExcluded = true;
			sWord.erase ( 0, 1 );
		}
		if ( sWord.back () == '*' )
		{
			// Static, so that it outlives the trees whose words point to it.
			static IVexExpansionPayload tMerged;
			tWord.m_pPayload = &tMerged;
			tWord.m_bExpanded = true;
			sWord.pop_back ();
		}
		if ( sWord.front () == '^' )
		{
			tWord.m_bFieldStart = true;
			sWord.erase ( 0, 1 );
		}
		if ( sWord.back () == '$' )
		{
			tWord.m_bFieldEnd = true;
			sWord.pop_back ();
		}
		tWord.m_sWord = sWord.c_str ();
		// Numbered across the whole tree in reading order, excluded words included: "(and a
		// (near/2 b c))" gives a 1, b 2 and c 3.
		tWord.m_iAtomPos = ++m_iAtomPos;
		return tWord;
	}
	// Calls itself for nested operators. A bare word becomes a node of its own that holds this one
	// word.
	XQNode_t * Parse ()
	{
		auto * pNode = new XQNode_t ( XQLimitSpec_t () );
		m_tIn >> std::ws;
		if ( m_tIn.peek () != '(' )
		{
			pNode->m_dWords.Add ( Word () );
			return pNode;
		}
		m_tIn.get ();
		std::string sOp;
		m_tIn >> sOp;
		// "near/2" is split into the operator "near" and the argument 2. Without a slash m_iOpArg
		// keeps its default.
		const size_t uArg = sOp.find ( '/' );
		if ( uArg != std::string::npos )
		{
			pNode->m_iOpArg = atoi ( sOp.c_str () + uArg + 1 );
			sOp.resize ( uArg );
		}
		// The index of a name is cast to XQOperator_e, so the order here must be that of the enum:
		// "near" is at 9 and becomes operator 9. The name in a query must be one of these.
		static const char * const dOps[] = { "and", "or", "maybe", "not", "andnot", "before", "phrase", "proximity",
			"quorum", "near", "notnear", "sentence", "paragraph" };
		pNode->SetOp ( XQOperator_e ( std::find ( std::begin ( dOps ), std::end ( dOps ), sOp ) - dOps ) );
		while ( ( m_tIn >> std::ws ).peek () != ')' )
		{
			// Phrase-like operators take plain words, so a nested parenthesis has no place among
			// their operands.
			if ( vexIsPhraseLike ( pNode->GetOp () ) )
				pNode->m_dWords.Add ( Word () );
			else
				pNode->AddChild ( Parse () );
		}
		// Takes the closing parenthesis, so that the caller goes on with its next operand.
		m_tIn.get ();
		return pNode;
	}
};
