/*
 * Turns the text of a charset into ranges of foldings that are sorted and do not overlap. Parse
 * reads one definition after the other at m_pCurrent, takes names from the global alias table, and
 * then sorts and merges what it has gathered. That table is itself built by parsing, so
 * vexInitCharsetAliasTable has to run before a charset may use names. Merging can lose foldings,
 * and vexFindMisfolded finds these by comparing the result with a table in which each definition
 * was applied separately.
 */
#include "text/charset_parser.h"

#include "base/whole_characters.h"
#include "text/charset_aliases.h"

#include <cctype>
#include <climits>
#include <clocale>
#include <cstdio>
#include <sstream>
#include <string>

namespace
{
// The ranges are parsed already, so using a name only copies them.
struct CharsetAlias_t
{
	CVexString m_sName;
	vex::Vector_T<CVexRemapRange> m_dRemaps;
};

// While this is empty, "english" is read as the letter e followed by a syntax error.
vex::Vector_T<CharsetAlias_t> g_dCharsetAliases;
} // namespace

bool vexInitCharsetAliasTable ( CVexString & sError )
{
	// every program begins here, and may have the locale of its user, where 0.9 is no number
	setlocale ( LC_NUMERIC, "C" );
	// Emptied before parsing, so a definition cannot refer to another name. The new table is
	// swapped in only when all definitions were read; after a failure there are no names.
	g_dCharsetAliases.Reset ();
	vex::Vector_T<CharsetAlias_t> dAliases;
	for ( const CharsetDefinition_t & tDefinition : vexGetCharsetDefinitions () )
	{
		CharsetAlias_t & tAlias = dAliases.Add ( CharsetAlias_t () );
		tAlias.m_sName = tDefinition.m_sName;
		CVexCharsetDefinitionParser tParser;
		if ( !tParser.Parse ( tDefinition.m_sDefinition, tAlias.m_dRemaps ) )
			return vexFail ( sError, "%s", tParser.GetLastError () );
	}
	g_dCharsetAliases.SwapData ( dAliases );
	return true;
}

bool vexParseCharset ( const char * sCharset, vex::Vector_T<CVexRemapRange> & dRanges )
{
	return CVexCharsetDefinitionParser ().Parse ( sCharset, dRanges );
}

vex::Vector_T<CVexRemapRange> vexFindMisfolded ( const char * sCharset )
{
	vex::Vector_T<CVexRemapRange> dFolded, dMisfolded;
	if ( !vexParseCharset ( sCharset, dFolded ) )
		return dMisfolded;

	std::string sNames;
	vex::Vector_T<CVexRemapRange> dNamed, dWritten, dDefined;
	std::istringstream tCharset ( sCharset );
	for ( std::string sDefinition; std::getline ( tCharset >> std::ws, sDefinition, ',' ); )
	{
		// The name must fill the whole piece up to the comma, as TakeAlias demands too.
		const auto fnIsNamed = [&] ( const CharsetAlias_t & tAlias ) { return sDefinition == tAlias.m_sName.cstr (); };
		if ( std::any_of ( g_dCharsetAliases.begin (), g_dCharsetAliases.end (), fnIsNamed ) )
			sNames += sDefinition + ',';
		else if ( vexParseCharset ( sDefinition.c_str (), dDefined ) )
			dWritten.Append ( dDefined );
	}
	// Codes beyond the table would also lead AddRemaps past its chunks.
	const auto fnIsOutside = [] ( const CVexRemapRange & tRange )
	{ return std::max ( tRange.m_iEnd, tRange.m_iRemapStart ) >= CVexLowercaser::MAX_CODE; };
	if ( std::any_of ( dWritten.begin (), dWritten.end (), fnIsOutside ) ) // the tokenizer reports and changes these
		return dMisfolded;
	// what is written out changes what names say, and a single letter what a range says
	std::stable_sort ( dWritten.begin (), dWritten.end (),
		[] ( const CVexRemapRange & a, const CVexRemapRange & b )
		{ return a.m_iEnd - a.m_iStart > b.m_iEnd - b.m_iStart; } );
	// Later calls and later ranges overwrite earlier foldings, so names go in first, then wide
	// ranges, then single letters. With "a..z, b->c" the table has c for b, while the merged range
	// a..z gives b, and so b is reported with its actual folding b.
	CVexLowercaser tMeant;
	tMeant.Reset ();
	if ( vexParseCharset ( sNames.c_str (), dNamed ) )
		tMeant.AddRemaps ( dNamed, 0 );
	tMeant.AddRemaps ( dWritten, 0 );

	for ( const CVexRemapRange & tRange : dFolded )
		for ( int iCode = tRange.m_iStart; iCode <= tRange.m_iEnd; iCode++ )
		{
			const int iFolded = tRange.m_iRemapStart + iCode - tRange.m_iStart;
			if ( tMeant.ToLower ( iCode ) != iFolded )
			{
				dMisfolded.Add ( { iCode, iCode, iFolded } );
				// Leaves only this range; the next one is still checked.
				break;
			}
		}
	return dMisfolded;
}

