// Growing text that puts separators between its items by itself, and a collector of warnings and errors.
//
//   StringBuilder_c tList ( ", ", "[", "]" );
//   tList += "a";
//   tList += "b";
//   tList.FinishBlocks ();			// [a, b]
//
// Blocks nest. The texts of a block are referenced, not copied: string literals in practice.

#pragma once

#include "base/owned_string.h"
#include "base/vector.h"

#include <cstdarg>
#include <memory>

class StringBuilder_c
{
public:
	/// One open block: what stands before, between and after its items.
	class LazyComma_c;

	StringBuilder_c ();
	explicit StringBuilder_c ( const char * sComma, const char * sPrefix = nullptr, const char * sSuffix = nullptr );
	StringBuilder_c ( StringBuilder_c && rhs ) noexcept;
	StringBuilder_c & operator= ( StringBuilder_c && rhs ) noexcept;
	~StringBuilder_c ();

	LazyComma_c * StartBlock ( const char * sComma, const char * sPrefix = nullptr, const char * sSuffix = nullptr );
	/// A block without items leaves no trace when that is allowed, else its prefix and suffix.
	void FinishBlock ( bool bAllowEmpty = true );
	/// Closes blocks up to and including the given one; all of them for null.
	void FinishBlocks ( LazyComma_c * pBlock = nullptr, bool bAllowEmpty = true );
	/// The next item gets no separator.
	void SkipNextComma ();

	// Each of these adds one item. An empty text adds nothing, not even a separator.
	void AppendChars ( const char * sText, int iLength, char cQuote = '\0' );
	void AppendString ( const CVexString & sText, char cQuote = '\0' );
	StringBuilder_c & operator+= ( const char * sText );
	StringBuilder_c & operator<< ( VecTraits_T<char> dText );
	StringBuilder_c & operator<< ( const CVexString & sText );
	/// Formats with the C library.
	void Appendf ( const char * sFmt, ... ) __attribute__ ( ( format ( printf, 2, 3 ) ) );
	void vAppendf ( const char * sFmt, va_list tArgs );
	/// Formats with the engine's own printf.
	void Sprintf ( const char * sFmt, ... );
	void vSprintf ( const char * sFmt, va_list tArgs );
	/// "name": with the value to follow.
	void AppendName ( const char * sName );

	/// Text outside all separator logic.
	void AppendRawChars ( const char * sText );

	// For writers that fill the buffer themselves: make room, write at end(), then advance.
	void GrowEnough ( int iBytes )
	{
		if ( m_iUsed + iBytes >= m_iSize )
			Grow ( iBytes );
	}
	void Grow ( int iBytes );
	char * begin () const { return m_szBuffer; }
	char * end () const { return m_szBuffer + m_iUsed; }
	void operator++ () { *this += 1; }
	void operator+= ( int iBytes )
	{
		GrowEnough ( iBytes );
		m_iUsed += iBytes;
	}

	/// Never null.
	const char * cstr () const { return m_szBuffer ? m_szBuffer : CVexString::EMPTY; }
	int GetLength () const { return m_iUsed; }
	bool IsEmpty () const { return !m_iUsed; }

	/// Empties the text and drops every block.
	void Clear ();
	/// The caller gets the buffer and frees it with delete[]; null when none was ever needed.
	char * Leak ();
	void MoveTo ( CVexString & sResult );

private:
	char * m_szBuffer = nullptr;
	int m_iSize = 0;
	int m_iUsed = 0;
	std::unique_ptr<LazyComma_c> m_pBlocks;

	void InitBuffer ();
	void NewBuffer ();
	std::string_view TakeComma ();
	void AppendRaw ( std::string_view sText );
};

/// A block for as long as it lives.
class ScopedComma_c
{
public:
	ScopedComma_c (
		StringBuilder_c & tOwner, const char * sComma, const char * sPrefix = nullptr, const char * sSuffix = nullptr )
		: m_tOwner ( tOwner ), m_pBlock ( tOwner.StartBlock ( sComma, sPrefix, sSuffix ) )
	{
	}
	~ScopedComma_c () { m_tOwner.FinishBlocks ( m_pBlock ); }
	ScopedComma_c ( const ScopedComma_c & ) = delete;
	ScopedComma_c & operator= ( const ScopedComma_c & ) = delete;

private:
	StringBuilder_c & m_tOwner;
	StringBuilder_c::LazyComma_c * m_pBlock;
};

/// Collects warnings and errors in a common layout.
class Warner_c
{
public:
	explicit Warner_c (
		const char * sDelimiter = nullptr, const char * sPrefix = nullptr, const char * sSuffix = nullptr );

	/// Format with the engine's own printf.
	void Err ( const char * sFmt, ... );
	void Warn ( const char * sFmt, ... );
	void Err ( const CVexString & sMessage ) { m_sErrors << sMessage; }
	void Warn ( const CVexString & sMessage ) { m_sWarnings << sMessage; }

	const char * sError () const { return m_sErrors.cstr (); }
	const char * sWarning () const { return m_sWarnings.cstr (); }

	void Clear ();
	/// Both texts of the other become warnings here.
	void AddStringsFrom ( const Warner_c & tOther );
	void MoveErrorsTo ( CVexString & sResult );
	void MoveWarningsTo ( CVexString & sResult );
	/// "ERRORS: ...; WARNINGS: ...", without the part that is empty.
	void MoveAllTo ( CVexString & sResult );

private:
	StringBuilder_c m_sWarnings;
	StringBuilder_c m_sErrors;
	const char * m_szDelimiter;
	const char * m_szPrefix;
	const char * m_szSuffix;
};

/// What follows the last slash or backslash of a path; null for an empty one.
const char * GetBaseName ( const CVexString & sPath );
