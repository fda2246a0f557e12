/*
 * Builds text in a growing buffer and puts delimiters, prefixes and suffixes around items by
 * itself. Open blocks form a chain from the innermost outwards, and a block writes nothing until
 * its first item comes. The appending methods ask TakeComma() for what is due and then write
 * through AppendRaw() or a formatter. Warner_c keeps two such builders, for warnings and errors,
 * and joins them on request.
 */
#include "base/string_builder.h"

#include "base/format.h"

#include <algorithm>
#include <cstdio>

static constexpr int FIRST_BUFFER = 256;
static constexpr int GROWTH_RESERVE = 64;

// A string_view must not be made from a null pointer, so null becomes an empty text.
static std::string_view View ( const char * sText )
{
	return sText ? sText : "";
}

// One open block, which owns the block around it. The builder is passed to RawComma() instead of
// being stored, so blocks can move to another builder along with the text.
class StringBuilder_c::LazyComma_c
{
public:
	std::unique_ptr<LazyComma_c> m_pPrev;
	bool m_bStarted = false;
	bool m_bSkipNext = false;

	LazyComma_c ( std::unique_ptr<LazyComma_c> pPrev, const char * sComma, const char * sPrefix, const char * sSuffix )
		: m_pPrev ( std::move ( pPrev ) ), m_sComma ( View ( sComma ) ), m_sPrefix ( View ( sPrefix ) ),
		  m_sSuffix ( View ( sSuffix ) )
	{
	}

	/// What stands before the next item. The first item also brings what the enclosing blocks still owe.
	std::string_view RawComma ( StringBuilder_c & tOwner )
	{
		// This comes before the start check: a skip leaves a block that has not started as it is,
		// with its prefix still due.
		if ( std::exchange ( m_bSkipNext, false ) )
			return "";
		if ( std::exchange ( m_bStarted, true ) )
			return m_sComma;
		// The recursion writes the outermost text first. With "(" around "[" the first inner item
		// gets "([", and the caller writes the "[" that is returned here.
		if ( m_pPrev )
			tOwner.AppendRaw ( m_pPrev->RawComma ( tOwner ) );
		return m_sPrefix;
	}
	std::string_view Suffix () const { return m_sSuffix; }

private:
	// These are views, so the strings given to StartBlock() must outlive the block.
	std::string_view m_sComma;
	std::string_view m_sPrefix;
	std::string_view m_sSuffix;
};

// Defined here because destroying the chain of blocks needs the complete LazyComma_c.
StringBuilder_c::StringBuilder_c () = default;

StringBuilder_c::StringBuilder_c ( const char * sComma, const char * sPrefix, const char * sSuffix )
{
	if ( sComma || sPrefix || sSuffix )
		StartBlock ( sComma, sPrefix, sSuffix );
}

StringBuilder_c::StringBuilder_c ( StringBuilder_c && rhs ) noexcept
{
	*this = std::move ( rhs );
}

StringBuilder_c & StringBuilder_c::operator= ( StringBuilder_c && rhs ) noexcept
{
	if ( this == &rhs )
		return *this;
	delete[] m_szBuffer;
	m_szBuffer = std::exchange ( rhs.m_szBuffer, nullptr );
	m_iSize = std::exchange ( rhs.m_iSize, 0 );
	m_iUsed = std::exchange ( rhs.m_iUsed, 0 );
	m_pBlocks = std::move ( rhs.m_pBlocks );
	return *this;
}

StringBuilder_c::~StringBuilder_c ()
{
	delete[] m_szBuffer;
}

StringBuilder_c::LazyComma_c * StringBuilder_c::StartBlock (
	const char * sComma, const char * sPrefix, const char * sSuffix )
{
	m_pBlocks = std::make_unique<LazyComma_c> ( std::move ( m_pBlocks ), sComma, sPrefix, sSuffix );
	return m_pBlocks.get ();
}

// With bAllowEmpty a block without items leaves no trace, and the enclosing block owes its
// delimiter still. Otherwise the prefix is forced out first, so that an empty block can give "[]".
void StringBuilder_c::FinishBlock ( bool bAllowEmpty )
{
	if ( !m_pBlocks )
		return;
	if ( !bAllowEmpty && !m_pBlocks->m_bStarted )
		AppendRaw ( TakeComma () );
	if ( m_pBlocks->m_bStarted )
		AppendRaw ( m_pBlocks->Suffix () );
	// The move releases the outer block before the finished one is deleted, so the rest of the
	// chain survives.
	m_pBlocks = std::move ( m_pBlocks->m_pPrev );
}

// Closes blocks from the innermost up to and including pBlock. A pointer that is not in the chain,
// null for one, closes them all.
void StringBuilder_c::FinishBlocks ( LazyComma_c * pBlock, bool bAllowEmpty )
{
	while ( m_pBlocks )
	{
		// Compared beforehand, because FinishBlock() deletes the block.
		bool bLast = m_pBlocks.get () == pBlock;
		FinishBlock ( bAllowEmpty );
		if ( bLast )
			break;
	}
}

