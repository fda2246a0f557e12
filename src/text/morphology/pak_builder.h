// Makes lemmatizer dictionaries from lists of words with their forms.

#pragma once

#include "base/log.h"
#include "base/utf8_text.h"
#include "base/writer.h"
#include "text/morphology/lemmatize_word.h"

#include <algorithm>
#include <map>
#include <set>
#include <span>
#include <sstream>
#include <string>
#include <string_view>
#include <vector>

/// The letters of a language in the one byte that the automata use for each.
class PakLetters_c
{
public:
	explicit PakLetters_c ( int iLang )
	{
		for ( int i = 0; i < 256; i++ )
			m_sUpper += char ( i );
		if ( iLang == AOT_RU )
		{
			AddRange ( 0xC0, 0xDF, 0x20 );
			m_sUpper[0xA8] = m_sUpper[0xB8] = char ( 0xC5 );
			return;
		}
		AddRange ( 'A', 'Z', 0x20 );
		if ( iLang == AOT_DE )
			for ( int iLetter : { 0xC4, 0xD6, 0xDC } )
				AddRange ( iLetter, iLetter, 0x20 );
		if ( iLang == AOT_DE )
			AddRange ( 0xDF, 0xDF, 0 );
	}

	const std::string & GetLetters () const { return m_sLetters; }
	/// From each byte of a word.
	const std::string & GetUpper () const { return m_sUpper; }

	std::string Convert ( const std::string & sWord ) const
	{
		std::string sLetters;
		const uint8_t * p = reinterpret_cast<const uint8_t *> ( sWord.c_str () );
		while ( int iCode = vexUTF8Decode ( p ) )
		{
			// Cyrillic as in Windows-1251, all else as in Latin-1
			const int iByte = iCode == 0x451 ? 0xB8 : iCode >= 0x410 ? iCode - 0x410 + 0xC0 : iCode;
			sLetters += m_sUpper[uint8_t ( iByte )];
			if ( m_sLetters.find ( sLetters.back () ) == std::string::npos )
				vexDie ( "'%s' has a letter that its language lacks", sWord.c_str () );
		}
		return sLetters;
	}

private:
	std::string m_sLetters;
	std::string m_sUpper;

	void AddRange ( int iFirst, int iLast, int iToLower )
	{
		for ( int i = iFirst; i <= iLast; i++ )
		{
			m_sLetters += char ( i );
			m_sUpper[size_t ( i + iToLower )] = char ( i );
		}
	}
};

/// The smallest automaton of a set of texts.
class PakAutomaton_c
{
public:
	void Add ( const std::string & sText )
	{
		m_dEnds.push_back ( m_sTexts.size () + sText.size () );
		m_sTexts += sText;
	}

	void Write ( CVexWriter & tWriter )
	{
		std::vector<std::string_view> dTexts;
		size_t uStart = 0;
		for ( size_t uEnd : m_dEnds )
		{
			dTexts.push_back ( std::string_view ( m_sTexts ).substr ( uStart, uEnd - uStart ) );
			uStart = uEnd;
		}
		std::sort ( dTexts.begin (), dTexts.end () );
		dTexts.erase ( std::unique ( dTexts.begin (), dTexts.end () ), dTexts.end () );

		// the nodes near the root first: the cache holds the first ones
		std::vector<int> dOrder{ Merge ( dTexts, 0 ) };
		std::vector<int> dNumbers ( m_dNodes.size (), -1 );
		dNumbers[size_t ( dOrder[0] )] = 0;
		std::vector<uint32_t> dNodes, dRelations;
		for ( size_t i = 0; i < dOrder.size (); i++ )
		{
			const Node_t & tNode = *m_dNodes[size_t ( dOrder[i] )];
			dNodes.push_back ( uint32_t ( dRelations.size () ) | ( tNode.m_bFinal ? 0x80000000u : 0 ) );
			for ( auto [uLetter, iNext] : tNode.m_dNext )
			{
				int & iNumber = dNumbers[size_t ( iNext )];
				if ( iNumber < 0 )
				{
					iNumber = int ( dOrder.size () );
					dOrder.push_back ( iNext );
				}
				dRelations.push_back ( uint32_t ( uLetter ) << 24 | uint32_t ( iNumber ) );
			}
		}
		WriteArray ( tWriter, "automaton-nodes", dNodes );
		WriteArray ( tWriter, "automaton-relations", dRelations );
	}

private:
	struct Node_t
	{
		bool m_bFinal = false;
		std::vector<std::pair<uint8_t, int>> m_dNext;
		auto operator<=> ( const Node_t & ) const = default;
	};
	std::string m_sTexts;
	std::vector<size_t> m_dEnds;
	std::map<Node_t, int> m_hMerged;
	std::vector<const Node_t *> m_dNodes; ///< by number

