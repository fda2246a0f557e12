#include "index/attr_update.h"

void vexGetUpdateList ( EVexAttr eColumn, const uint32_t * pValue, vex::Vector_T<uint32_t> & dList )
{
	const int iValues = int ( *pValue++ / 2 );
	dList.Resize ( 0 );
	if ( eColumn == VEX_ATTR_UINT32SET )
	{
		for ( int i = 0; i < iValues; i++ )
			dList.Add ( pValue[2 * i] );
		dList.Uniq ();
		return;
	}
	vex::Vector_T<int64_t> dWide;
	for ( int i = 0; i < iValues; i++ )
		dWide.Add ( vexGetWideValue ( pValue + 2 * i ) );
	dWide.Uniq ();
	for ( int64_t iValue : dWide )
	{
		dList.Add ( uint32_t ( iValue ) );
		dList.Add ( uint32_t ( uint64_t ( iValue ) >> 32 ) );
	}
}