void StringBuilder_c::SkipNextComma ()
{
	if ( m_pBlocks )
		m_pBlocks->m_bSkipNext = true;
}

std::string_view StringBuilder_c::TakeComma ()
{
	return m_pBlocks ? m_pBlocks->RawComma ( *this ) : "";
}

void StringBuilder_c::AppendRaw ( std::string_view sText )
{
	int iLength = int ( sText.size () );
	// The extra byte is for the closing zero, which m_iUsed does not count.
	GrowEnough ( iLength + 1 );
	if ( iLength )
		memcpy ( end (), sText.data (), iLength );
	m_iUsed += iLength;
	*end () = '\0';
}

void StringBuilder_c::AppendRawChars ( const char * sText )
{
	AppendRaw ( View ( sText ) );
}

void StringBuilder_c::AppendChars ( const char * sText, int iLength, char cQuote )
{
	// An empty text is no item: it takes no delimiter and gets no quotes.
	if ( !iLength )
		return;
	AppendRaw ( TakeComma () );
	// A cQuote of 0 makes an empty view, and both quotes vanish.
	std::string_view sQuote ( &cQuote, cQuote ? 1 : 0 );
	AppendRaw ( sQuote );
	AppendRaw ( { sText, size_t ( iLength ) } );
	AppendRaw ( sQuote );
}

void StringBuilder_c::AppendString ( const CVexString & sText, char cQuote )
{
	AppendChars ( sText.cstr (), sText.Length (), cQuote );
}

StringBuilder_c & StringBuilder_c::operator+= ( const char * sText )
{
	AppendChars ( sText, int ( View ( sText ).size () ) );
	return *this;
}

StringBuilder_c & StringBuilder_c::operator<< ( VecTraits_T<char> dText )
{
	AppendChars ( dText.Begin (), int ( dText.GetLength () ) );
	return *this;
}

StringBuilder_c & StringBuilder_c::operator<< ( const CVexString & sText )
{
	AppendString ( sText );
	return *this;
}

void StringBuilder_c::AppendName ( const char * sName )
{
	if ( !sName || !*sName )
		return;
	AppendChars ( sName, int ( strlen ( sName ) ), '"' );
	AppendRaw ( ":" );
	// The value belongs to the name, so no delimiter may come between them. If the value is a
	// block, its first item uses up this skip through the chain, as in "a":[1.
	SkipNextComma ();
}

void StringBuilder_c::Appendf ( const char * sFmt, ... )
{
	va_list tArgs;
	va_start ( tArgs, sFmt );
	vAppendf ( sFmt, tArgs );
	va_end ( tArgs );
}

void StringBuilder_c::vAppendf ( const char * sFmt, va_list tArgs )
{
	if ( !m_szBuffer )
		InitBuffer ();
	AppendRaw ( TakeComma () );
	va_list tCopy;
	// The first attempt consumes its argument list, and a second one may be needed after growing.
	va_copy ( tCopy, tArgs );
	int iLength = vsnprintf ( end (), m_iSize - m_iUsed, sFmt, tCopy );
	va_end ( tCopy );
	// The returned length leaves out the closing zero: with 6 bytes left, a text of 6 is already
	// cut short and has to be written again.
	if ( iLength >= m_iSize - m_iUsed )
	{
		Grow ( iLength + 1 );
		iLength = vsnprintf ( end (), m_iSize - m_iUsed, sFmt, tArgs );
	}
	// A formatting error gives a negative length and counts as no text; the zero below then cuts
	// off whatever was written.
	m_iUsed += std::max ( iLength, 0 );
	*end () = '\0';
}

void StringBuilder_c::Sprintf ( const char * sFmt, ... )
{
	va_list tArgs;
	va_start ( tArgs, sFmt );
	vSprintf ( sFmt, tArgs );
	va_end ( tArgs );
}

void StringBuilder_c::vSprintf ( const char * sFmt, va_list tArgs )
{
	if ( !m_szBuffer )
		InitBuffer ();
	AppendRaw ( TakeComma () );
	vex::vSprintf ( *this, sFmt, tArgs );
}

// Makes room for iBytes more. With 250 of 256 bytes used, 7 more give max ( 321, 384 ) = 384,
// while 1000 more give 1314.
void StringBuilder_c::Grow ( int iBytes )
{
	// growing by what is needed alone would copy a long text once for each item
	int iSize = std::max ( m_iUsed + iBytes + GROWTH_RESERVE, m_iSize + m_iSize / 2 );
	char * szNew = new char[iSize];
	if ( m_iUsed )
		memcpy ( szNew, m_szBuffer, m_iUsed );
	szNew[m_iUsed] = '\0';
	delete[] std::exchange ( m_szBuffer, szNew );
	m_iSize = iSize;
}

