/*
 * Turns configuration text into sections of keys and values in m_tConfig. Parse opens a file or a
 * text in memory, ParseLines fetches its lines, and Syntax_c runs a state machine over their
 * characters. The machine outlives a line, so sections and continued values can span several. Its
 * states call back into the parser to add sections, inherit, check keys and store values. An error
 * is a text in m_sError: once that is set, no further character is taken. ReParse and
 * vexLoadConfig are built on Parse.
 */
#include "base/config_parser.h"

#include "base/config_generator.h"
#include "base/config_keys.h"
#include "base/file.h"
#include "base/log.h"
#include "base/utf8_text.h"

#include <cerrno>
#include <cstdio>
#include <string>
#include <strings.h>

static constexpr int MAX_LINE = 8192;
static constexpr int MAX_TOKEN = 64;
static constexpr int SHOWN_WARNINGS = 5;
static const char * const DEFAULT_CONFIG = "/etc/vexlor/vexlor.conf";

namespace
{
const KeySection_t * FindSectionType ( const char * sType )
{
	for ( const KeySection_t & tSection : vexGetKeySections () )
		if ( !strcasecmp ( tSection.m_sType, sType ) )
			return &tSection;
	return nullptr;
}

bool IsBlank ( int c )
{
	return vexIsSpace ( c ) || c == '\v' || c == '\f';
}
} // namespace

/// Lines of a file or of a text in memory.
class CVexConfigParser::LineSource_c
{
public:
	// With a text in memory no file is opened, whatever the name says.
	LineSource_c ( const char * sFileName, const char * sText )
		: m_pFile ( sText ? nullptr : fopen ( sFileName, "rb" ) ), m_sText ( sText )
	{
	}
	~LineSource_c ()
	{
		if ( m_pFile )
			fclose ( m_pFile );
	}
	LineSource_c ( const LineSource_c & ) = delete;
	LineSource_c & operator= ( const LineSource_c & ) = delete;

	bool IsOpen () const { return m_pFile || m_sText; }
	bool IsFile () const { return m_pFile != nullptr; }
	/// A file that cannot be read to its end is not a shorter file.
	bool IsBroken () const { return m_pFile && ferror ( m_pFile ); }

	bool GetLine ( char ( &sLine )[MAX_LINE] )
	{
		if ( m_pFile )
			return ReadLine ( sLine );
		if ( !*m_sText )
			return false;
		const char * pEnd = strchr ( m_sText, '\n' );
		size_t uLength = pEnd ? size_t ( pEnd + 1 - m_sText ) : strlen ( m_sText );
		// A line keeps its '\n'. One that doesn't fit is cut here and the rest comes with the next
		// call, but ParseLines reports the cut one as too long.
		uLength = std::min<size_t> ( uLength, MAX_LINE - 1 );
		memcpy ( sLine, m_sText, uLength );
		sLine[uLength] = '\0';
		m_sText += uLength;
		return true;
	}

private:
	/// A zero byte counts as a blank: as the end of the text it would swallow the rest of the line and the line end, so
	/// that the next key got lost in this one's value.
	bool ReadLine ( char ( &sLine )[MAX_LINE] )
	{
		int iLength = 0;
		for ( int iChar = 0; iLength < MAX_LINE - 1 && iChar != '\n'; )
		{
			iChar = getc ( m_pFile );
			if ( iChar == EOF )
				break;
			sLine[iLength++] = iChar ? char ( iChar ) : ' ';
		}
		sLine[iLength] = '\0';
		// False at the end of the file and also after a read error; IsBroken tells them apart.
		return iLength > 0;
	}

	FILE * m_pFile;
	const char * m_sText;
};

// Returns false in every case, so that a caller can set the error and leave in one statement.
bool CVexConfigParser::Fail ( const char * sFmt, ... )
{
	va_list tArgs;
	va_start ( tArgs, sFmt );
	m_sError.SetSprintfVa ( sFmt, tArgs );
	va_end ( tArgs );
	return false;
}

// Counts each warning but lets only the first 5 be printed: after 7, Parse reports 2 more as
// skipped. Callers put it last in their conditions, so that it counts only what really calls for a
// warning.
bool CVexConfigParser::Warn ()
{
	return ++m_iWarnings <= SHOWN_WARNINGS;
}

