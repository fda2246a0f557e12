// The lines of wordforms files: "from > to", "from => to", "~stemmed from > to", with one or several words on each
// side.

#include "base/log.h"
#include "base/reader.h"
#include "base/utf8_text.h"
#include "base/utilities.h"
#include "text/charset_parser.h"
#include "text/dictionary/dictionary.h"
#include "text/dictionary/wordforms.h"
#include "text/tokenizer.h"

#include <algorithm>
#include <climits>
#include <string>
#include <unordered_map>

namespace
{
// Turns lines into the rules of one set. A line is read by ReadStoredRule() or ReadRule() and
// stored by AddForm() or AddMultiform(). One parser has to see all files of a set, because
// m_hMultiforms finds repeated rules across them.
class WordformsParser_c
{
public:
	WordformsParser_c (
		CVexWordforms & tWordforms, const IVexTokenizer * pTokenizer, CVexDict & tDict, const char * sIndex )
		: m_tWordforms ( tWordforms ), m_pTokenizer ( pTokenizer->Clone ( VEX_CLONE_INDEX ) ), m_tDict ( tDict ),
		  m_sIndex ( sIndex )
	{
		// Blend characters and specials are changed on the clone, so the caller's tokenizer stays
		// as it is. ParseRule() needs the four specials as tokens of their own.
		MakeBlendCharsPlain ( pTokenizer->GetSettings () );
		m_pTokenizer->AddSpecials ( "#=>~" );
	}

	/// A line that cannot be used warns and is left out.
	void AddLine ( const char * sLine, const char * sFile, int iFileId )
	{
		m_sLine = sLine;
		m_sFile = sFile;
		m_iFileId = iFileId;
		Rule_t tRule;
		// A failed ReadStoredRule() leaves tRule empty for ReadRule(). Success of either means at
		// least one word on each side, so AddForm() can take the first ones.
		if ( !ReadStoredRule ( tRule ) && !ReadRule ( tRule ) )
			return;
		// A rule like "a > b c" goes to the multiforms too, because Form_t has room for one
		// target.
		if ( tRule.m_dFrom.GetLength () > 1 || tRule.m_dTo.GetLength () > 1 )
			AddMultiform ( tRule );
		else
			AddForm ( tRule );
	}

private:
	struct Rule_t
	{
		bool m_bAfterMorphology = false;
		bool m_bStopwords = false;
		vex::Vector_T<CVexString> m_dFrom;
		vex::Vector_T<CVexNormalForm> m_dTo;
	};

	CVexWordforms & m_tWordforms;
	CVexRefcountedPtr<IVexTokenizer> m_pTokenizer;
	CVexDict & m_tDict;
	const char * m_sIndex;
	vex::Vector_T<int> m_dBlendCodes; ///< ascending
	/// The source words of each rule for several, and its place among those that begin with the same word.
	std::unordered_map<std::string, int64_t> m_hMultiforms;
	const char * m_sLine = nullptr;
	const char * m_sFile = nullptr;
	int m_iFileId = -1;

	bool Ignore ( const char * sReason ) const
	{
		vexWarning ( "index '%s': %s (wordform='%s', file='%s'). IGNORED.", m_sIndex, sReason, m_sLine, m_sFile );
		return false;
	}

	/// Inside rules, words with blend characters are whole words.
	void MakeBlendCharsPlain ( const CVexTokenizerSettings & tSettings )
	{
		vex::Vector_T<CVexRemapRange> dBlend;
		if ( tSettings.m_sBlendChars.IsEmpty () || !vexParseCharset ( tSettings.m_sBlendChars.cstr (), dBlend ) )
			return;
		// Ranges include their end: U+2D to U+2F adds three codes. The list has to be ascending
		// for the binary search in CheckBlended().
		for ( const CVexRemapRange & tRange : dBlend )
			for ( int iCode = tRange.m_iStart; iCode <= tRange.m_iEnd; iCode++ )
				m_dBlendCodes.Add ( iCode );
		m_dBlendCodes.Sort ();

		// without any, those in the character table are letters; a new table would lose all other kinds of characters
		CVexString sError;
		(void)m_pTokenizer->SetBlendChars ( nullptr, sError );
	}

	bool IsStopword ( const uint8_t * sToken ) const
	{
		// An id of 0 tells a stopword.
		return !m_tDict.GetWordID ( sToken, vexStrlen ( sToken ), true );
	}

