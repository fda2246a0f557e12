#include "text/html_stripper.h"

#include "base/utf8_text.h"
#include "text/html_entities.h"
#include "text/tokenizer.h"

#include <array>
#include <climits>
#include <strings.h>

static constexpr int MAX_SPEC_NAME = 255;
static constexpr int MAX_NEAR_QUOTE = 511;
static constexpr int MAX_INSTRUCTION = 256;

/// The bytes that markup never begins with, and that stay as they are.
static constexpr std::array<bool, 256> IS_TEXT = []
{
	std::array<bool, 256> dText{};
	for ( int i = ' '; i < 256; i++ )
		dText[i] = i != '<' && i != '&';
	return dText;
}();

static bool IsLetter ( int c )
{
	return ( c >= 'a' && c <= 'z' ) || ( c >= 'A' && c <= 'Z' );
}

static bool IsTagChar ( int c )
{
	return vexIsAlpha ( c ) || c == '.' || c == ':';
}

static bool IsAttrStart ( int c )
{
	return IsLetter ( c ) || c == '.' || c == ':' || c == '_';
}

static uint8_t Lower ( uint8_t uChar )
{
	return uChar >= 'A' && uChar <= 'Z' ? uint8_t ( uChar + 32 ) : uChar;
}

static const char * SkipSpaces ( const char * s )
{
	while ( vexIsSpace ( *s ) )
		s++;
	return s;
}

/// Takes the name at s and goes past it.
static std::string_view TakeName ( const char *& s )
{
	const char * sStart = s;
	while ( IsTagChar ( *s ) )
		s++;
	return { sStart, size_t ( s - sStart ) };
}

CVexHTMLStripper::CVexHTMLStripper ( bool bDefaultTags )
{
	if ( bDefaultTags )
		for ( const char * sName : { "a", "b", "i", "s", "u", "basefont", "big", "em", "font", "img", "label", "small",
				  "span", "strike", "strong", "sub", "sup", "tt" } )
			GetTag ( sName ).m_bInline = true;
	UpdateTags ();
}

void CVexHTMLStripper::EnableParagraphs ()
{
	for ( const char * sName :
		{ "address", "blockquote", "caption", "center", "dd", "div", "dl", "dt", "h1", "h2", "h3", "h4", "h5", "li",
			"menu", "ol", "p", "pre", "table", "tbody", "td", "tfoot", "th", "thead", "tr", "ul" } )
		GetTag ( sName ).m_bPara = true;
	UpdateTags ();
}

bool CVexHTMLStripper::SetIndexedAttrs ( const char * sConfig, CVexString & sError )
{
	const char * s = sConfig ? sConfig : "";
	const auto fnFail = [&] ( const char * sMessage )
	{ return vexFail ( sError, "SetIndexedAttrs(): %s near '%s'", sMessage, s ); };

	while ( *( s = SkipSpaces ( s ) ) )
	{
		std::string_view sTag = TakeName ( s );
		if ( sTag.empty () )
			return fnFail ( "invalid character in tag name" );
		if ( sTag.size () > MAX_SPEC_NAME )
			return fnFail ( "tag name too long" );
		s = SkipSpaces ( s );
		if ( *s != '=' )
			return fnFail ( "'=' expected" );

		auto & dAttrs = GetTag ( sTag ).m_dAttrs;
		do
		{
			s = SkipSpaces ( s + 1 );
			if ( !*s )
				break;
			std::string_view sAttr = TakeName ( s );
			if ( sAttr.empty () )
				return fnFail ( "invalid character in attribute name" );
			if ( sAttr.size () > MAX_SPEC_NAME )
				return fnFail ( "attribute name too long" );
			if ( !dAttrs.Contains ( CVexString ( sAttr ) ) )
				dAttrs.Add ( CVexString ( sAttr ) );
			s = SkipSpaces ( s );
		} while ( *s == ',' );

		if ( *s && *s != ';' )
			return fnFail ( "',' or ';' or end of line expected" );
		if ( *s )
			s++;
	}
	UpdateTags ();
	return true;
}

bool CVexHTMLStripper::SetRemovedElements ( const char * sConfig, CVexString & )
{
	for ( const char * s = sConfig ? sConfig : ""; *s; )
	{
		std::string_view sName = TakeName ( s );
		if ( sName.empty () )
			s++;
		else
			GetTag ( sName ).m_bRemove = true;
	}
	UpdateTags ();
	return true;
}