bool CVexConfigParser::ValidateKey ( const char * sKey )
{
	const KeySection_t * pSection = FindSectionType ( m_sSectionType.scstr () );
	if ( !pSection || !( m_sSectionType == pSection->m_sType ) )
		return Fail ( "unknown section type '%s'", m_sSectionType.scstr () );
	const KeyDesc_t * pKey = pSection->Find ( sKey );
	if ( !pKey )
		return Fail ( "unknown key name '%s'", sKey );

	if ( ( pKey->m_iFlags & KEY_DEPRECATED ) && Warn () )
		vexWarn ( "key '%s' is deprecated in %s line %d; use '%s' instead.", sKey, m_sFileName.scstr (), m_iLine,
			pKey->m_sExtra );
	// A value that came from the parent section may be replaced silently; only one given in this
	// section makes the key a repeated one.
	const CVexVariant * pGiven = GetSection () ( sKey );
	if ( !( pKey->m_iFlags & KEY_MULTI ) && pGiven && !pGiven->m_bInherited && Warn () )
		vexWarn (
			"key '%s' is not multi-value; value in %s line %d will be ignored.", sKey, m_sFileName.scstr (), m_iLine );
	if ( ( pKey->m_iFlags & KEY_REMOVED ) && Warn () )
		vexWarn ( "key '%s' was permanently removed from configuration. Refer to documentation for details.", sKey );
	return true;
}

// Valid only after AddSection has made the current section, since the result of the look-up is
// used without a test for null.
CVexConfigSection & CVexConfigParser::GetSection ()
{
	return *m_tConfig.AddUnique ( m_sSectionType ) ( m_sSectionName );
}

bool CVexConfigParser::AddSection ( const char * sType, const char * sName )
{
	// sType must not point into m_sSectionType, which changes here; the Name state passes a copy.
	m_sSectionType = sType;
	m_sSectionName = sName;
	// These pointers lead to values of the previous section. If they stayed, a key of the same
	// name would be linked to a value there.
	m_hLastValues.Reset ();
	return m_tConfig.AddUnique ( m_sSectionType ).Add ( CVexConfigSection (), m_sSectionName ) ||
		   Fail ( "section '%s' (type='%s') already exists", sName, sType );
}

bool CVexConfigParser::Inherit ( const char * sParent )
{
	// The parent has to stand earlier in the configuration and be of the same type.
	const CVexConfigSection * pParent = m_tConfig.AddUnique ( m_sSectionType ) ( sParent );
	if ( !pParent )
		return Fail ( "inherited section '%s': parent doesn't exist (parent name='%s', type='%s')",
			m_sSectionName.scstr (), sParent, m_sSectionType.scstr () );
	CVexConfigSection & hSection = GetSection ();
	hSection = *pParent;
	// The mark lets ValidateKey tell these values from the section's own.
	for ( auto & tEntry : hSection )
		tEntry.m_tValue.m_bInherited = true;
	return true;
}

void CVexConfigParser::AddKey ( const char * sKey, std::string_view sValue )
{
	CVexConfigSection & hSection = GetSection ();
	CVexVariant tValue ( CVexString ( vexTrimSpaces ( sValue ) ).scstr (), hSection.m_iKeyCount++ );
	// The last value of each key given in this section, or null for the first. Being a reference,
	// pLast updates the table when it is assigned. A key given as a, b and c becomes the chain a,
	// b, c, with the table pointing at c.
	CVexVariant *& pLast = m_hLastValues.AddUnique ( sKey );
	if ( pLast )
	{
		pLast->m_pNext = std::make_unique<CVexVariant> ( std::move ( tValue ) );
		pLast = pLast->m_pNext.get ();
		return;
	}
	// the first one here replaces what was inherited
	pLast = &hSection.AddUnique ( sKey );
	*pLast = std::move ( tValue );
}

bool CVexConfigParser::Parse ( const char * sFileName, const char * sText )
{
	m_sFileName = sFileName;
	m_iLine = 0;
	m_iWarnings = 0;
	m_sError = "";

	LineSource_c tSource ( sFileName, sText );
	if ( !tSource.IsOpen () )
		return false;
	int iColumn = ParseLines ( tSource );

	if ( m_iWarnings > SHOWN_WARNINGS )
		vexWarn ( "%d more warnings skipped.", m_iWarnings - SHOWN_WARNINGS );
	if ( !m_sError.IsEmpty () )
		fprintf (
			stdout, "ERROR: %s in %s line %d col %d.\n", m_sError.cstr (), m_sFileName.scstr (), m_iLine, iColumn );
	return m_sError.IsEmpty ();
}

// Runs Parse a second time inside the first one. Line numbers start over, so messages count lines
// of the program's output, not of the file. A program that fails leaves its message in m_sError
// for the outer Parse.
void CVexConfigParser::ParseOutput ( const char * sCommand )
{
	vex::Vector_T<char> dGenerated;
	// A copy, because the inner Parse assigns m_sFileName from the name it is given.
	CVexString sFileName = m_sFileName;
	if ( !TryToExec ( sCommand, sFileName.scstr (), dGenerated, m_sError ) )
		return;
	// blanks here as in a file: the first one would end the whole configuration
	std::replace ( dGenerated.begin (), dGenerated.end () - 1, '\0', ' ' );
	(void)Parse ( sFileName.scstr (), dGenerated.Begin () );
}

