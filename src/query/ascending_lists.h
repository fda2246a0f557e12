// Look-ups in ascending lists: the values of conditions, and those of documents.

#pragma once

#include "base/vector.h"

#include <cstring>

/// The values of a multi-value attribute; T is their type in the pool.
template <typename T> class MvaValues_T
{
public:
	/// From the length word; null for no list.
	explicit MvaValues_T ( const uint32_t * pList )
	{
		if ( pList )
			m_dWords = { pList + 1, *pList };
	}
	int64_t GetLength () const { return m_dWords.GetLength () / WORDS; }
	int64_t operator[] ( int64_t i ) const
	{
		T tValue;
		memcpy ( &tValue, m_dWords.Begin () + i * WORDS, sizeof ( T ) );
		return int64_t ( tValue );
	}

private:
	static constexpr int64_t WORDS = sizeof ( T ) / sizeof ( uint32_t );
	VecTraits_T<const uint32_t> m_dWords;
};

/// The number of values at the beginning for which the test is true; behind them it is so for none. No jump depends on
/// a value, as half of them would be guessed wrong: that takes longer than all the rest.
template <typename LIST, typename FN> int64_t vexCountFirst ( const LIST & dList, FN && fnTest )
{
	int64_t iFirst = 0;
	int64_t iLeft = dList.GetLength ();
	if ( !iLeft )
		return 0;
	for ( int64_t iHalf; ( iHalf = iLeft / 2 ); iLeft -= iHalf )
		iFirst = fnTest ( dList[iFirst + iHalf - 1] ) ? iFirst + iHalf : iFirst;
	return iFirst + fnTest ( dList[iFirst] );
}

template <typename LIST, typename T> bool vexHasValue ( const LIST & dList, T tValue )
{
	const int64_t iPlace = vexCountFirst ( dList, [=] ( T tListed ) { return tListed < tValue; } );
	return iPlace < dList.GetLength () && dList[iPlace] == tValue;
}

template <typename A, typename B> bool vexHaveCommonValue ( const A & dShort, const B & dLong )
{
	if ( dShort.GetLength () > dLong.GetLength () )
		return vexHaveCommonValue ( dLong, dShort );
	for ( int64_t i = 0; i < dShort.GetLength (); i++ )
		if ( vexHasValue ( dLong, dShort[i] ) )
			return true;
	return false;
}
