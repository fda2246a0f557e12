#include "base/config_parser.h"

#include "base/config_generator.h"
#include "base/config_keys.h"
#include "base/file.h"
#include "base/log.h"
#include "base/utf8_text.h"

#include <cerrno>
#include <cstdio>
#include <strings.h>

static constexpr int MAX_LINE = 8192;
static constexpr int MAX_TOKEN = 64;
static constexpr int SHOWN_WARNINGS = 5;
static const char * const DEFAULT_CONFIG = "/etc/vexlor/vexlor.conf";

namespace
{
enum State_e : int
{
	S_OUTER,
	S_TOK,
	S_TYPE,
	S_NAME,
	S_PARENT,
	S_EXPECT,
	S_BODY,
	S_KEY,
	S_VALUE
};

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
		return iLength > 0;
	}

	FILE * m_pFile;
	const char * m_sText;
};

bool CVexConfigParser::Fail ( const char * sFmt, ... )
{
	va_list tArgs;
	va_start ( tArgs, sFmt );
	m_sError.SetSprintfVa ( sFmt, tArgs );
	va_end ( tArgs );
	return false;
}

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
		fprintf ( stdout, "WARNING: key '%s' is deprecated in %s line %d; use '%s' instead.\n", sKey,
			m_sFileName.scstr (), m_iLine, pKey->m_sExtra );
	const CVexVariant * pGiven = GetSection () ( sKey );
	if ( !( pKey->m_iFlags & KEY_MULTI ) && pGiven && !pGiven->m_bInherited && Warn () )
		fprintf ( stdout, "WARNING: key '%s' is not multi-value; value in %s line %d will be ignored.\n", sKey,
			m_sFileName.scstr (), m_iLine );
	if ( ( pKey->m_iFlags & KEY_REMOVED ) && Warn () )
		fprintf ( stdout,
			"WARNING: key '%s' was permanently removed from configuration. Refer to documentation for details.\n",
			sKey );
	return true;
}

CVexConfigSection & CVexConfigParser::GetSection ()
{
	return *m_tConfig.AddUnique ( m_sSectionType ) ( m_sSectionName );
}

bool CVexConfigParser::AddSection ( const char * sType, const char * sName )
{
	m_sSectionType = sType;
	m_sSectionName = sName;
	return m_tConfig.AddUnique ( m_sSectionType ).Add ( CVexConfigSection (), m_sSectionName ) ||
		   Fail ( "section '%s' (type='%s') already exists", sName, sType );
}

bool CVexConfigParser::Inherit ( const char * sParent )
{
	const CVexConfigSection * pParent = m_tConfig.AddUnique ( m_sSectionType ) ( sParent );
	if ( !pParent )
		return Fail ( "inherited section '%s': parent doesn't exist (parent name='%s', type='%s')",
			m_sSectionName.scstr (), sParent, m_sSectionType.scstr () );
	CVexConfigSection & hSection = GetSection ();
	hSection = *pParent;
	for ( auto & tEntry : hSection )
		tEntry.m_tValue.m_bInherited = true;
	return true;
}

void CVexConfigParser::AddKey ( const char * sKey, std::string_view sValue )
{
	CVexConfigSection & hSection = GetSection ();
	CVexVariant tValue ( CVexString ( vexTrimSpaces ( sValue ) ).scstr (), hSection.m_iKeyCount++ );
	CVexVariant * pGiven = hSection ( sKey );
	if ( !pGiven )
	{
		hSection.Add ( std::move ( tValue ), sKey );
		return;
	}
	if ( pGiven->m_bInherited )
	{
		*pGiven = std::move ( tValue );
		return;
	}
	while ( pGiven->m_pNext )
		pGiven = pGiven->m_pNext.get ();
	pGiven->m_pNext = std::make_unique<CVexVariant> ( std::move ( tValue ) );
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
		fprintf ( stdout, "WARNING: %d more warnings skipped.\n", m_iWarnings - SHOWN_WARNINGS );
	if ( !m_sError.IsEmpty () )
		fprintf (
			stdout, "ERROR: %s in %s line %d col %d.\n", m_sError.cstr (), m_sFileName.scstr (), m_iLine, iColumn );
	return m_sError.IsEmpty ();
}

void CVexConfigParser::ParseOutput ( const char * sCommand )
{
	vex::Vector_T<char> dGenerated;
	CVexString sFileName = m_sFileName;
	if ( !TryToExec ( sCommand, sFileName.scstr (), dGenerated, m_sError ) )
		return;
	// blanks here as in a file: the first one would end the whole configuration
	std::replace ( dGenerated.begin (), dGenerated.end () - 1, '\0', ' ' );
	(void)Parse ( sFileName.scstr (), dGenerated.Begin () );
}