void StringBuilder_c::InitBuffer ()
{
	m_szBuffer = new char[FIRST_BUFFER];
	m_iSize = FIRST_BUFFER;
	m_szBuffer[m_iUsed] = '\0';
}

// The old buffer is not deleted here, so it must have a new owner already, as in Leak().
void StringBuilder_c::NewBuffer ()
{
	// Reset first, since InitBuffer() writes its zero at m_iUsed, which may lie beyond the new,
	// smaller buffer.
	m_iUsed = 0;
	InitBuffer ();
	Clear ();
}

void StringBuilder_c::Clear ()
{
	m_iUsed = 0;
	if ( m_szBuffer )
		*m_szBuffer = '\0';
	m_pBlocks.reset ();
}

// Hands the buffer to the caller, who must release it with delete[]. It is null if nothing was
// ever allocated. Open blocks are dropped without their suffixes.
char * StringBuilder_c::Leak ()
{
	char * szResult = m_szBuffer;
	NewBuffer ();
	return szResult;
}

void StringBuilder_c::MoveTo ( CVexString & sResult )
{
	if ( m_szBuffer )
	{
		// The string that adopts the buffer gets SAFETY_GAP zero bytes behind its text, so they
		// must be there before the buffer is given away.
		GrowEnough ( CVexString::SAFETY_GAP );
		memset ( end (), 0, CVexString::SAFETY_GAP );
	}
	sResult.Adopt ( Leak () );
}

Warner_c::Warner_c ( const char * sDelimiter, const char * sPrefix, const char * sSuffix )
	: m_sWarnings ( sDelimiter, sPrefix, sSuffix ), m_sErrors ( sDelimiter, sPrefix, sSuffix ),
	  m_szDelimiter ( sDelimiter ), m_szPrefix ( sPrefix ), m_szSuffix ( sSuffix )
{
}

void Warner_c::Err ( const char * sFmt, ... )
{
	va_list tArgs;
	va_start ( tArgs, sFmt );
	m_sErrors.vSprintf ( sFmt, tArgs );
	va_end ( tArgs );
}

void Warner_c::Warn ( const char * sFmt, ... )
{
	va_list tArgs;
	va_start ( tArgs, sFmt );
	m_sWarnings.vSprintf ( sFmt, tArgs );
	va_end ( tArgs );
}

void Warner_c::Clear ()
{
	for ( StringBuilder_c * pBuilder : { &m_sWarnings, &m_sErrors } )
	{
		pBuilder->Clear ();
		// Clearing a builder drops its blocks too, so the one from the constructor is opened
		// again, under the same condition.
		if ( m_szDelimiter || m_szPrefix || m_szSuffix )
			pBuilder->StartBlock ( m_szDelimiter, m_szPrefix, m_szSuffix );
	}
}

// Errors of the other one arrive here as warnings. Each non-empty text counts as a single item.
void Warner_c::AddStringsFrom ( const Warner_c & tOther )
{
	m_sWarnings += tOther.sWarning ();
	m_sWarnings += tOther.sError ();
}

void Warner_c::MoveErrorsTo ( CVexString & sResult )
{
	// MoveTo() drops open blocks, so they are closed first to get their suffixes written.
	m_sErrors.FinishBlocks ();
	m_sErrors.MoveTo ( sResult );
}

void Warner_c::MoveWarningsTo ( CVexString & sResult )
{
	m_sWarnings.FinishBlocks ();
	m_sWarnings.MoveTo ( sResult );
}

void Warner_c::MoveAllTo ( CVexString & sResult )
{
	m_sErrors.FinishBlocks ();
	m_sWarnings.FinishBlocks ();
	// Each part is a block within the "; " block. Without prefix and suffix, an error a and a
	// warning b give "ERRORS: a; WARNINGS: b".
	StringBuilder_c tAll ( "; ", m_szPrefix, m_szSuffix );
	{
		ScopedComma_c tErrors ( tAll, nullptr, "ERRORS: " );
		tAll += sError ();
	}
	{
		ScopedComma_c tWarnings ( tAll, nullptr, "WARNINGS: " );
		tAll += sWarning ();
	}
	tAll.FinishBlocks ();
	tAll.MoveTo ( sResult );
	Clear ();
}

// The result points into sPath and is valid only as long as its text. An empty path gives null,
// but one that ends in a separator gives an empty name.
const char * GetBaseName ( const CVexString & sPath )
{
	if ( sPath.IsEmpty () )
		return nullptr;
	const char * sName = sPath.cstr ();
	for ( const char * p = sName; *p; p++ )
		if ( *p == '/' || *p == '\\' )
			sName = p + 1;
	return sName;
}