	/// False when these are no words that a rule can hold.
	static bool SplitWords ( std::string_view sText, vex::Vector_T<CVexString> & dWords )
	{
		vexSplit ( dWords, CVexString ( sText ).cstr (), " " );
		bool bFit = !dWords.IsEmpty ();
		for ( CVexString & sWord : dWords )
		{
			bFit &=
				!sWord.IsEmpty () && *sWord.cstr () != MAGIC_CODE_SENTENCE && sWord.Length () <= VEX_MAX_TOKEN_BYTES;
			// Blanks come back only after the split: "new", byte 0x1F, "york city" becomes "new
			// york" and "city". Done earlier, the first word would fall apart.
			sWord = vexExchangeChar ( sWord, VEX_BLANK_OF_WORD, ' ' );
		}
		return bFit;
	}

	/// A line from an index header has its words as they are. The tokenizer would refuse or cut many of them: stems can
	/// be too short, and words that exceptions made can have any characters.
	bool ReadStoredRule ( Rule_t & tRule ) const
	{
		const std::string_view sLine ( m_sLine );
		const size_t uSeparator = sLine.find ( " > " );
		// Lines of files, whose id is 0 or more, go to the tokenizer, and so does an embedded line
		// without this separator.
		if ( m_iFileId >= 0 || uSeparator == sLine.npos )
			return false;
		Rule_t tStored;
		tStored.m_bAfterMorphology = sLine.starts_with ( '~' );
		// In "~run > walk fast" uFrom is 1 and the separator is at 4, so the source is "run" and
		// the targets start at 4 + 3 = 7. With '~' in front the separator is at 1 or later, so the
		// length cannot drop below 0.
		const size_t uFrom = tStored.m_bAfterMorphology;
		vex::Vector_T<CVexString> dTo;
		if ( !SplitWords ( sLine.substr ( uFrom, uSeparator - uFrom ), tStored.m_dFrom ) ||
			 !SplitWords ( sLine.substr ( uSeparator + 3 ), dTo ) )
			return false;
		// Counts the bytes that do not continue a UTF-8 sequence: "né" has three bytes and two
		// code points.
		for ( const CVexString & sWord : dTo )
			tStored.m_dTo.Add ( { sWord, int ( std::count_if ( sWord.cstr (), sWord.cstr () + sWord.Length (),
											 [] ( char c ) { return ( c & 0xC0 ) != 0x80; } ) ) } );
		tRule = std::move ( tStored );
		return true;
	}

	bool ReadRule ( Rule_t & tRule )
	{
		if ( !ParseRule ( tRule ) )
			return false;
		// Stopwords only cause a warning; the rule stays, with the words that are left.
		if ( tRule.m_bStopwords )
			vexWarning ( "index '%s': wordform contains stopwords (wordform='%s'). Fix your wordforms file '%s'.",
				m_sIndex, m_sLine, m_sFile );
		return CheckBlended ( tRule );
	}

	bool ParseRule ( Rule_t & tRule )
	{
		m_pTokenizer->SetBuffer ( (const uint8_t *)m_sLine, int ( strlen ( m_sLine ) ) );
		bool bComment = false;
		bool bSeparator = false;
		bool bFirst = true;
		while ( const uint8_t * sToken = m_pTokenizer->GetToken () )
		{
			// Only the first token can mark a stemmed source or a comment line. A '#' further on
			// ends the sources, and the line is then refused for want of a separator.
			if ( std::exchange ( bFirst, false ) )
			{
				bComment = *sToken == '#';
				if ( *sToken == '~' )
				{
					tRule.m_bAfterMorphology = true;
					continue;
				}
			}
			if ( *sToken == '#' )
				break;
			// Makes "=>" one separator: a '=' with '>' right behind it is skipped. Any other '='
			// is treated as a word.
			if ( *sToken == '=' && *m_pTokenizer->GetBufferPtr () == '>' )
				sToken = m_pTokenizer->GetToken ();
			if ( *sToken == '>' )
			{
				bSeparator = true;
				break;
			}
			// With "the" as a stopword, "the cat > dog" becomes the one-word rule "cat > dog".
			if ( IsStopword ( sToken ) )
				tRule.m_bStopwords = true;
			else
				tRule.m_dFrom.Add ( (const char *)sToken );
		}
		// False either way, but a comment line gets no warning.
		if ( tRule.m_dFrom.IsEmpty () )
			return !bComment && Ignore ( "all source tokens are stopwords" );
		if ( !bSeparator )
			return Ignore ( "no wordform separator found" );

		const uint8_t * sToken = m_pTokenizer->GetToken ();
		if ( !sToken )
			return Ignore ( "no destination token found" );
		if ( *sToken == '#' )
			return Ignore ( "misplaced comment" );
		bool bStopFirst = IsStopword ( sToken );
		tRule.m_dTo.Add ( { (const char *)sToken, m_pTokenizer->GetLastTokenLen () } );
		while ( ( sToken = m_pTokenizer->GetToken () ) != nullptr )
			if ( IsStopword ( sToken ) )
				tRule.m_bStopwords = true;
			else
				tRule.m_dTo.Add ( { (const char *)sToken, m_pTokenizer->GetLastTokenLen () } );
		// A leading stopword is kept while it is the only target, so that the rule has one: "cat >
		// the" keeps "the", and "cat > the dog" loses it.
		if ( tRule.m_dTo.GetLength () > 1 && bStopFirst )
			tRule.m_dTo.Remove ( 0 );
		return true;
	}