/// What the next character belongs to. Each state takes characters of its own, and leaves the one that ends it to the
/// next state.
class CVexConfigParser::Syntax_c
{
public:
	explicit Syntax_c ( CVexConfigParser & tParser ) : m_tParser ( tParser ) {}

	/// Returns the column where it ended.
	int ParseLine ( const char * sLine )
	{
		// The end of the line stops this loop but leaves m_fnState as it is, so the next line goes
		// on in the same state.
		for ( m_p = sLine; *m_p && m_tParser.m_sError.IsEmpty (); )
			( this->*m_fnState ) ();
		return int ( m_p - sLine ) + 1;
	}
	/// The last value needs no line end.
	void Finish ()
	{
		if ( m_fnState == &Syntax_c::Value )
			EndValue ();
	}

private:
	using State_fn = void ( Syntax_c::* ) ();

	CVexConfigParser & m_tParser;
	const char * m_p = nullptr;
	State_fn m_fnState = &Syntax_c::Outside;
	// The last token read. A key's name stays here while '=' and the value are read, until
	// EndValue stores both.
	std::string m_sToken;
	std::string m_sValue;
	char m_cExpected = '\0';
	State_fn m_fnBehindExpected = nullptr;

	bool Skip ()
	{
		// Jumping to the terminator ends the line for ParseLine too.
		if ( *m_p == '#' )
			m_p += strlen ( m_p );
		else if ( IsBlank ( *m_p ) )
			m_p++;
		else
			return false;
		return true;
	}
	void ReadToken ( State_fn fnNext )
	{
		m_sToken.clear ();
		// Set before the characters are read, so it also holds when the token ends together with
		// the line.
		m_fnState = fnNext;
		for ( ; *m_p; m_sToken += *m_p++ )
		{
			// Tested before the next character is looked at: a token of 64 characters fails if
			// anything follows it in the line, even a blank.
			if ( m_sToken.size () == MAX_TOKEN )
				m_tParser.Fail ( "token too long" );
			if ( m_sToken.size () == MAX_TOKEN || !vexIsAlpha ( *m_p ) )
				return;
		}
	}
	void Expect ( char c, State_fn fnNext )
	{
		m_cExpected = c;
		m_fnBehindExpected = fnNext;
		m_fnState = &Syntax_c::Expected;
	}
	void EndValue ()
	{
		m_tParser.AddKey ( m_sToken.c_str (), m_sValue );
		m_sValue.clear ();
		m_fnState = &Syntax_c::Body;
	}

	// The states
	void Outside ()
	{
		if ( Skip () )
			return;
		if ( vexIsAlpha ( *m_p ) )
			ReadToken ( &Syntax_c::Type );
		else
			m_tParser.Fail ( "invalid token" );
	}
	void Type ()
	{
		if ( Skip () )
			return;
		// A type without names serves as its own section name and goes straight on to '{'. For a
		// named one the section is added later, when Name has its token.
		const KeySection_t * pSection = FindSectionType ( m_sToken.c_str () );
		if ( !pSection )
			m_tParser.Fail ( "invalid section type '%s'", m_sToken.c_str () );
		else if ( pSection->m_bNamed )
		{
			m_tParser.m_sSectionType = m_sToken.c_str ();
			// An empty token tells Name that the name is still to come.
			m_sToken.clear ();
			m_fnState = &Syntax_c::Name;
		}
		else if ( m_tParser.AddSection ( m_sToken.c_str (), m_sToken.c_str () ) )
			Expect ( '{', &Syntax_c::Body );
	}
	void Name ()
	{
		// Not Skip(): '#' starts no comment between a section's type and its '{' or ':', and is an
		// error there.
		if ( IsBlank ( *m_p ) )
			m_p++;
		else if ( m_sToken.empty () )
		{
			if ( vexIsAlpha ( *m_p ) )
				ReadToken ( &Syntax_c::Name );
			else
				m_tParser.Fail ( "named section: expected name, got '%c'", *m_p );
		}
		else if ( !m_tParser.AddSection ( CVexString ( m_tParser.m_sSectionType ).cstr (), m_sToken.c_str () ) )
			return;
		else if ( *m_p == ':' || *m_p == '{' )
		{
			// Parent uses the token in the same way. In "index b : a {" Name meets ':' with the
			// token b, adds that section and clears the token; Parent reads a and, at the blank
			// behind it, inherits from it.
			m_sToken.clear ();
			m_fnState = *m_p++ == ':' ? &Syntax_c::Parent : &Syntax_c::Body;
		}
		else
			m_tParser.Fail ( "named section: expected ':' or '{', got '%c'", *m_p );
	}
	void Parent ()
	{
		if ( IsBlank ( *m_p ) )
			m_p++;
		else if ( !m_sToken.empty () )
		{
			if ( m_tParser.Inherit ( m_sToken.c_str () ) )
				Expect ( '{', &Syntax_c::Body );
		}
		else if ( vexIsAlpha ( *m_p ) )
			ReadToken ( &Syntax_c::Parent );
		else
			m_tParser.Fail ( "named section: expected parent name, got '%c'", *m_p );
	}
	void Expected ()
	{
		if ( Skip () )
			return;
		if ( *m_p != m_cExpected )
		{
			m_tParser.Fail ( "expected '%c', got '%c'", m_cExpected, *m_p );
			return;
		}
		m_p++;
		m_fnState = m_fnBehindExpected;
	}
	void Body ()
	{
		if ( Skip () )
			return;
		if ( *m_p == '}' )
		{
			m_p++;
			m_fnState = &Syntax_c::Outside;
		}
		else if ( vexIsAlpha ( *m_p ) )
			ReadToken ( &Syntax_c::Key );
		else
			m_tParser.Fail ( "section contents: expected token, got '%c'", *m_p );
	}
	void Key ()
	{
		// Takes no character itself: the one behind the key is left to Expected, which passes over
		// blanks and comments before '='.
		if ( m_tParser.ValidateKey ( m_sToken.c_str () ) )
			Expect ( '=', &Syntax_c::Value );
	}
	void Value ()
	{
		// A backslash at the line end joins the next line to the value, "\#" stands for a plain
		// '#', and any other backslash is kept: "a\#b" gives "a#b", while "a\b" stays as it is.
		const bool bEscaped = *m_p == '\\';
		// The character that ends the value isn't taken; Body passes over the line end or the
		// comment.
		if ( *m_p == '\n' || *m_p == '#' )
			EndValue ();
		else if ( bEscaped && ( m_p[1] == '\n' || m_p[1] == '\r' ) )
			m_p += strlen ( m_p );
		else
		{
			m_p += bEscaped && m_p[1] == '#';
			m_sValue += *m_p++;
		}
	}
};

