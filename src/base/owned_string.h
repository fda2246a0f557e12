// The engine's owning text. It is null, the shared empty text, or a heap block of the text and five zero bytes: parsers
// rely on the zeros behind the terminator.

#pragma once

#include <cstdarg>
#include <cstring>
#include <string_view>
#include <utility>

class CVexString
{
public:
	/// The shared empty text; never freed. Zero bytes follow it too.
	static char EMPTY[];
	/// Zero bytes behind every owned text, its terminator among them.
	static constexpr int SAFETY_GAP = 5;

	CVexString () = default;
	/// Null gives null and "" the shared empty text.
	CVexString ( const char * sText ) { Assign ( sText ); }
	/// A view without data gives null.
	explicit CVexString ( std::string_view sText ) { Assign ( sText ); }
	CVexString ( const CVexString & rhs ) { Assign ( rhs.m_sValue ); }
	CVexString ( CVexString && rhs ) noexcept : m_sValue ( std::exchange ( rhs.m_sValue, nullptr ) ) {}
	~CVexString () { SafeFree (); }

	CVexString & operator= ( const CVexString & rhs );
	CVexString & operator= ( const char * sText ) { return *this = CVexString ( sText ); }
	CVexString & operator= ( CVexString && rhs ) noexcept;

	/// Null for a null string; scstr() never returns null.
	const char * cstr () const { return m_sValue; }
	const char * scstr () const { return m_sValue ? m_sValue : EMPTY; }
	std::string_view View () const { return m_sValue ? std::string_view ( m_sValue ) : std::string_view (); }

	int Length () const { return m_sValue ? (int)strlen ( m_sValue ) : 0; }
	bool IsEmpty () const { return !m_sValue || !*m_sValue; }
	bool Begins ( const char * sPrefix ) const;
	bool Ends ( const char * sSuffix ) const;

	/// For messages: the C library's format, cut to 1023 characters. Paths, SQL and commands come from vexFormat().
	CVexString & SetSprintf ( const char * sFmt, ... ) __attribute__ ( ( format ( printf, 2, 3 ) ) );
	CVexString & SetSprintfVa ( const char * sFmt, va_list tArgs );
	/// Takes bytes that may hold zeros. The source may lie in this very string.
	void SetBinary ( const char * pData, int iLength );
	/// A text of iLength zero bytes, to be written through the result.
	char * Reserve ( int iLength );

	void ToLower ();
	void Trim ();

	void SafeFree ();
	/// The caller gets the buffer and frees it with delete[].
	char * Leak ();
	/// Takes over a buffer that ends in SAFETY_GAP zero bytes and was made with new[].
	void Adopt ( char * sBuffer );
	void Swap ( CVexString & rhs ) noexcept { std::swap ( m_sValue, rhs.m_sValue ); }

private:
	char * m_sValue = nullptr;

	void Assign ( const char * sText );
	void Assign ( std::string_view sText );
};

/// Null and the empty text are equal, yet null sorts before the empty text.
bool operator== ( const CVexString & a, const CVexString & b );
bool operator== ( const CVexString & a, const char * b );
bool operator<( const CVexString & a, const CVexString & b );

/// Formats with the C library at any length.
CVexString vexFormat ( const char * sFmt, ... ) __attribute__ ( ( format ( printf, 1, 2 ) ) );

/// Sets an error text and returns false, so that a failing step reads: return vexFail ( sError, "...", ... );
bool vexFail ( CVexString & sError, const char * sFmt, ... ) __attribute__ ( ( format ( printf, 2, 3 ) ) );
