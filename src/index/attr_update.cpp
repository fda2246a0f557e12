/*
 * Takes pieces out of an update's pool: one function copies a single document's row into an update
 * of its own, the other turns a list value into the sorted words that a column stores.
 */
#include "index/attr_update.h"

CVexAttrUpdate vexGetOneOfUpdate ( const CVexAttrUpdate & tAll, int iDoc )
{
	CVexAttrUpdate tOne;
	if ( iDoc < 0 || iDoc >= tAll.m_dDocids.GetLength () )
		return tOne;
	tOne.m_dAttributes = tAll.m_dAttributes;
	tOne.m_dTypes = tAll.m_dTypes;
	tOne.m_dDocids.Add ( tAll.m_dDocids[iDoc] );
	tOne.m_dRows.Add ( tAll.m_dRows[iDoc] );
	tOne.m_dRowOffset.Add ( 0 );
	// Rows have no stored length, so the types are walked to find the end: a 32-bit number, a
	// bigint and a list of two values take 1 + 2 + 5 = 8 words.
	const uint32_t * pValues = tAll.m_dPool.Begin () + tAll.m_dRowOffset[iDoc];
	const uint32_t * pEnd = pValues;
	for ( EVexAttr eValue : tAll.m_dTypes )
		pEnd += vexGetUpdateWidth ( eValue, pEnd );
	tOne.m_dPool.Append ( { pValues, pEnd - pValues } );
	tOne.m_bIgnoreNonexistent = tAll.m_bIgnoreNonexistent;
	tOne.m_bStrict = tAll.m_bStrict;
	tOne.m_bRepeated = tAll.m_bRepeated;
	return tOne;
}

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
	// Whole values are sorted before they are split, as sorting single words would tear the halves
	// apart.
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