int CVexConfigParser::ParseLines ( LineSource_c & tSource )
{
	char sLine[MAX_LINE];
	Syntax_c tSyntax ( *this );
	while ( tSource.GetLine ( sLine ) )
	{
		m_iLine++;
		const size_t uLength = strlen ( sLine );
		// A line of 8190 characters and its '\n' just fill the buffer. 8191 characters without a
		// '\n' are refused, since the rest would be taken for a line of its own.
		if ( uLength == MAX_LINE - 1 && sLine[uLength - 1] != '\n' )
			Fail ( "line too long" );
		else if ( tSource.IsFile () && m_iLine == 1 && sLine[0] == '#' && sLine[1] == '!' )
		{
			// Only a file can start a program. Its output is parsed as a text, where a first line
			// with "#!" is a plain comment, so programs can't start one another in this way.
			ParseOutput ( sLine + 2 );
			return 1;
		}
		// After "line too long" the error is already set, so this takes no character and gives
		// column 1.
		const int iColumn = tSyntax.ParseLine ( sLine );
		if ( !m_sError.IsEmpty () )
			return iColumn;
	}
	// A value cut short by a read error must not be stored as if it were whole, so Finish runs
	// only when the source was read to its end.
	if ( tSource.IsBroken () )
		Fail ( "read error: %s", strerrorm ( errno ) );
	else
		tSyntax.Finish ();
	return 1;
}

bool CVexConfigParser::ReParse ( const char * sFileName, const char * sText )
{
	// Set aside until the new text has parsed. On failure it comes back and the sections read so
	// far are dropped, so the caller never sees half a configuration.
	CVexConfig tOld = std::move ( m_tConfig );
	m_tConfig.Reset ();
	if ( Parse ( sFileName, sText ) )
		return true;
	m_tConfig = std::move ( tOld );
	return false;
}

// Gives back the path that was used, the default one when sOptConfig is null. A configuration
// without any "index" section counts as a failure.
CVexString vexLoadConfig ( const char * sOptConfig, bool bQuiet, CVexConfigParser & tParser )
{
	CVexString sPath ( sOptConfig );
	if ( !sOptConfig )
	{
		if ( !vexIsReadable ( DEFAULT_CONFIG ) )
			vexDie ( "no readable config file (looked in %s, %s)", DEFAULT_CONFIG, DEFAULT_CONFIG );
		sPath = DEFAULT_CONFIG;
	}
	if ( !bQuiet )
		fprintf ( stdout, "using config file '%s'...\n", sPath.scstr () );
	if ( !tParser.Parse ( sPath.scstr () ) )
		vexDie ( "failed to parse config file '%s'", sPath.scstr () );
	if ( !tParser.m_tConfig.Exists ( "index" ) )
		vexDie ( "no indexes found in config file '%s'", sPath.scstr () );
	return sPath;
}