	bool CheckBlended ( const Rule_t & tRule ) const
	{
		if ( m_dBlendCodes.IsEmpty () )
			return true;
		bool bBlended = false;
		// The loop has no step of its own: vexUTF8Decode() moves p on.
		for ( const CVexNormalForm & tForm : tRule.m_dTo )
			for ( const uint8_t * p = (const uint8_t *)tForm.m_sForm.cstr (); *p; )
				bBlended |= m_dBlendCodes.BinarySearch ( vexUTF8Decode ( p ) ) != nullptr;
		if ( !bBlended )
			return true;
		vexWarning (
			"invalid mapping (destination contains blended characters) (wordform='%s'). Fix your wordforms file "
			"'%s'.",
			m_sLine, m_sFile );
		if ( tRule.m_dTo.GetLength () == 1 )
			return true;
		vexWarning ( "blended characters are not allowed with multiple destination tokens (wordform='%s', file='%s'). "
					 "IGNORED.",
			m_sLine, m_sFile );
		return false;
	}

	void AddForm ( const Rule_t & tRule )
	{
		CVexString sFrom = tRule.m_dFrom[0];
		// a line from an index header holds the stemmed word already: stemming it again gives another one
		if ( tRule.m_bAfterMorphology && m_iFileId >= 0 )
		{
			uint8_t sWord[VEX_WORD_BUFFER];
			memcpy ( sWord, sFrom.cstr (), sFrom.Length () + 1 );
			m_tDict.ApplyStemmers ( sWord );
			sFrom = (const char *)sWord;
		}

		CVexWordforms::Form_t tForm{ tRule.m_dTo[0].m_sForm, tRule.m_bAfterMorphology };
		// The search ignores the stage and, for files, uses the stemmed source. With an English
		// stemmer "~running > a" and "~run > b" meet at "run", and the later one wins.
		CVexWordforms::Form_t * pOld = m_tWordforms.Find ( sFrom.scstr () );
		if ( !pOld )
		{
			m_tWordforms.Add ( sFrom, tForm );
			return;
		}
		if ( pOld->m_sTo == tForm.m_sTo && pOld->m_bAfterMorphology == tForm.m_bAfterMorphology )
		{
			vexWarning ( "index '%s': duplicate wordform found ( '%s' ). Fix your wordforms file '%s'.", m_sIndex,
				m_sLine, m_sFile );
			return;
		}
		vexWarning ( "index '%s': duplicate wordform found - overridden ( current='%s', old='%s%s > %s' ). Fix your "
					 "wordforms file '%s'.",
			m_sIndex, m_sLine, pOld->m_bAfterMorphology ? "~" : "", sFrom.scstr (), pOld->m_sTo.scstr (), m_sFile );
		*pOld = tForm;
		// Add() sets this flag for new words. A replaced rule needs it set here, or
		// LoadWordforms() would not warn of missing morphology.
		m_tWordforms.m_bHavePostMorphNF |= tForm.m_bAfterMorphology;
	}

