// For tests: reads a whole source and prints what an index build would get.

#pragma once

#include "base/config_parser.h"
#include "source/source.h"
#include "text/text_chain.h"

#include <map>
#include <memory>
#include <string>

/// The section of that type in a configuration text; the parser owns it.
inline const CVexConfigSection * ParseSection ( CVexConfigParser & tParser, const std::string & sKeys )
{
	// Newlines surround the keys, so sKeys needs none of its own at either end.
	const std::string sText = "source s\n{\n" + sKeys + "\n}\nindex i\n{\nsource = s\npath = i\n}\n";
	if ( !tParser.Parse ( "test.conf", sText.c_str () ) )
		abort ();
	return ( *tParser.m_tConfig ( "source" ) ) ( "s" );
}

// Set the public fields, then call Read(): it builds tokenizer and dictionary, and goes through
// documents, kill list, joined fields and the values that have queries of their own, in this
// order. The output is plain text that a test can compare with one string.
class SourceReader_c
{
public:
	CVexTokenizerSettings m_tTokenizer;
	CVexDictSettings m_tDict;
	CVexSourceSettings m_tSettings;
	std::string m_sIndexKeys;	 ///< of an index section; in place of the settings above when there are any
	bool m_bMarks = false;		 ///< of sentences, paragraphs and zones
	bool m_bPairs = false;		 ///< of neighbouring words
	bool m_bMemoryFills = false; ///< with each batch, so that a build writes it out
	// The three counts go on from one Read() to the next, as nothing resets them. They cover the
	// hits of documents, not those of joined fields.
	int64_t m_iMaxBatch = 0;
	int64_t m_iHits = 0;
	int m_iBatches = 0;
	// Without it the hits of documents are still read and counted. Joined hits are printed in
	// either case.
	bool m_bPrintHits = true;

	/// A document a line: the id, its words with their positions, a '$' where a field ends, and its attributes. The
	/// last line is the error, if any.
	std::string Read ( CVexSource & tSource )
	{
		CVexString sError;
		std::string sOut;
		// What was read before a failure stays in front of the error line, so a test sees how far
		// the source came.
		if ( !Start ( tSource, sError ) || !ReadDocuments ( tSource, sOut, sError ) )
			return sOut + "error: " + sError.scstr () + "\n";
		uint64_t uKilled;
		// A start that fails without a message means that there is no kill list; with a message it
		// is an error and ends the reading.
		if ( tSource.IterateKillListStart ( sError ) )
			while ( tSource.IterateKillListNext ( uKilled ) )
				sOut += "killed " + std::to_string ( uKilled ) + "\n";
		else if ( !sError.IsEmpty () )
			return sOut + "error: " + sError.scstr () + "\n";
		// Two things end this loop early: a null is an error, while a document ID of zero is the
		// regular end of the joined hits.
		while ( tSource.HasJoinedFields () )
		{
			const IVexHits * pHits = tSource.IterateJoinedHits ( sError );
			if ( !pHits )
				return sOut + "error: " + sError.scstr () + "\n";
			if ( !tSource.m_tCurrentDoc.m_uDocID )
				break;
			// The hits are printed with their document IDs here, because no line of a document
			// stands around them.
			sOut += "joined" + PrintHits ( *pHits, true ) + "\n";
		}
		// The main pass is closed first, since ReadQueryValues() connects again for its queries.
		// PostIndex() comes after all reading.
		tSource.Disconnect ();
		ReadQueryValues ( tSource, sOut );
		tSource.PostIndex ();
		return sOut;
	}

private:
	CVexRefcountedPtr<IVexTokenizer> m_pTokenizer;
	CVexRefcountedPtr<CVexDict> m_pDict;

	bool Start ( CVexSource & tSource, CVexString & sError )
	{
		// Index keys win: CreateChain() replaces m_tSettings, and m_tTokenizer, m_tDict, m_bMarks
		// and m_bPairs then have no effect.
		if ( !m_sIndexKeys.empty () )
			CreateChain ( tSource );
		else if ( !CreatePlain ( sError ) )
			return false;
		m_pDict->HitblockBegin ();
		tSource.SetTokenizer ( m_pTokenizer.Ptr () );
		tSource.SetDict ( m_pDict.Ptr () );
		tSource.Setup ( m_tSettings );
		// The first failure stops the chain of calls and leaves its message in sError. The steps
		// build on each other: connection, then start, then the fields with morphology.
		return tSource.Connect ( sError ) && tSource.IterateStart ( sError ) && tSource.SetupMorphFields ( sError );
	}

