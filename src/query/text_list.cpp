#include "query/text_list.h"

#include <algorithm>

static const uint8_t * Bytes ( const CVexString & sText )
{
	return reinterpret_cast<const uint8_t *> ( sText.scstr () );
}

TextList_c::TextList_c ( std::vector<CVexString> dTexts, VexStringCmp_fn fnCollation )
	: m_fnCollation ( fnCollation ), m_bByLength ( fnCollation != vexCollateUtf8GeneralCI ),
	  m_dTexts ( std::move ( dTexts ) )
{
	std::sort ( m_dTexts.begin (), m_dTexts.end (),
		[this] ( const CVexString & a, const CVexString & b ) { return Compare ( a, Bytes ( b ), b.Length () ) < 0; } );
}

int TextList_c::Compare ( const CVexString & sText, const uint8_t * pOther, int iLength ) const
{
	if ( m_bByLength && sText.Length () != iLength )
		return sText.Length () - iLength;
	return m_fnCollation ( Bytes ( sText ), pOther, StringSource_e::PLAIN, sText.Length (), iLength );
}

bool TextList_c::Has ( const uint8_t * pText, int iLength ) const
{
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