	// Beside the rule itself, a single target becomes a known word unless the rule applies after
	// morphology: "new york > nyc" also adds "nyc > nyc" when "nyc" has no one-word rule yet.
	void AddMultiform ( const Rule_t & tRule )
	{
		if ( !m_tWordforms.m_pMultiWordforms )
			m_tWordforms.m_pMultiWordforms = new CVexMultiformContainer;
		CVexMultiformContainer & tContainer = *m_tWordforms.m_pMultiWordforms;
		CVexMultiforms & tForms = tContainer.Acquire ( tRule.m_dFrom[0] );

		CVexMultiform tNew;
		tNew.m_iFileId = m_iFileId;
		tNew.m_bAfterMorphology = tRule.m_bAfterMorphology;
		tNew.m_dNormalForm = tRule.m_dTo;
		for ( int64_t i = 1; i < tRule.m_dFrom.GetLength (); i++ )
			tNew.m_dTokens.Add ( tRule.m_dFrom[i] );

		std::string sWords;
		// The mark after each word keeps "ab", "c" apart from "a", "bc". A blank would not do,
		// since a word can contain one.
		for ( const CVexString & sWord : tRule.m_dFrom )
			sWords.append ( sWord.scstr () ) += '\n';
		// The current length is the position that Add() gives the new rule below. For known source
		// words emplace() leaves the old position, whatever the stage of the rule.
		const auto [tKnown, bNew] = m_hMultiforms.emplace ( std::move ( sWords ), tForms.m_dForms.GetLength () );
		if ( !bNew )
		{
			// Replacing in place is enough: the source words are the same, so the hash key, the
			// pair bits and the token counts still hold.
			CVexMultiform * pOld = &tForms.m_dForms[tKnown->second];
			vexWarning (
				"index '%s': duplicate wordform found - overridden ( current='%s', old='%s %s > %s' ). Fix your "
				"wordforms file '%s'.",
				m_sIndex, m_sLine, tRule.m_dFrom[0].scstr (), vexJoinTokens ( pOld->m_dTokens ).scstr (),
				vexJoinTokens ( pOld->m_dNormalForm ).scstr (), m_sFile );
			*pOld = std::move ( tNew );
		}
		else
			tContainer.Add ( tForms, std::move ( tNew ) );

		// the destination is a word as it stands: it is not stemmed
		if ( !tRule.m_bAfterMorphology && tRule.m_dTo.GetLength () == 1 &&
			 !m_tWordforms.Find ( tRule.m_dTo[0].m_sForm.scstr () ) )
			m_tWordforms.Add ( tRule.m_dTo[0].m_sForm, { tRule.m_dTo[0].m_sForm, false } );
	}
};
} // namespace

std::shared_ptr<CVexWordforms> vexReadWordforms ( const vex::Vector_T<CVexSavedFile> & dFiles,
	const vex::Vector_T<CVexString> * pEmbedded, const IVexTokenizer * pTokenizer, CVexDict & tDict,
	const char * sIndex )
{
	auto pWordforms = std::make_shared<CVexWordforms> ();
	WordformsParser_c tParser ( *pWordforms, pTokenizer, tDict, sIndex );
	if ( pEmbedded )
	{
		vex::Vector_T<CVexString> dNames;
		for ( const CVexSavedFile & tFile : dFiles )
			dNames.Add ( tFile.m_sFilename );
		CVexString sNames = vexJoinTokens ( dNames );
		// The id -1 lets AddLine() take words as they were stored and keeps it from stemming them
		// again.
		for ( const CVexString & sLine : *pEmbedded )
			tParser.AddLine ( sLine.scstr (), sNames.scstr (), -1 );
		// These rules are not sorted: with -1 as their common file id, Sort() would go by length
		// alone and lose the priority of later files. They keep the order of the lines.
		return pWordforms;
	}

	// The position of a file becomes its id, by which Sort() puts later files first.
	for ( int i = 0; i < dFiles.GetLength (); i++ )
	{
		const char * sFile = dFiles[i].m_sFilename.scstr ();
		CVexString sError;
		CVexAutoreader tReader;
		if ( tReader.Open ( sFile, sError ) )
		{
			// no line is longer than its file; what it does not fill takes no memory
			const int iMaxLine = int ( std::min<int64_t> ( tReader.GetBytesLeft () + 1, INT_MAX ) );
			std::unique_ptr<char[]> sLine ( new char[size_t ( iMaxLine )] );
			while ( tReader.GetLine ( sLine.get (), iMaxLine ) >= 0 )
				tParser.AddLine ( sLine.get (), sFile, i );
			// The loop ends alike at the end of the file and on an error; the message tells them
			// apart.
			sError = tReader.GetErrorMessage ();
		}
		// A file that cannot be opened or fails midway discards the rules of the earlier files
		// too.
		if ( !sError.IsEmpty () )
		{
			vexWarning ( "index '%s': %s", sIndex, sError.scstr () );
			return nullptr;
		}
	}
	// Sorted once, after the last file, because the positions in the parser's m_hMultiforms would
	// be wrong afterwards.
	if ( pWordforms->m_pMultiWordforms )
		pWordforms->m_pMultiWordforms->Sort ();
	return pWordforms;
}