	void CreateChain ( CVexSource & tSource )
	{
		CVexConfigParser tParser;
		if ( !tParser.Parse ( "test.conf", ( "index i\n{\npath = i\n" + m_sIndexKeys + "\n}\n" ).c_str () ) )
			abort ();
		const TextChain_t tChain ( *( *tParser.m_tConfig ( "index" ) ) ( "i" ), "i", true );
		// The parser and the chain end with this method. Copies of the counted pointers keep
		// tokenizer and dictionary alive for the rest of the reading.
		m_pTokenizer = tChain.m_pTokenizer;
		m_pDict = tChain.m_pDict;
		m_tSettings = tChain.m_tSettings;
		tSource.SetFieldFilter ( tChain.m_pFieldFilter.Ptr () );
	}

	bool CreatePlain ( CVexString & sError )
	{
		m_pTokenizer = CVexRefcountedPtr<IVexTokenizer> ( IVexTokenizer::Create ( m_tTokenizer, nullptr, sError ) );
		if ( m_bMarks &&
			 ( !m_pTokenizer->EnableSentenceIndexing ( sError ) || !m_pTokenizer->EnableZoneIndexing ( sError ) ) )
			return false;
		CVexIndexSettings tPairs;
		// The bigram filter wants index settings, but the reader has those of a source. Assigning
		// through the base class fills the shared part and leaves the other members at their
		// defaults.
		static_cast<CVexSourceSettings &> ( tPairs ) = m_tSettings;
		tPairs.m_eBigramIndex = m_bPairs ? VEX_BIGRAM_ALL : VEX_BIGRAM_NONE;
		m_pTokenizer = CVexRefcountedPtr<IVexTokenizer> (
			IVexTokenizer::CreateBigramFilter ( m_pTokenizer.Ptr (), tPairs, sError ) );
		// With a dictionary of keywords PrintHits() can show the words; with the other kind it
		// falls back to numbers.
		auto fnCreate = m_tDict.m_bKeywordsDict ? vexCreateDictionaryKeywords : vexCreateDictionaryCRC;
		m_pDict =
			CVexRefcountedPtr<CVexDict> ( fnCreate ( m_tDict, nullptr, m_pTokenizer.Ptr (), "i", false, sError ) );
		return true;
	}

	bool ReadDocuments ( CVexSource & tSource, std::string & sOut, CVexString & sError )
	{
		while ( tSource.IterateDocument ( sError ) )
		{
			// A document ID of zero marks the end of the data and is the one way to succeed;
			// leaving the loop means that IterateDocument() failed.
			if ( !tSource.m_tCurrentDoc.m_uDocID )
				return true;
			sOut += std::to_string ( tSource.m_tCurrentDoc.m_uDocID );
			while ( const IVexHits * pHits = tSource.IterateHits ( sError ) )
			{
				m_iBatches++;
				m_iMaxBatch = std::max ( m_iMaxBatch, pHits->GetLength () );
				m_iHits += pHits->GetLength ();
				if ( m_bPrintHits )
					sOut += PrintHits ( *pHits, false );
				// Has to follow the printing, which still asks the block for the keywords of this
				// batch.
				if ( m_bMemoryFills )
					m_pDict->HitblockReset ();
			}
			for ( int i = 0; i < tSource.GetSchema ().GetAttrsCount (); i++ )
				sOut += PrintAttr ( tSource, i );
			sOut += "\n";
		}
		return false;
	}