bool CVexHTMLStripper::SetZones ( const char * sConfig, CVexString & sError )
{
	const char * s = sConfig ? sConfig : "";
	while ( *( s = SkipSpaces ( s ) ) )
	{
		if ( IsAttrStart ( *s ) )
		{
			StripperTag_t & tTag = GetTag ( TakeName ( s ) );
			tTag.m_bZone = true;
			if ( *s == '*' )
			{
				tTag.m_bZonePrefix = true;
				s++;
			}
			s = SkipSpaces ( s );
			if ( !*s )
				break;
			if ( *s == ',' )
			{
				s++;
				continue;
			}
		}
		return vexFail ( sError, "unexpected char near '%s' in index_zones", s );
	}
	UpdateTags ();
	return true;
}

bool CVexHTMLStripper::Setup ( const char * sIndexedAttrs, const char * sRemovedElements, bool bParagraphs,
	const char * sZones, CVexString & sError )
{
	if ( !SetIndexedAttrs ( sIndexedAttrs, sError ) || !SetRemovedElements ( sRemovedElements, sError ) )
		return false;
	if ( bParagraphs )
		EnableParagraphs ();
	return SetZones ( sZones, sError );
}

/// The rule of that name, made new when there is none.
CVexHTMLStripper::StripperTag_t & CVexHTMLStripper::GetTag ( std::string_view sName )
{
	CVexString sLower ( sName );
	sLower.ToLower ();
	for ( StripperTag_t & tTag : m_dTags )
		if ( tTag.m_sName == sLower )
			return tTag;
	StripperTag_t & tTag = m_dTags.Add ();
	tTag.m_iNameLen = sLower.Length ();
	tTag.m_sName = std::move ( sLower );
	return tTag;
}

int CVexHTMLStripper::GetCharIndex ( uint8_t uChar )
{
	if ( IsLetter ( uChar ) )
		return Lower ( uChar ) - 'a';
	return uChar == '_' ? 26 : uChar == ':' ? 27 : -1;
}

void CVexHTMLStripper::UpdateTags ()
{
	m_dTags.Sort ();
	std::fill ( std::begin ( m_dFirst ), std::end ( m_dFirst ), INT_MAX );
	std::fill ( std::begin ( m_dLast ), std::end ( m_dLast ), -1 );
	for ( int i = 0; i < m_dTags.GetLength (); i++ )
	{
		int iClass = GetCharIndex ( uint8_t ( *m_dTags[i].m_sName.scstr () ) );
		if ( iClass < 0 )
			continue; // no tag begins so
		m_dFirst[iClass] = std::min ( m_dFirst[iClass], i );
		m_dLast[iClass] = i;
	}
}

/// The rule for the tag whose name, or '/' and name, begins the text.
const CVexHTMLStripper::StripperTag_t * CVexHTMLStripper::FindTag ( const uint8_t * sText, int & iNameLen ) const
{
	const char * sName = reinterpret_cast<const char *> ( sText ) + ( *sText == '/' );
	const char * sEnd = sName;
	TakeName ( sEnd );
	iNameLen = int ( sEnd - reinterpret_cast<const char *> ( sText ) );

	int iClass = GetCharIndex ( uint8_t ( *sName ) );
	for ( int i = m_dFirst[iClass]; i <= m_dLast[iClass]; i++ )
	{
		const StripperTag_t & tTag = m_dTags[i];
		int iOrder = strncasecmp ( tTag.m_sName.cstr (), sName, tTag.m_iNameLen );
		if ( iOrder > 0 )
			break;
		if ( !iOrder && ( tTag.m_bZonePrefix || sName + tTag.m_iNameLen == sEnd ) )
			return &tTag;
	}
	return nullptr;
}

/// Goes past the quoted values of a text, from its start to its end.
class QuotedValues_c
{
public:
	/// One that is never closed ends at the first sign of the tag's end.
	const uint8_t * Skip ( const uint8_t * s );

private:
	/// The next far quotes, double and single. Each answers for all values before it: a search for each value would
	/// take minutes for a long text of values that are never closed.
	const uint8_t * m_dNext[2] = {};

	const uint8_t * FindFarEnd ( const uint8_t * s, uint8_t uQuote );
};

