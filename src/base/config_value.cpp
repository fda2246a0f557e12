/*
 * Turns the texts of configuration values into numbers, copies and frees chains of values, and
 * answers typed lookups in a section. Integers and floats are converted when the value is made,
 * and GetInt and GetFloat hand them out; sizes are converted from the text at each call. A missing
 * key gives the caller's default. GetInt and GetFloat scan the text again to see where the number
 * ends, and report a bad end through WarnOnce.
 */
#include "base/config_value.h"

#include "base/format.h"
#include "base/locks.h"
#include "base/log.h"
#include "base/number_text.h"
#include "base/vector.h"

#include <climits>
#include <cstdlib>

// A null text gives zeros. With strtoull the 64-bit value covers the unsigned range too:
// 18446744073709551615 is kept as -1, which has the same bits.
CVexVariant::CVexVariant ( const char * sValue, int iOrdinal )
	: m_sValue ( sValue ), m_iValue ( sValue ? atoi ( sValue ) : 0 ),
	  m_i64Value ( sValue ? int64_t ( strtoull ( sValue, nullptr, 10 ) ) : 0 ),
	  m_fValue ( sValue ? float ( atof ( sValue ) ) : 0.0f ), m_iOrdinal ( iOrdinal )
{
}

CVexVariant & CVexVariant::operator= ( const CVexVariant & rhs )
{
	if ( this == &rhs )
		return *this;
	// one by one: a long chain must not need as deep a recursion
	CVexVariant * pTo = this;
	for ( const CVexVariant * pFrom = &rhs;; pTo = pTo->m_pNext.get () )
	{
		pTo->m_sValue = pFrom->m_sValue;
		pTo->m_iValue = pFrom->m_iValue;
		pTo->m_i64Value = pFrom->m_i64Value;
		pTo->m_fValue = pFrom->m_fValue;
		pTo->m_bInherited = pFrom->m_bInherited;
		pTo->m_iOrdinal = pFrom->m_iOrdinal;
		pFrom = pFrom->m_pNext.get ();
		// On the first round this frees the old chain of the target. The new link stays empty
		// until the next round fills it.
		pTo->m_pNext = pFrom ? std::make_unique<CVexVariant> () : nullptr;
		if ( !pFrom )
			return *this;
	}
}

// The tail is moved out before its owner is freed, so a link has nothing behind it when it goes.
CVexVariant::~CVexVariant ()
{
	// as above
	while ( m_pNext )
		m_pNext = std::move ( m_pNext->m_pNext );
}

/// A value that is no number counts as what it begins with, so "yes" is 0. Sections inherit values and are read more
/// than once; a user needs to hear of each only once.
static void WarnOnce ( const char * sKey, const char * sValue, const CVexString & sTaken )
{
	static CVexMutex tLock;
	static vex::Vector_T<CVexString> dTold;
	const CVexString sText = vexFormat ( "'%s = %s' is no number, taken as %s", sKey, sValue, sTaken.cstr () );
	// Looking and adding must happen under one lock, or two threads could both find the text
	// missing and warn twice.
	CVexScopedLock<CVexMutex> tHold ( tLock );
	if ( dTold.Contains ( sText ) )
		return;
	dTold.Add ( sText );
	vexWarning ( "%s", sText.cstr () );
}

int CVexConfigSection::GetInt ( const char * sKey, int iDefault ) const
{
	const CVexVariant * pValue = ( *this ) ( sKey );
	if ( !pValue )
		return iDefault;
	char * sEnd;
	// The number itself is dropped; just the place where it ends is needed.
	strtoll ( pValue->m_sValue.scstr (), &sEnd, 10 );
	if ( !vexEndsNumber ( sEnd ) )
		WarnOnce ( sKey, pValue->m_sValue.scstr (), vexFormat ( "%d", pValue->m_iValue ) );
	return pValue->m_iValue;
}

float CVexConfigSection::GetFloat ( const char * sKey, float fDefault ) const
{
	const CVexVariant * pValue = ( *this ) ( sKey );
	if ( !pValue )
		return fDefault;
	char * sEnd;
	strtod ( pValue->m_sValue.scstr (), &sEnd );
	if ( !vexEndsNumber ( sEnd ) )
		WarnOnce ( sKey, pValue->m_sValue.scstr (), vexFormat ( "%g", double ( pValue->m_fValue ) ) );
	return pValue->m_fValue;
}

const char * CVexConfigSection::GetStr ( const char * sKey, const char * sDefault ) const
{
	const CVexVariant * pValue = ( *this ) ( sKey );
	return pValue ? pValue->m_sValue.cstr () : sDefault;
}

int64_t CVexConfigSection::GetSize64 ( const char * sKey, int64_t iDefault ) const
{
	const CVexVariant * pValue = ( *this ) ( sKey );
	if ( !pValue )
	{
		vexLogDebug ( "'%s' - nothing specified, using default value %li", sKey, (long)iDefault );
		return iDefault;
	}
	char * pError = nullptr;
	int64_t iSize = vexGetSize64 ( pValue->m_sValue.cstr (), &pError, iDefault );
	if ( pError )
		vexWarning ( "'%s = %s' parse error '%s'", sKey, pValue->m_sValue.cstr (), pError );
	return iSize;
}

int CVexConfigSection::GetSize ( const char * sKey, int iDefault ) const
{
	int64_t iSize = GetSize64 ( sKey, iDefault );
	if ( iSize > INT_MAX )
	{
		vexWarning ( "'%s = %li' clamped to %d(INT_MAX)", sKey, (long)iSize, INT_MAX );
		iSize = INT_MAX;
	}
	return int ( iSize );
}

const CVexConfigSection * vexGetSection ( const CVexConfig & hConf, const char * sType )
{
	// Such a section is stored under the name of its type, so "indexer" is looked up within
	// "indexer".
	const CVexConfigType * pType = hConf ( sType );
	return pType ? ( *pType ) ( sType ) : nullptr;
}

int64_t vexGetSize64 ( const char * sValue, char ** ppErr, int64_t iDefault )
{
	if ( !sValue || !*sValue )
		return iDefault;
	char * pEnd;
	int64_t iValue = strtoll ( sValue, &pEnd, 10 );
	int iShift = 0;
	// Without digits pEnd stands on the first character, and a lone T would pass for a suffix; the
	// question mark sends it to the default instead.
	switch ( pEnd == sValue ? '?' : *pEnd )
	{
	case '\0': break;
	case 'k':
	case 'K': iShift = 10; break;
	case 'm':
	case 'M': iShift = 20; break;
	case 'g':
	case 'G': iShift = 30; break;
	case 't':
	case 'T': iShift = 40; break;
	default:
		if ( ppErr )
			*ppErr = pEnd;
		return iDefault;
	}
	// Shifted as unsigned, so that the bits of a negative number just move up: -2k gives -2048.
	return int64_t ( uint64_t ( iValue ) << iShift );
}