	/// The node of sorted texts that have the first uDepth letters in common. One with the same texts below serves for
	/// all of them, so the tree never exists as a whole.
	int Merge ( std::span<const std::string_view> dTexts, size_t uDepth )
	{
		Node_t tNode;
		if ( !dTexts.empty () && dTexts[0].size () == uDepth )
		{
			tNode.m_bFinal = true;
			dTexts = dTexts.subspan ( 1 );
		}
		while ( !dTexts.empty () )
		{
			const char cLetter = dTexts[0][uDepth];
			size_t uEnd = 1;
			while ( uEnd < dTexts.size () && dTexts[uEnd][uDepth] == cLetter )
				uEnd++;
			tNode.m_dNext.emplace_back ( uint8_t ( cLetter ), Merge ( dTexts.first ( uEnd ), uDepth + 1 ) );
			dTexts = dTexts.subspan ( uEnd );
		}
		const auto [tMerged, bNew] = m_hMerged.emplace ( std::move ( tNode ), int ( m_dNodes.size () ) );
		if ( bNew )
			m_dNodes.push_back ( &tMerged->first );
		return tMerged->second;
	}
	static void WriteArray ( CVexWriter & tWriter, const char * sTag, const std::vector<uint32_t> & dValues )
	{
		tWriter.Tag ( sTag );
		tWriter.ZipInt ( uint32_t ( dValues.size () ) );
		tWriter.PutBytes ( dValues.data (), int64_t ( dValues.size () * sizeof ( uint32_t ) ) );
	}
};

/// Each line of the lexicon is a part of speech, a lemma and its other forms; or "prefix" and texts that may stand
/// before any word. A "?" before a form, or for all of them before the part of speech, makes it yield to other words'
/// forms where one lemma must do. A "!" keeps a word from being found behind a prefix.
class PakBuilder_c
{
public:
	PakBuilder_c ( int iLang, const std::string & sLexicon ) : m_iLang ( iLang ), m_tLetters ( iLang )
	{
		std::istringstream tLexicon ( sLexicon );
		for ( std::string sLine; std::getline ( tLexicon, sLine ); )
			if ( !sLine.empty () && sLine[0] != '#' )
				AddLine ( sLine );
		AddPredictions ();
	}