/// The end of a long value, like the settings of a script or a picture, which hold markup of their own. Null when the
/// next quote belongs to another value: this one was never closed.
const uint8_t * QuotedValues_c::FindFarEnd ( const uint8_t * s, uint8_t uQuote )
{
	const auto fnDecides = [] ( const char * pQuote )
	{ return !*pQuote || pQuote[-1] == '=' || pQuote[1] == '>' || pQuote[1] == '/' || vexIsSpace ( pQuote[1] ); };

	const uint8_t *& pNext = m_dNext[uQuote == '\''];
	if ( !pNext || pNext < s )
	{
		const char * p = strchrnul ( reinterpret_cast<const char *> ( s ), uQuote );
		while ( !fnDecides ( p ) )
			p = strchrnul ( p + 1, uQuote );
		pNext = reinterpret_cast<const uint8_t *> ( p );
	}
	return *pNext && pNext[-1] != '=' ? pNext + 1 : nullptr;
}

const uint8_t * QuotedValues_c::Skip ( const uint8_t * s )
{
	const uint8_t uQuote = *s++;
	const uint8_t * pMaybeEnd = nullptr;
	for ( const uint8_t * pMax = s + MAX_NEAR_QUOTE; *s && s < pMax; s++ )
	{
		if ( *s == uQuote )
			return s + 1;
		if ( !pMaybeEnd && ( *s == '>' || *s == '\r' ) )
			pMaybeEnd = s;
	}
	if ( const uint8_t * pEnd = FindFarEnd ( s, uQuote ) )
		return pEnd;
	return pMaybeEnd ? pMaybeEnd : s;
}

namespace
{
/// For builds, which only want the text.
struct NoTrace_t
{
	void Note ( const uint8_t *, const uint8_t *, const uint8_t *, const uint8_t * ) const {}
	void Move ( const uint8_t *, const uint8_t * ) const {}
};

/// Notes where the bytes that are left come from. All of it happens in one buffer.
struct Trace_t
{
	const uint8_t * m_sText;
	StrippedFrom_t * m_pFrom; ///< of each byte

	/// The bytes from pTo to pToEnd stand for those from s to pEnd: each for one if there are as many.
	void Note ( const uint8_t * pTo, const uint8_t * pToEnd, const uint8_t * s, const uint8_t * pEnd ) const
	{
		const bool bCopied = pToEnd - pTo == pEnd - s;
		for ( ; pTo < pToEnd; pTo++, s += bCopied )
			m_pFrom[pTo - m_sText] = { uint32_t ( s - m_sText ), uint32_t ( ( bCopied ? s + 1 : pEnd ) - m_sText ) };
	}
	/// The byte at s goes to pTo.
	void Move ( const uint8_t * pTo, const uint8_t * s ) const { m_pFrom[pTo - m_sText] = m_pFrom[s - m_sText]; }
};
} // namespace

/// Decodes the character reference at s, or copies its '&'.
static const uint8_t * DecodeReference ( const uint8_t * s, uint8_t *& d )
{
	if ( s[1] == '#' )
	{
		uint32_t uCode = 0;
		const bool bHex = s[2] == 'x' || s[2] == 'X';
		for ( s += bHex ? 3 : 2;; s++ )
			if ( *s >= '0' && *s <= '9' )
				uCode = uCode * ( bHex ? 16 : 10 ) + *s - '0';
			else if ( bHex && Lower ( *s ) >= 'a' && Lower ( *s ) <= 'f' )
				uCode = uCode * 16 + Lower ( *s ) - 'a' + 10;
			else
				break;
		uCode %= 0x110000;
		if ( uCode < ' ' || *s != ';' )
			return s;
		d += vexUTF8Encode ( d, int ( uCode ) );
		return s + 1;
	}

	if ( IsLetter ( s[1] ) )
	{
		int iLength = 1;
		while ( iLength < 9 && s[1 + iLength] && s[1 + iLength] != ';' )
			iLength++;
		if ( s[1 + iLength] == ';' )
			if ( int iCode = vexGetHtmlEntity ( { reinterpret_cast<const char *> ( s + 1 ), size_t ( iLength ) } ) )
			{
				d += vexUTF8Encode ( d, iCode );
				return s + 2 + iLength;
			}
	}
	*d++ = *s;
	return s + 1;
}

template <typename TRACE> static const uint8_t * TakeReference ( const uint8_t * s, uint8_t *& d, TRACE tTrace )
{
	const uint8_t * pTo = d;
	const uint8_t * pEnd = DecodeReference ( s, d );
	tTrace.Note ( pTo, d, s, pEnd );
	return pEnd;
}

/// Goes past "<!DOCTYPE ...>".
static const uint8_t * SkipDeclaration ( const uint8_t * s, QuotedValues_c & tQuoted )
{
	while ( *s && *s != '>' )
		s = *s == '"' || *s == '\'' ? tQuoted.Skip ( s ) : s + 1;
	return *s ? s + 1 : s;
}