// The message quotes the text from m_pCurrent on, so a caller should not move past the fault
// before it reports.
bool CVexCharsetDefinitionParser::Error ( const char * sMessage )
{
	return vexFail ( m_sError, "%s near '%.*s'", sMessage, vexCutLength ( m_pCurrent, 31 ), m_pCurrent );
}

void CVexCharsetDefinitionParser::SkipSpaces ()
{
	while ( isspace ( (unsigned char)*m_pCurrent ) )
		m_pCurrent++;
}

bool CVexCharsetDefinitionParser::CheckEof ()
{
	if ( !IsEof () )
		return false;
	Error ( "unexpected end of line" );
	return true;
}

// Reads "U+" with hexadecimal digits, or one ASCII character, and skips the spaces behind it. It
// returns -1 after an error and leaves m_pCurrent where it was.
int CVexCharsetDefinitionParser::ParseCharsetCode ()
{
	const char * p = m_pCurrent;
	int64_t iCode = 0;
	if ( p[0] == 'U' && p[1] == '+' )
	{
		// U+42F gives (4 * 16 + 2) * 16 + 15 = 1071. Capping at INT_MAX after each digit keeps
		// long numbers from overflowing.
		for ( p += 2; isxdigit ( (unsigned char)*p ); p++ )
			iCode = std::min<int64_t> (
				iCode * 16 + ( isdigit ( (unsigned char)*p ) ? *p - '0' : ( *p | 0x20 ) - 'a' + 10 ), INT_MAX );
	}
	else
	{
		// The end of the text is a zero byte and fails here too, so the pointer never steps over
		// it.
		if ( (unsigned char)*p < 0x20 || (unsigned char)*p > 0x7F )
		{
			Error ( "non-ASCII characters not allowed, use 'U+00AB' syntax" );
			return -1;
		}
		iCode = (unsigned char)*p++;
	}
	m_pCurrent = p;
	SkipSpaces ();
	return int ( iCode );
}

bool CVexCharsetDefinitionParser::AddRange ( const CVexRemapRange & tRange, vex::Vector_T<CVexRemapRange> & dRanges )
{
	// A folded code of 0 would make the character a separator in the table. Only the target is
	// checked: a source below U+20 may be folded to something higher.
	if ( tRange.m_iRemapStart < 0x20 )
	{
		char sMessage[64];
		snprintf ( sMessage, sizeof ( sMessage ), "dest range (U+%x) below U+20, not allowed",
			(unsigned)tRange.m_iRemapStart );
		return Error ( sMessage );
	}
	dRanges.Add ( tRange );
	return true;
}

bool CVexCharsetDefinitionParser::TakeAlias ( vex::Vector_T<CVexRemapRange> & dRanges )
{
	for ( const CharsetAlias_t & tAlias : g_dCharsetAliases )
	{
		size_t uLength = size_t ( tAlias.m_sName.Length () );
		if ( strncmp ( m_pCurrent, tAlias.m_sName.cstr (), uLength ) != 0 )
			continue;
		// What follows must be a comma or the end, so a longer word that merely begins with a name
		// is not taken, nor is a name with a space behind it.
		char cNext = m_pCurrent[uLength];
		if ( cNext && cNext != ',' )
			continue;
		// The comma is consumed here, because Parse goes straight to the next definition after a
		// name.
		m_pCurrent += uLength + ( cNext ? 1 : 0 );
		if ( !m_iNamed )
			m_iFirstNamed = dRanges.GetLength ();
		const int64_t iWritten = dRanges.GetLength ();
		dRanges.Append ( tAlias.m_dRemaps );
		// Moves the new ranges up to the end of the named block. In "russian, a, english" the 4
		// ranges of the first name are followed by a, and the 2 of the last one are rotated in
		// front of it, so that a stays behind all names and wins in SortRanges.
		std::rotate ( dRanges.begin () + m_iFirstNamed + m_iNamed, dRanges.begin () + iWritten, dRanges.end () );
		m_iNamed += tAlias.m_dRemaps.GetLength ();
		return true;
	}
	return false;
}