	void Write ( const CVexString & sFile )
	{
		if ( m_dModels.size () > 16384 )
			vexDie ( "%d kinds of endings, at most 16384 have room", int ( m_dModels.size () ) );
		CVexString sError;
		CVexWriter tWriter;
		if ( !tWriter.OpenFile ( sFile, sError ) )
			vexDie ( "%s", sError.scstr () );
		const std::string & sLetters = m_tLetters.GetLetters ();
		tWriter.Tag ( "vexlor-aot" );
		tWriter.ZipInt ( 1 );
		tWriter.Tag ( "alphabet-desc" );
		tWriter.ZipInt ( uint32_t ( sLetters.size () + 1 ) );
		PutText ( tWriter, sLetters + "+" );
		PutText ( tWriter, sLetters + "+" );
		tWriter.Tag ( "uc-table" );
		PutText ( tWriter, m_tLetters.GetUpper () );
		tWriter.Tag ( "forms-automaton" );
		m_tForms.Write ( tWriter );

		tWriter.Tag ( "flexia-models" );
		tWriter.ZipInt ( uint32_t ( m_dModels.size () ) );
		for ( const Model_t & tModel : m_dModels )
		{
			tWriter.ZipInt ( uint32_t ( tModel.m_dForms.size () ) );
			for ( const Form_t & tForm : tModel.m_dForms )
			{
				PutCounted ( tWriter, tForm.m_sFlexia );
				PutCounted ( tWriter, tForm.m_sPrefix );
				tWriter.PutByte ( tForm.m_bYields );
			}
		}

		tWriter.Tag ( "prefixes" );
		std::string sBlob;
		for ( size_t iLength = 0; iLength < 12; iLength++ )
		{
			int iStart = -1;
			for ( const std::string & sPrefix : m_dPrefixes )
				if ( sPrefix.size () == iLength )
				{
					iStart = iStart < 0 ? int ( sBlob.size () ) : iStart;
					sBlob += char ( iLength ) + sPrefix;
				}
			tWriter.ZipInt ( uint32_t ( iStart ) );
		}
		tWriter.ZipInt ( uint32_t ( sBlob.size () ) );
		PutText ( tWriter, sBlob );

		tWriter.Tag ( "lemma-flexia-models" );
		tWriter.ZipInt ( uint32_t ( m_dLemmas.size () ) );
		for ( const Lemma_t & tLemma : m_dLemmas )
			tWriter.ZipInt ( tLemma.m_uModel );
		tWriter.Tag ( "nps-vector" );
		tWriter.ZipInt ( uint32_t ( m_dModels.size () ) );
		for ( const Model_t & tModel : m_dModels )
			tWriter.PutByte ( tModel.m_bNoPrefix ? 255 : 0 );
		tWriter.Tag ( "prediction-automaton" );
		m_tPrediction.Write ( tWriter );
		tWriter.Tag ( "eof" );
		if ( !tWriter.CloseFile () )
			vexDie ( "%s", sError.scstr () );
	}

private:
	struct Form_t
	{
		std::string m_sPrefix;
		std::string m_sFlexia;
		bool m_bYields = false;
		auto operator<=> ( const Form_t & ) const = default;
	};
	struct Model_t
	{
		std::vector<Form_t> m_dForms;
		bool m_bNoPrefix = false;
		auto operator<=> ( const Model_t & ) const = default;
	};
	struct Lemma_t
	{
		uint32_t m_uPartOfSpeech;
		uint32_t m_uModel;
		std::vector<std::string> m_dForms;
	};

	int m_iLang;
	PakLetters_c m_tLetters;
	std::vector<Model_t> m_dModels;
	std::map<Model_t, uint32_t> m_hModels;
	std::vector<Lemma_t> m_dLemmas;
	std::set<std::string> m_dPrefixes;
	PakAutomaton_c m_tForms;
	PakAutomaton_c m_tPrediction;

	static void PutText ( CVexWriter & tWriter, const std::string & sText )
	{
		tWriter.PutBytes ( sText.data (), int64_t ( sText.size () ) );
	}
	static void PutCounted ( CVexWriter & tWriter, const std::string & sText )
	{
		tWriter.PutByte ( uint8_t ( sText.size () ) );
		PutText ( tWriter, sText );
	}
	static size_t CommonStart ( const std::string & a, const std::string & b )
	{
		size_t i = 0;
		while ( i < a.size () && i < b.size () && a[i] == b[i] )
			i++;
		return i;
	}

	/// In digits of letters, the lowest first.
	std::string Number ( uint32_t uValue, size_t uMinDigits = 1 ) const
	{
		const std::string & sDigits = m_tLetters.GetLetters ();
		std::string sNumber;
		for ( ; uValue || sNumber.size () < uMinDigits; uValue /= uint32_t ( sDigits.size () ) )
			sNumber += sDigits[uValue % sDigits.size ()];
		return sNumber;
	}

	uint32_t AddModel ( const Model_t & tModel )
	{
		auto tAdded = m_hModels.emplace ( tModel, uint32_t ( m_dModels.size () ) );
		if ( tAdded.second )
			m_dModels.push_back ( tModel );
		return tAdded.first->second;
	}