	/// The second pass, for the values that come from queries of their own.
	static void ReadQueryValues ( CVexSource & tSource, std::string & sOut )
	{
		CVexString sError;
		for ( int i = 0; i < tSource.GetSchema ().GetAttrsCount (); i++ )
		{
			const CVexColumnInfo & tAttr = tSource.GetSchema ().GetAttr ( i );
			// Sets that come from a field are skipped, as PrintAttr() has already printed them
			// with their documents.
			if ( !vexIsMvaAttr ( tAttr.m_eAttrType ) || tAttr.m_eSrc == VEX_ATTRSRC_FIELD )
				continue;
			if ( !tSource.Connect ( sError ) || !tSource.IterateMultivaluedStart ( i, sError ) )
			{
				sOut += std::string ( "error: " ) + sError.scstr () + "\n";
				return;
			}
			sOut += tAttr.m_sName.cstr ();
			while ( tSource.IterateMultivaluedNext () )
			{
				// Wide values come as two 32-bit halves, the low one first: 5 and 1 make
				// 4294967301. A narrow value gets zeros above it and is thus printed as unsigned.
				const bool bWide = tAttr.m_eAttrType == VEX_ATTR_INT64SET;
				const uint64_t uHigh = bWide ? uint64_t ( tSource.m_dDocMva[1] ) << 32 : 0;
				sOut += " " + std::to_string ( tSource.m_tCurrentDoc.m_uDocID ) + ":" +
						std::to_string ( int64_t ( uHigh | tSource.m_dDocMva[0] ) );
			}
			sOut += "\n";
		}
		tSource.Disconnect ();
	}

	std::string PrintHits ( const IVexHits & dHits, bool bDocID )
	{
		std::string sOut;
		for ( const CVexWordHit & tHit : dHits )
		{
			sOut += " ";
			if ( bDocID )
				sOut += std::to_string ( tHit.m_uDocID ) + ":";
			// Control characters are printed as a backslash and their number, which makes markers
			// visible: a pair reads "one\3two". The test for >= 0 lets the bytes of UTF-8 letters
			// through unchanged where char is signed.
			if ( const char * sWord = m_pDict->HitblockGetKeyword ( tHit.m_uWordID ) )
				for ( const char * s = sWord; *s; s++ )
					sOut += *s >= 0 && *s < 0x20 ? "\\" + std::to_string ( *s ) : std::string ( 1, *s );
			else // a dictionary that keeps no words
				sOut += std::to_string ( tHit.m_uWordID );
			sOut += "@" + std::to_string ( HitPos::GetField ( tHit.m_uWordPos ) ) + "." +
					std::to_string ( HitPos::GetPos ( tHit.m_uWordPos ) ) +
					( HitPos::IsEnd ( tHit.m_uWordPos ) ? "$" : "" );
		}
		return sOut;
	}

	static std::string PrintAttr ( CVexSource & tSource, int iAttr )
	{
		const CVexColumnInfo & tAttr = tSource.GetSchema ().GetAttr ( iAttr );
		std::string sOut = std::string ( " " ) + tAttr.m_sName.cstr () + "=";
		if ( tAttr.m_eAttrType == VEX_ATTR_STRING || tAttr.m_eAttrType == VEX_ATTR_JSON )
			return sOut + "'" + tSource.m_dDocStrings[iAttr].scstr () + "'";
		if ( tAttr.m_eAttrType == VEX_ATTR_FLOAT )
			return sOut + std::to_string ( tSource.m_tCurrentDoc.GetAttrFloat ( tAttr.m_tLocator ) );
		// Whole numbers are printed as signed, so one with all 64 bits set reads -1.
		if ( !vexIsMvaAttr ( tAttr.m_eAttrType ) )
			return sOut + std::to_string ( int64_t ( tSource.m_tCurrentDoc.GetAttr ( tAttr.m_tLocator ) ) );
		// The range counts 32-bit words of the shared array m_dDocMva, not values. A set of three
		// wide values has a length of 6 and is walked in steps of two.
		const VexRange_t tRange = tSource.IterateFieldMVAStart ( iAttr );
		const int iWords = tAttr.m_eAttrType == VEX_ATTR_INT64SET ? 2 : 1;
		for ( int i = 0; i < tRange.m_iLength; i += iWords )
		{
			const uint32_t * pValue = &tSource.m_dDocMva[tRange.m_iStart + i];
			const int64_t iValue = iWords == 2 ? int64_t ( uint64_t ( pValue[1] ) << 32 | pValue[0] ) : *pValue;
			sOut += ( i ? "," : "" ) + std::to_string ( iValue );
		}
		return sOut;
	}
};