int CVexConfigParser::ParseLines ( LineSource_c & tSource )
{
	char sLine[MAX_LINE];
	char sToken[MAX_TOKEN + 1] = "";
	int iToken = 0;
	vex::Vector_T<char> dValue;
	State_e dStack[8];
	int iStack = 0;
	State_e eState = S_OUTER;
	char cExpected = '\0';

	auto fnPush = [&] ( State_e eReturn ) { dStack[iStack++] = eReturn; };
	auto fnPop = [&] { eState = dStack[--iStack]; };
	auto fnStartToken = [&] ( State_e eReturn )
	{
		fnPush ( eReturn );
		iToken = 0;
		sToken[0] = '\0';
		eState = S_TOK;
	};
	auto fnExpect = [&] ( char c, State_e eNext )
	{
		fnPush ( eNext );
		cExpected = c;
		eState = S_EXPECT;
	};
	auto fnEndValue = [&]
	{
		AddKey ( sToken, { dValue.Begin (), size_t ( dValue.GetLength () ) } );
		dValue.Resize ( 0 );
		fnPop ();
	};

	while ( tSource.GetLine ( sLine ) )
	{
		m_iLine++;
		size_t uLength = strlen ( sLine );
		if ( !uLength )
			Fail ( "internal error; fgets() returned empty string" );
		else if ( uLength == MAX_LINE - 1 && sLine[uLength - 1] != '\n' )
			Fail ( "line too long" );
		else if ( tSource.IsFile () && m_iLine == 1 && sLine[0] == '#' && sLine[1] == '!' )
		{
			ParseOutput ( sLine + 2 );
			return 1;
		}

		// each turn looks at one character; a state that ends on a character of the next state leaves it there
		const char * p = sLine;
		auto fnSkip = [&p]
		{
			if ( IsBlank ( *p ) )
				p++;
			else if ( *p == '#' )
				p += strlen ( p );
			else
				return false;
			return true;
		};
		while ( *p && m_sError.IsEmpty () )
		{
			const char c = *p;
			switch ( eState )
			{
			case S_OUTER:
				if ( fnSkip () )
					break;
				if ( vexIsAlpha ( c ) )
				{
					fnPush ( S_OUTER );
					fnStartToken ( S_TYPE );
				}
				else
					Fail ( "invalid token" );
				break;

			case S_TOK:
				if ( iToken == MAX_TOKEN )
					Fail ( "token too long" );
				else if ( vexIsAlpha ( c ) )
				{
					sToken[iToken++] = c;
					sToken[iToken] = '\0';
					p++;
				}
				else
					fnPop ();
				break;

			case S_TYPE:
				if ( fnSkip () )
					break;
				if ( const KeySection_t * pSection = FindSectionType ( sToken ); !pSection )
					Fail ( "invalid section type '%s'", sToken );
				else if ( pSection->m_bNamed )
				{
					m_sSectionType = sToken;
					sToken[0] = '\0';
					eState = S_NAME;
				}
				else if ( AddSection ( sToken, sToken ) )
					fnExpect ( '{', S_BODY );
				break;

			case S_NAME:
				if ( IsBlank ( c ) )
					p++;
				else if ( !*sToken )
				{
					if ( vexIsAlpha ( c ) )
						fnStartToken ( S_NAME );
					else
						Fail ( "named section: expected name, got '%c'", c );
				}
				else if ( !AddSection ( CVexString ( m_sSectionType ).cstr (), sToken ) )
					break;
				else if ( c == ':' || c == '{' )
				{
					sToken[0] = '\0';
					eState = c == ':' ? S_PARENT : S_BODY;
					p++;
				}
				else
					Fail ( "named section: expected ':' or '{', got '%c'", c );
				break;

			case S_PARENT:
				if ( IsBlank ( c ) )
					p++;
				else if ( *sToken )
				{
					if ( Inherit ( sToken ) )
						fnExpect ( '{', S_BODY );
				}
				else if ( vexIsAlpha ( c ) )
					fnStartToken ( S_PARENT );
				else
					Fail ( "named section: expected parent name, got '%c'", c );
				break;

			case S_EXPECT:
				if ( fnSkip () )
					break;
				if ( c == cExpected )
				{
					fnPop ();
					p++;
				}
				else
					Fail ( "expected '%c', got '%c'", cExpected, c );
				break;

			case S_BODY:
				if ( fnSkip () )
					break;
				if ( c == '}' )
				{
					fnPop ();
					p++;
				}
				else if ( vexIsAlpha ( c ) )
				{
					fnPush ( S_BODY );
					fnStartToken ( S_KEY );
				}
				else
					Fail ( "section contents: expected token, got '%c'", c );
				break;

			case S_KEY:
				if ( ValidateKey ( sToken ) )
					fnExpect ( '=', S_VALUE );
				break;

			case S_VALUE:
				if ( c == '\n' || c == '#' )
					fnEndValue ();
				else if ( c == '\\' && ( p[1] == '\n' || p[1] == '\r' ) )
					p += strlen ( p );
				else
				{
					if ( c == '\\' && p[1] == '#' )
						p++;
					dValue.Add ( *p++ );
				}
				break;
			}
		}
		if ( !m_sError.IsEmpty () )
			return int ( p - sLine ) + 1;
	}

	if ( tSource.IsBroken () )
		Fail ( "read error: %s", strerrorm ( errno ) );
	else if ( eState == S_VALUE )
		fnEndValue ();
	return 1;
}

bool CVexConfigParser::ReParse ( const char * sFileName, const char * sText )
{
	CVexConfig tOld = std::move ( m_tConfig );
	m_tConfig.Reset ();
	if ( Parse ( sFileName, sText ) )
		return true;
	m_tConfig = std::move ( tOld );
	return false;
}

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