	void AddLine ( const std::string & sLine )
	{
		std::istringstream tLine ( sLine );
		std::string sKind;
		tLine >> sKind;
		std::vector<std::string> dForms;
		std::vector<bool> dYields;
		for ( std::string sForm; tLine >> sForm; )
		{
			const bool bYields = sForm[0] == '?';
			sForm = m_tLetters.Convert ( sForm.substr ( bYields ) );
			if ( std::find ( dForms.begin (), dForms.end (), sForm ) != dForms.end () )
				continue;
			dForms.push_back ( sForm );
			dYields.push_back ( bYields || sKind[0] == '?' );
		}
		if ( sKind == "prefix" )
		{
			m_dPrefixes.insert ( dForms.begin (), dForms.end () );
			return;
		}
		if ( dForms.empty () )
			vexDie ( "no word in '%s'", sLine.c_str () );

		Model_t tModel;
		tModel.m_bNoPrefix = sKind[0] == '!';
		size_t uStem = dForms[0].size ();
		for ( const std::string & sForm : dForms )
		{
			// the "ge" of German participles stands before the stem
			const bool bPrefix = m_iLang == AOT_DE && sForm.starts_with ( "GE" ) &&
								 CommonStart ( sForm.substr ( 2 ), dForms[0] ) > CommonStart ( sForm, dForms[0] );
			tModel.m_dForms.push_back (
				{ bPrefix ? "GE" : "", sForm.substr ( bPrefix ? 2 : 0 ), dYields[tModel.m_dForms.size ()] } );
			uStem = std::min ( uStem, CommonStart ( tModel.m_dForms.back ().m_sFlexia, dForms[0] ) );
		}
		// what is longer has no room in a dictionary
		bool bTooLong = dForms.size () > 512;
		for ( Form_t & tForm : tModel.m_dForms )
		{
			tForm.m_sFlexia.erase ( 0, uStem );
			bTooLong |= tForm.m_sFlexia.size () > 23;
		}
		if ( bTooLong )
			vexDie ( "more than 512 forms, or endings of more than 23 letters: '%.99s'", sLine.c_str () );

		const uint32_t uModel = AddModel ( tModel );
		for ( uint32_t i = 0; i < dForms.size (); i++ )
			// All numbers have the same length: a lookup ends at the first final node, so a number that begins another
			// would hide it.
			m_tForms.Add ( dForms[i] + "+" + Number ( uModel << 18 | i << 9, 7 ) );
		const uint32_t uPartOfSpeech = sKind.ends_with ( "noun" ) ? 0 : sKind.ends_with ( "verb" ) ? 1 : 2;
		m_dLemmas.push_back ( { uPartOfSpeech, uModel, dForms } );
	}

	/// Unknown words are inflected like the most frequent model with their ending.
	void AddPredictions ()
	{
		std::map<uint32_t, int> hFrequency;
		for ( const Lemma_t & tLemma : m_dLemmas )
			hFrequency[tLemma.m_uModel]++;
		struct Best_t
		{
			int m_iFrequency = 0;
			uint32_t m_uLemma = 0;
			uint32_t m_uForm = 0;
		};
		std::map<std::pair<std::string, uint32_t>, Best_t> hBest;
		for ( uint32_t uLemma = 0; uLemma < m_dLemmas.size (); uLemma++ )
			for ( uint32_t uForm = 0; uForm < m_dLemmas[uLemma].m_dForms.size (); uForm++ )
			{
				const std::string & sForm = m_dLemmas[uLemma].m_dForms[uForm];
				if ( sForm.size () < 3 )
					continue;
				const std::string sEnding (
					sForm.rbegin (), sForm.rbegin () + std::min<long> ( 5, long ( sForm.size () ) ) );
				Best_t & tBest = hBest[{ sEnding, m_dLemmas[uLemma].m_uPartOfSpeech }];
				if ( const int iFrequency = hFrequency[m_dLemmas[uLemma].m_uModel]; iFrequency > tBest.m_iFrequency )
					tBest = { iFrequency, uLemma, uForm };
			}
		const auto fnAdd = [&] ( const std::string & sEnding, uint32_t uPartOfSpeech, uint32_t uLemma, uint32_t uForm )
		{
			m_tPrediction.Add (
				sEnding + "+" + Number ( uPartOfSpeech ) + "+" + Number ( uLemma ) + "+" + Number ( uForm ) );
		};
		for ( const auto & [tKey, tBest] : hBest )
			fnAdd ( tKey.first, tKey.second, tBest.m_uLemma, tBest.m_uForm );

		// a word with an ending that no noun has may be a noun that does not inflect
		fnAdd ( "+++", 0, uint32_t ( m_dLemmas.size () ), 0 );
		m_dLemmas.push_back ( { 0, AddModel ( { { Form_t () } } ), {} } );
	}
};

inline void BuildPak ( int iLang, const std::string & sLexicon, const CVexString & sFile )
{
	PakBuilder_c ( iLang, sLexicon ).Write ( sFile );
}
