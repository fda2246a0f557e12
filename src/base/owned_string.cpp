/*
 * Creates, copies, edits, compares and formats text held through a single pointer. No length is
 * stored: it is counted up to the first zero byte, so whoever stores binary data must remember its
 * size. Assign serves the constructors alone and frees nothing, while the assignment operators
 * build or take a finished value and then release the old one through SafeFree.
 */
#include "base/owned_string.h"

#include "base/whole_characters.h"

#include <cctype>
#include <cstdio>

// Many strings point here at once, so a byte written here would show up in all of them.
char CVexString::EMPTY[SAFETY_GAP] = {};

void CVexString::Assign ( const char * sText )
{
	if ( sText )
		Assign ( std::string_view ( sText ) );
}

void CVexString::Assign ( std::string_view sText )
{
	// The pointer is still null from its initializer, so returning here leaves a null string.
	if ( !sText.data () )
		return;
	if ( sText.empty () )
	{
		m_sValue = EMPTY;
		return;
	}
	m_sValue = new char[sText.size () + SAFETY_GAP];
	memcpy ( m_sValue, sText.data (), sText.size () );
	memset ( m_sValue + sText.size (), 0, SAFETY_GAP );
}

void CVexString::SafeFree ()
{
	if ( m_sValue != EMPTY )
		delete[] m_sValue;
	m_sValue = nullptr;
}

CVexString & CVexString::operator= ( const CVexString & rhs )
{
	// Equal pointers mean the same string, two nulls or two shared empties, with nothing to copy.
	// Otherwise the copy is complete before the old text goes.
	if ( m_sValue != rhs.m_sValue )
		*this = CVexString ( rhs );
	return *this;
}

CVexString & CVexString::operator= ( CVexString && rhs ) noexcept
{
	if ( m_sValue != rhs.m_sValue )
	{
		SafeFree ();
		m_sValue = std::exchange ( rhs.m_sValue, nullptr );
	}
	return *this;
}

bool CVexString::Begins ( const char * sPrefix ) const
{
	// A null string begins with nothing, not even the empty prefix.
	return m_sValue && sPrefix && !strncmp ( m_sValue, sPrefix, strlen ( sPrefix ) );
}

bool CVexString::Ends ( const char * sSuffix ) const
{
	return m_sValue && sSuffix && View ().ends_with ( sSuffix );
}

CVexString & CVexString::SetSprintfVa ( const char * sFmt, va_list tArgs )
{
	char sBuffer[1025]; // one byte more than is kept, to cut between characters
	if ( vsnprintf ( sBuffer, sizeof ( sBuffer ), sFmt, tArgs ) < 0 )
		sBuffer[0] = '\0';
	sBuffer[vexCutLength ( sBuffer, 1023 )] = '\0';
	// Formatting ends before the old text is freed, so an argument may point into this very
	// string, as when an error text is wrapped in a longer one.
	return *this = sBuffer;
}

CVexString & CVexString::SetSprintf ( const char * sFmt, ... )
{
	va_list tArgs;
	va_start ( tArgs, sFmt );
	SetSprintfVa ( sFmt, tArgs );
	va_end ( tArgs );
	return *this;
}

void CVexString::SetBinary ( const char * pData, int iLength )
{
	if ( !pData || !iLength )
	{
		SafeFree ();
		m_sValue = EMPTY;
		return;
	}
	// a text that is long enough keeps its block; a value of many rows thus reuses its memory
	if ( Length () > iLength + SAFETY_GAP - 1 )
	{
		// For 3 new bytes the old text must have at least 8, which leaves room for the zeros too.
		// memmove is needed because the source may overlap the target.
		memmove ( m_sValue, pData, iLength );
		memset ( m_sValue + iLength, 0, SAFETY_GAP );
		return;
	}
	// Copied before SafeFree, since pData may point into the old block.
	char * sNew = new char[iLength + SAFETY_GAP];
	memcpy ( sNew, pData, iLength );
	memset ( sNew + iLength, 0, SAFETY_GAP );
	SafeFree ();
	m_sValue = sNew;
}

char * CVexString::Reserve ( int iLength )
{
	// The old text is gone from here on, so it can't be a source for what the caller writes.
	SafeFree ();
	m_sValue = new char[iLength + SAFETY_GAP]();
	return m_sValue;
}

void CVexString::ToLower ()
{
	if ( m_sValue )
		for ( char * p = m_sValue; *p; p++ )
			*p = char ( tolower ( (unsigned char)*p ) );
}

void CVexString::Trim ()
{
	if ( !m_sValue )
		return;
	const char * sStart = m_sValue;
	while ( *sStart && isspace ( (unsigned char)*sStart ) )
		sStart++;
	const char * sEnd = sStart + strlen ( sStart );
	while ( sStart < sEnd && isspace ( (unsigned char)sEnd[-1] ) )
		sEnd--;
	// Stops before the writes below, which would otherwise hit the shared empty text.
	if ( !*m_sValue )
		return;
	memmove ( m_sValue, sStart, sEnd - sStart );
	m_sValue[sEnd - sStart] = '\0';
}

char * CVexString::Leak ()
{
	if ( m_sValue != EMPTY )
		return std::exchange ( m_sValue, nullptr );
	// The caller will use delete[], which the shared text must never meet, so it gets a block of
	// its own. A null string yields null.
	m_sValue = nullptr;
	return new char[1]();
}

void CVexString::Adopt ( char * sBuffer )
{
	// The buffer must not be this string's current block, which is freed here.
	SafeFree ();
	m_sValue = sBuffer;
}

bool operator== ( const CVexString & a, const char * b )
{
	// strcmp can't take null, so a null side is settled by emptiness.
	if ( !a.cstr () || !b )
		return a.IsEmpty () && ( !b || !*b );
	return !strcmp ( a.cstr (), b );
}

bool operator== ( const CVexString & a, const CVexString & b )
{
	return a == b.cstr ();
}

bool operator<( const CVexString & a, const CVexString & b )
{
	// Two nulls give false, as sorting requires.
	if ( !a.cstr () || !b.cstr () )
		return !a.cstr () && b.cstr ();
	return strcmp ( a.cstr (), b.cstr () ) < 0;
}

CVexString vexFormat ( const char * sFmt, ... )
{
	va_list tArgs;
	va_start ( tArgs, sFmt );
	va_list tCopy;
	// Measuring uses up an argument list, so it runs on a copy and the original is left for
	// writing. "id=%d" with 42 measures 5, and Reserve makes 10 zeroed bytes, of which 6 are
	// written.
	va_copy ( tCopy, tArgs );
	int iLength = vsnprintf ( nullptr, 0, sFmt, tCopy );
	va_end ( tCopy );
	CVexString sResult ( "" );
	if ( iLength > 0 )
		vsnprintf ( sResult.Reserve ( iLength ), size_t ( iLength ) + 1, sFmt, tArgs );
	va_end ( tArgs );
	return sResult;
}

bool vexFail ( CVexString & sError, const char * sFmt, ... )
{
	va_list tArgs;
	va_start ( tArgs, sFmt );
	sError.SetSprintfVa ( sFmt, tArgs );
	va_end ( tArgs );
	return false;
}
