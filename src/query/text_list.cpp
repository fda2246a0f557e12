/*
 * Keeps a sorted copy of the texts and finds one by halving. The constructor sorts by Compare()
 * and Has() searches by it, so a change of that order affects both alike.
 */
#include "query/text_list.h"

#include <algorithm>

static const uint8_t * Bytes ( const std::string & sText )
{
	return reinterpret_cast<const uint8_t *> ( sText.c_str () );
}

TextList_c::TextList_c ( const std::vector<CVexString> & dTexts, VexStringCmp_fn fnCollation )
	: m_fnCollation ( fnCollation ), m_bByLength ( fnCollation != vexCollateUtf8GeneralCI )
{
	for ( const CVexString & sText : dTexts )
		m_dTexts.emplace_back ( sText.View () );
	std::sort ( m_dTexts.begin (), m_dTexts.end (),
		[this] ( const std::string & a, const std::string & b )
		{ return Compare ( a, Bytes ( b ), int ( b.size () ) ) < 0; } );
}

int TextList_c::Compare ( const std::string & sText, const uint8_t * pOther, int iLength ) const
{
	const int iOwn = int ( sText.size () );
	// The length decides first: "b" stands before "aa", as 1 - 2 is negative. The collation is
	// asked only about texts of one length.
	if ( m_bByLength && iOwn != iLength )
		return iOwn - iLength;
	return m_fnCollation ( Bytes ( sText ), pOther, StringSource_e::PLAIN, iOwn, iLength );
}

bool TextList_c::Has ( const uint8_t * pText, int iLength ) const
{
	// A listed text can only be at uFrom or behind it, and before uTo. An empty list skips the
	// loop.
	size_t uFrom = 0;
	for ( size_t uTo = m_dTexts.size (); uFrom < uTo; )
	{
		const size_t uMid = ( uFrom + uTo ) / 2;
		const int iOrder = Compare ( m_dTexts[uMid], pText, iLength );
		if ( !iOrder )
			return true;
		if ( iOrder < 0 )
			uFrom = uMid + 1;
		else
			uTo = uMid;
	}
	return false;
}
