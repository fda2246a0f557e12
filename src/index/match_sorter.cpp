/*
 * Reads and compares the sort keys of matches, and keeps a sorter's order in step with its schema.
 * SetState() takes a copy of the order, then works out where its keys lie and notes the time.
 * SetSchema() moves the locators to the new schema, after which the places are worked out again,
 * since the old ones would point at wrong words.
 */
#include "index/match_sorter.h"

#include "index/expression.h"
#include "index/packed_attrs.h"

#include <charconv>
#include <ctime>

// These stand here because the header only declares IVexExpr, to which the state holds counted
// pointers.
CVexMatchComparatorState::CVexMatchComparatorState () = default;
CVexMatchComparatorState::CVexMatchComparatorState ( const CVexMatchComparatorState & rhs ) = default;
CVexMatchComparatorState & CVexMatchComparatorState::operator= ( const CVexMatchComparatorState & rhs ) = default;
CVexMatchComparatorState::~CVexMatchComparatorState () = default;

void CVexMatchComparatorState::PlaceKeys ()
{
	for ( int i = 0; i < MAX_ATTRS; i++ )
	{
		const CVexAttrLocator & tLoc = m_tLocator[i];
		m_dPlaces[i] = KeyPlace_t ();
		// Values outside the rows and those narrower than a word are left to the locator.
		if ( tLoc.m_iBitOffset < 0 || tLoc.m_iBitCount < 32 )
			continue;
		// A 64-bit value at bit 96 gets word 3 and is wide. Such values must begin at a whole
		// word.
		m_dPlaces[i] = { tLoc.m_iBitOffset / 32, tLoc.m_iBitCount == 64, tLoc.m_bDynamic };
	}
}

int CVexMatchComparatorState::CmpStrings ( const CVexMatch & a, const CVexMatch & b, int iKey ) const
{
	const uint8_t * aText = reinterpret_cast<const uint8_t *> ( a.GetAttr ( m_tLocator[iKey] ) );
	const uint8_t * bText = reinterpret_cast<const uint8_t *> ( b.GetAttr ( m_tLocator[iKey] ) );
	// Null is an empty string: it goes before any other, and two of them are equal.
	if ( !aText || !bText )
		return int ( aText != nullptr ) - int ( bText != nullptr );
	return m_fnStrCmp (
		aText, bText, m_eKeypart[iKey] == VEX_KEYPART_STRING ? StringSource_e::STATIC : StringSource_e::PACKED, 0, 0 );
}

int64_t CVexMatchComparatorState::ConvertKey ( const CVexMatch & tMatch, int iKey ) const
{
	if ( m_eKeypart[iKey] == VEX_KEYPART_FLOAT )
		return vexFloatToInt64 ( GetFloatKey ( tMatch, iKey ) );
	if ( m_eKeypart[iKey] == VEX_KEYPART_NONE )
		return 0;
	// All other kinds are taken for a string's address, so id and weight keys must not come here.
	const uint8_t * pPacked = reinterpret_cast<const uint8_t *> ( GetKey ( tMatch, iKey ) );
	if ( !pPacked )
		return 0;
	const uint8_t * pText;
	const int iLength = m_eKeypart[iKey] == VEX_KEYPART_STRING ? vexUnpackStr ( pPacked, &pText )
															   : vexUnpackPtrAttr ( pPacked, &pText );
	const char * sText = reinterpret_cast<const char *> ( pText );
	int64_t iNumber = 0;
	// "12abc" gives 12. "abc", " 12" and numbers beyond 64 bits leave the 0.
	std::from_chars ( sText, sText + iLength, iNumber );
	return iNumber;
}

void CVexMatchComparatorState::FixupLocators (
	const IVexSchema * pOldSchema, const IVexSchema * pNewSchema, bool bRemapKeyparts )
{
	for ( int i = 0; i < MAX_ATTRS; i++ )
	{
		vexFixupLocator ( m_tLocator[i], pOldSchema, pNewSchema );
		if ( bRemapKeyparts && m_eKeypart[i] == VEX_KEYPART_STRING )
			m_eKeypart[i] = VEX_KEYPART_STRINGPTR;
	}
	PlaceKeys ();
}

bool CVexMatchComparatorState::UsesStringKeys () const
{
	for ( int i = 0; i < MAX_ATTRS; i++ )
		if ( m_eKeypart[i] == VEX_KEYPART_STRING || m_eKeypart[i] == VEX_KEYPART_STRINGPTR ||
			 !m_tSubKeys[i].m_sKey.IsEmpty () )
			return true;
	return false;
}

IVexMatchSorter::~IVexMatchSorter ()
{
	delete m_pSchema;
}

void IVexMatchSorter::SetState ( const CVexMatchComparatorState & tState )
{
	m_tState = tState;
	m_tState.PlaceKeys ();
	m_tState.m_iNow = uint32_t ( time ( nullptr ) );
}

void IVexMatchSorter::SetSchema ( IVexSchema * pSchema, bool bRemapCmp )
{
	// This needs both schemas, so it comes before the pointer changes.
	m_tState.FixupLocators ( m_pSchema, pSchema, bRemapCmp );
	m_pSchema = pSchema;
}