// Continues behind the ".." of a range. On success m_pCurrent is at a comma or at the end, which
// Parse relies on.
bool CVexCharsetDefinitionParser::ParseRange ( int iStart, vex::Vector_T<CVexRemapRange> & dRanges )
{
	SkipSpaces ();
	if ( CheckEof () )
		return false;
	int iEnd = ParseCharsetCode ();
	if ( iEnd < 0 )
		return false;
	if ( iEnd < iStart )
		return Error ( "range end less than range start" );

	if ( IsEof () || *m_pCurrent == ',' )
		return AddRange ( { iStart, iEnd, iStart }, dRanges );

	if ( m_pCurrent[0] == '-' && m_pCurrent[1] == '>' )
	{
		m_pCurrent += 2;
		SkipSpaces ();
		if ( CheckEof () )
			return false;
		int iRemapStart = ParseCharsetCode ();
		if ( iRemapStart < 0 || CheckEof () )
			return false;
		if ( m_pCurrent[0] != '.' || m_pCurrent[1] != '.' )
			return Error ( "expected '..'" );
		m_pCurrent += 2;
		int iRemapEnd = ParseCharsetCode ();
		if ( iRemapEnd < 0 )
			return false;
		if ( iRemapEnd < iRemapStart )
			return Error ( "dest range end less than dest range start" );
		// Only the start of the target is stored, so both must be equally long: A..Z and a..z each
		// span 25.
		if ( iRemapEnd - iRemapStart != iEnd - iStart )
			return Error ( "dest range length must match src range length" );
		if ( !IsEof () && *m_pCurrent != ',' )
			return Error ( "expected ','" );
		return AddRange ( { iStart, iEnd, iRemapStart }, dRanges );
	}

	if ( m_pCurrent[0] == '/' && m_pCurrent[1] == '2' )
	{
		// Every other code is folded to the one behind it. One pair beyond the table is enough to be noticed.
		const int iLast = std::min ( iEnd, std::max ( iStart, CVexLowercaser::MAX_CODE ) + 1 );
		// U+100..U+103/2 gives the pairs U+100 and U+101, both folded to U+101, and U+102 and
		// U+103, both folded to U+103.
		for ( int i = iStart; i < iLast; i += 2 )
			if ( !AddRange ( { i, i, i + 1 }, dRanges ) || !AddRange ( { i + 1, i + 1, i + 1 }, dRanges ) )
				return false;
		m_pCurrent += 2;
		SkipSpaces ();
		return IsEof () || *m_pCurrent == ',' || Error ( "expected end of line or ','" );
	}
	return Error ( "expected end of line, ',' or '-><char>'" );
}

/// Of ranges that begin with the same letter the last one comes first, and holds. Between names it is the one that
/// folds to the plainer letter, whatever their order: both "russian" and "non_cjk" define ё, which is an е with both of
/// them.
void CVexCharsetDefinitionParser::SortRanges ( const vex::Vector_T<CVexRemapRange> & dRanges ) const
{
	// Higher targets go first because the reversal below turns the order round. Of two named
	// ranges at U+451 with the targets U+451 and U+435, the one with U+435 ends up in front.
	CVexRemapRange * pNamed = dRanges.begin () + m_iFirstNamed;
	std::stable_sort ( pNamed, pNamed + m_iNamed,
		[] ( const CVexRemapRange & a, const CVexRemapRange & b ) { return a.m_iRemapStart > b.m_iRemapStart; } );
	std::reverse ( dRanges.begin (), dRanges.end () );
	// Must be stable, or the precedence among ranges with the same start would be lost.
	std::stable_sort ( dRanges.begin (), dRanges.end () );
}

// When this fails, dRanges keeps what was read so far, neither sorted nor merged.
bool CVexCharsetDefinitionParser::Parse ( const char * sConfig, vex::Vector_T<CVexRemapRange> & dRanges )
{
	m_pCurrent = sConfig;
	m_sError = CVexString ();
	m_iFirstNamed = m_iNamed = 0;
	dRanges.Reset ();

	while ( *m_pCurrent )
	{
		SkipSpaces ();
		if ( IsEof () )
			break;
		if ( *m_pCurrent == ',' )
			return Error ( "stray ',' not allowed, use 'U+002C' instead" );
		// Names are tried first, since "cjk" would otherwise be read as the letter c.
		if ( TakeAlias ( dRanges ) )
			continue;

		int iStart = ParseCharsetCode ();
		if ( iStart < 0 )
			return false;
		if ( IsEof () || *m_pCurrent == ',' )
		{
			if ( !AddRange ( { iStart, iStart, iStart }, dRanges ) )
				return false;
		}
		else if ( m_pCurrent[0] == '-' && m_pCurrent[1] == '>' )
		{
			m_pCurrent += 2;
			int iDest = ParseCharsetCode ();
			if ( iDest < 0 || !AddRange ( { iStart, iStart, iDest }, dRanges ) )
				return false;
			if ( !IsEof () && *m_pCurrent != ',' )
				return Error ( "syntax error" );
		}
		else if ( m_pCurrent[0] == '.' && m_pCurrent[1] == '.' )
		{
			m_pCurrent += 2;
			if ( !ParseRange ( iStart, dRanges ) )
				return false;
		}
		else
			return Error ( "syntax error" );
		// Each branch above stops at a comma or at the end. A comma may end the text, but two in a
		// row are stray.
		if ( *m_pCurrent == ',' )
			m_pCurrent++;
	}

	SortRanges ( dRanges );
	int64_t iMerged = 0;
	// Merges in place, as iMerged never overtakes the range being read. A merged range has a
	// single m_iRemapStart: "a..c, b..z->B..Z" becomes a..z folded to itself, so even z, which
	// only the second range covers, stays z. Ranges that merely touch remain separate.
	for ( const CVexRemapRange & tRange : dRanges )
	{
		// the foldings of the first range hold where two overlap
		if ( iMerged && tRange.m_iStart <= dRanges[iMerged - 1].m_iEnd )
			dRanges[iMerged - 1].m_iEnd = std::max ( dRanges[iMerged - 1].m_iEnd, tRange.m_iEnd );
		else
			dRanges[iMerged++] = tRange;
	}
	dRanges.Resize ( iMerged );
	return true;
}