/// Goes past "<?xml ...?>". One without an end loses its first word only.
static const uint8_t * SkipInstruction ( const uint8_t * s )
{
	const uint8_t * pSpace = nullptr;
	for ( const uint8_t * pMax = s + MAX_INSTRUCTION; s < pMax; s++ )
	{
		if ( !*s )
			return s;
		if ( *s == '>' )
			return s + 1;
		if ( !pSpace && vexIsSpace ( *s ) )
			pSpace = s;
	}
	return pSpace ? pSpace : s;
}

/// Goes past the closing tag of that name, or to the end.
static const uint8_t * SkipElement ( const uint8_t * s, const char * sName, int iNameLen )
{
	const char * p = reinterpret_cast<const char *> ( s );
	while ( ( p = strchr ( p, '<' ) ) )
	{
		p++;
		if ( *p != '/' || strncasecmp ( p + 1, sName, iNameLen ) != 0 || IsTagChar ( p[1 + iNameLen] ) )
			continue;
		p += 1 + iNameLen;
		return reinterpret_cast<const uint8_t *> ( *p == '>' ? p + 1 : p );
	}
	return s + vexStrlen ( s );
}

static bool EndsValue ( int c )
{
	return !c || c == '>' || vexIsSpace ( c );
}

/// The values of the listed attributes of a tag go to the output. Returns the tag's end.
template <typename TRACE>
static const uint8_t * CopyAttrs (
	const uint8_t * s, VecTraits_T<const CVexString> dKept, QuotedValues_c & tQuoted, uint8_t *& d, TRACE tTrace )
{
	while ( *s && *s != '>' )
	{
		if ( vexIsSpace ( *s ) )
		{
			s++;
			continue;
		}
		const uint8_t * sAttr = s;
		if ( IsAttrStart ( *s ) )
			while ( IsTagChar ( *s ) )
				s++;
		const int iAttrLen = int ( s - sAttr );
		if ( !iAttrLen || ( *s != '=' && !vexIsSpace ( *s ) ) )
		{
			while ( !EndsValue ( *s ) )
				s++;
			continue;
		}
		while ( vexIsSpace ( *s ) )
			s++;
		if ( *s != '=' )
			continue;
		do
			s++;
		while ( vexIsSpace ( *s ) );

		const uint8_t * pValue = s;
		const uint8_t * pValueEnd;
		if ( *s == '"' || *s == '\'' )
		{
			s = tQuoted.Skip ( s );
			pValueEnd = s - ( s - pValue > 1 && s[-1] == *pValue );
			pValue++;
		}
		else
		{
			while ( !EndsValue ( *s ) )
				s++;
			pValueEnd = s;
		}
		if ( std::any_of ( dKept.begin (), dKept.end (),
				 [=] ( const CVexString & sName )
				 {
					 return sName.Length () == iAttrLen &&
							!strncasecmp ( sName.cstr (), reinterpret_cast<const char *> ( sAttr ), iAttrLen );
				 } ) )
		{
			// the name and its "=" leave the room for the blanks
			*d++ = ' ';
			while ( pValue < pValueEnd )
				if ( *pValue == '&' )
					pValue = TakeReference ( pValue, d, tTrace );
				else
				{
					tTrace.Note ( d, d + 1, pValue, pValue + 1 );
					*d++ = std::max<uint8_t> ( *pValue++, ' ' );
				}
			*d++ = ' ';
		}
	}
	return s;
}

/// Takes the tag whose '<' is at s and leaves at d what stands for it. False at the end of the text.
template <typename TRACE>
bool CVexHTMLStripper::StripTag ( const uint8_t *& s, QuotedValues_c & tQuoted, uint8_t *& d, TRACE tTrace ) const
{
	s++;
	const bool bClosing = *s == '/';
	int iNameLen;
	const StripperTag_t * pTag = FindTag ( s, iNameLen );

	// values that stay may be written over the name
	uint8_t dZone[MAX_SPEC_NAME];
	const int iZoneLen = pTag && pTag->m_bZone ? std::min ( iNameLen, MAX_SPEC_NAME ) : 0;
	std::transform ( s, s + iZoneLen, dZone, Lower );

	s = CopyAttrs ( s + iNameLen, pTag ? pTag->m_dAttrs : VecTraits_T<const CVexString> (), tQuoted, d, tTrace );
	const bool bEmptyElement = s[-1] == '/';
	if ( *s )
		s++;

	if ( pTag && pTag->m_bRemove && !bClosing )
	{
		if ( !*s )
			return false;
		if ( bEmptyElement )
			return true;
		s = SkipElement ( s, pTag->m_sName.cstr (), pTag->m_iNameLen );
	}
	else if ( iZoneLen )
	{
		*d++ = MAGIC_CODE_ZONE;
		d = std::copy_n ( dZone, iZoneLen, d );
		if ( d == s )
			return false; // the tag was cut off: there is no room for its end
		*d++ = MAGIC_CODE_ZONE;
		return true;
	}
	if ( pTag && pTag->m_bPara )
		*d++ = MAGIC_CODE_PARAGRAPH;
	else if ( !pTag || !pTag->m_bInline )
		*d++ = ' ';
	return true;
}

/// Leaves text and marks. Returns the end.
template <typename TRACE> uint8_t * CVexHTMLStripper::StripMarkup ( uint8_t * sText, TRACE tTrace ) const
{
	const uint8_t * s = sText;
	uint8_t * d = sText;
	QuotedValues_c tQuoted;
	while ( true )
	{
		const uint8_t * pPlain = s;
		while ( IS_TEXT[*s] )
			s++;
		if ( d != pPlain )
			memmove ( d, pPlain, s - pPlain );
		tTrace.Note ( d, d + ( s - pPlain ), pPlain, s );
		d += s - pPlain;

		if ( !*s )
			return d;
		if ( *s < ' ' )
		{
			*d++ = ' ';
			s++;
		}
		else if ( *s == '&' )
			s = TakeReference ( s, d, tTrace );
		else if ( GetCharIndex ( s[1] ) >= 0 || ( s[1] == '/' && GetCharIndex ( s[2] ) >= 0 ) )
		{
			if ( !StripTag ( s, tQuoted, d, tTrace ) )
				return d;
		}
		else if ( s[1] == '!' && s[2] == '-' && s[3] == '-' )
		{
			const char * pEnd = strstr ( reinterpret_cast<const char *> ( s + 4 ), "-->" );
			if ( !pEnd )
				return d;
			s = reinterpret_cast<const uint8_t *> ( pEnd + 3 );
		}
		else if ( s[1] == '!' && IsLetter ( s[2] ) )
			s = SkipDeclaration ( s + 2, tQuoted );
		else if ( s[1] == '?' )
			s = SkipInstruction ( s + 2 );
		else
		{
			tTrace.Note ( d, d + 1, s, s + 1 );
			*d++ = *s++;
		}
	}
}

/// Returns the end.
template <typename TRACE> uint8_t * CVexHTMLStripper::StripText ( uint8_t * sText, TRACE tTrace ) const
{
	uint8_t * const pEnd = StripMarkup ( sText, tTrace );
	*pEnd = '\0';

	// one blank is enough, and none behind a mark; of marks side by side one stays, a zone before a paragraph
	uint8_t uLast = 'x'; // a blank behind a mark too
	uint8_t * d = sText;
	const auto fnKeep = [&] ( const uint8_t * s )
	{
		tTrace.Move ( d, s );
		return *d++ = *s;
	};
	for ( const uint8_t * s = sText;; s++ )
	{
		// two bytes give a blank together only when both are blanks
		for ( ; *s >= ' ' && ( *s | uLast ) != ' '; s++ )
			uLast = fnKeep ( s );
		if ( s == pEnd )
			break;
		if ( *s == ' ' )
			continue;

		const uint8_t uBefore = d > sText ? d[-1] : 0;
		if ( *s == MAGIC_CODE_ZONE )
		{
			if ( uBefore == MAGIC_CODE_PARAGRAPH )
				d--;
			do
				fnKeep ( s++ );
			while ( s < pEnd && *s != MAGIC_CODE_ZONE );
			if ( s == pEnd )
				break;
		}
		else if ( uBefore == MAGIC_CODE_PARAGRAPH || uBefore == MAGIC_CODE_ZONE )
			continue;
		fnKeep ( s );
		uLast = ' ';
	}
	*d = '\0';
	return d;
}

void CVexHTMLStripper::Strip ( uint8_t * sText ) const
{
	if ( sText )
		StripText ( sText, NoTrace_t () );
}

std::vector<StrippedFrom_t> CVexHTMLStripper::StripAndTrace ( uint8_t * sText ) const
{
	std::vector<StrippedFrom_t> dFrom ( size_t ( vexStrlen ( sText ) ) + 1 );
	dFrom.resize ( size_t ( StripText ( sText, Trace_t{ sText, dFrom.data () } ) - sText ) );
	return dFrom;
}
