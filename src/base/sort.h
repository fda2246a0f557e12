// In-place sorting and searching with a defined result: vexSort() is not stable, yet the order in which it leaves equal
// elements is fixed, and it shows in word lists that users keep.
//
// Searches sort matches by values that others update meanwhile. So what a comparator with members finds through these
// may change: the elements end up in some order then, and all of them are there.

#pragma once

#include <algorithm>
#include <bit>
#include <cstdint>
#include <memory>
#include <type_traits>
#include <utility>

/// The bit length of a value: 0 for 0, 1 for 1, 8 for 255.
constexpr int vexLog2 ( uint64_t uValue )
{
	return 64 - std::countl_zero ( uValue );
}

template <typename T> struct VexLess_T
{
	bool IsLess ( const T & a, const T & b ) const { return a < b; }
};

template <typename T> struct VexGreater_T
{
	bool IsLess ( const T & a, const T & b ) const { return b < a; }
};

/// Compares through a data member: VexMemberFunctor_T ( &Entry_t::m_uHits ).
template <typename T, typename MEMBER> struct VexMemberFunctor_T
{
	MEMBER T::*m_pMember;

	explicit VexMemberFunctor_T ( MEMBER T::*pMember ) : m_pMember ( pMember ) {}
	bool IsLess ( const T & a, const T & b ) const { return a.*m_pMember < b.*m_pMember; }
};

template <typename T> struct VexIdentityFunctor_T
{
	const T & operator() ( const T & tValue ) const { return tValue; }
};

/// How the sort reaches its elements. Rows whose width is known only at run time bring an accessor of their own, with
/// the same operations over their pointer type.
template <typename T> struct VexAccessor_T
{
	using Key_t = T;

	const T & Key ( const T * pElement ) const { return *pElement; }
	void CopyKey ( Key_t & tKey, const T * pElement ) const { tKey = *pElement; }
	void Swap ( T * a, T * b ) const { std::swap ( *a, *b ); }
	T * Add ( T * pElement, int64_t iOffset ) const { return pElement + iOffset; }
	int64_t Sub ( const T * b, const T * a ) const { return b - a; }
};

/// Moves the node iStart down in the heap of the elements 0 to iEnd, both inclusive.
template <typename T, typename COMP, typename ACC>
void vexSiftDown ( T * pData, int64_t iStart, int64_t iEnd, const COMP & tComp, const ACC & tAcc )
{
	int64_t iRoot = iStart;
	while ( iRoot * 2 + 1 <= iEnd )
	{
		int64_t iChild = iRoot * 2 + 1;
		if ( iChild + 1 <= iEnd &&
			 tComp.IsLess ( tAcc.Key ( tAcc.Add ( pData, iChild ) ), tAcc.Key ( tAcc.Add ( pData, iChild + 1 ) ) ) )
			iChild++;
		if ( tComp.IsLess ( tAcc.Key ( tAcc.Add ( pData, iChild ) ), tAcc.Key ( tAcc.Add ( pData, iRoot ) ) ) )
			return;
		tAcc.Swap ( tAcc.Add ( pData, iRoot ), tAcc.Add ( pData, iChild ) );
		iRoot = iChild;
	}
}

template <typename T, typename COMP, typename ACC>
void vexHeapSort ( T * pData, int64_t iCount, const COMP & tComp, const ACC & tAcc )
{
	for ( int64_t iRoot = ( iCount - 2 ) / 2; iRoot >= 0; iRoot-- )
		vexSiftDown ( pData, iRoot, iCount - 1, tComp, tAcc );
	for ( int64_t iLast = iCount - 1; iLast > 0; iLast-- )
	{
		tAcc.Swap ( pData, tAcc.Add ( pData, iLast ) );
		vexSiftDown ( pData, 0, iLast - 1, tComp, tAcc );
	}
}

namespace vex::detail
{
/// Sorts the elements a to b, both inclusive. An element passes its equal left neighbours, which reverses them.
template <typename T, typename COMP, typename ACC>
void InsertionSort ( T * a, T * b, const COMP & tComp, const ACC & tAcc )
{
	if constexpr ( std::is_same_v<ACC, VexAccessor_T<T>> )
	{
		for ( T * pElement = a + 1; pElement <= b; pElement++ )
		{
			if ( tComp.IsLess ( pElement[-1], *pElement ) )
				continue;
			T tMoved = std::move ( *pElement );
			T * pHole = pElement;
			do
			{
				*pHole = std::move ( pHole[-1] );
				pHole--;
			} while ( pHole > a && !tComp.IsLess ( pHole[-1], tMoved ) );
			*pHole = std::move ( tMoved );
		}
	}
	else
	{
		int64_t iCount = tAcc.Sub ( b, a ) + 1;
		for ( int64_t i = 1; i < iCount; i++ )
			for ( int64_t j = i; j > 0; j-- )
			{
				T * pLeft = tAcc.Add ( a, j - 1 );
				T * pRight = tAcc.Add ( a, j );
				if ( tComp.IsLess ( tAcc.Key ( pLeft ), tAcc.Key ( pRight ) ) )
					break;
				tAcc.Swap ( pLeft, pRight );
			}
	}
}

/// Splits the elements a to b, both inclusive, at the middle one. Those up to the first result are not greater than it,
/// those from the second on not less.
template <typename T, typename COMP, typename ACC>
std::pair<T *, T *> Split ( T * a, T * b, typename ACC::Key_t & tPivot, const COMP & tComp, const ACC & tAcc )
{
	// the pivot ends both scans then, and numbers are sorted up to a fifth faster
	constexpr bool KEYS_STAY = std::is_empty_v<COMP>;
	tAcc.CopyKey ( tPivot, tAcc.Add ( a, tAcc.Sub ( b, a ) / 2 ) );
	T * i = a;
	T * j = b;
	while ( tAcc.Sub ( j, i ) >= 0 )
	{
		while ( tComp.IsLess ( tAcc.Key ( i ), tPivot ) && ( KEYS_STAY || i < b ) )
			i = tAcc.Add ( i, 1 );
		while ( tComp.IsLess ( tPivot, tAcc.Key ( j ) ) && ( KEYS_STAY || j > a ) )
			j = tAcc.Add ( j, -1 );
		if ( tAcc.Sub ( j, i ) >= 0 )
		{
			tAcc.Swap ( i, j );
			i = tAcc.Add ( i, 1 );
			j = tAcc.Add ( j, -1 );
		}
	}
	return { j, i };
}
} // namespace vex::detail

/// Quicksort around the middle element, insertion sort for up to 33 elements, heap sort when the depth budget is spent.
template <typename T, typename COMP = VexLess_T<T>, typename ACC = VexAccessor_T<T>>
void vexSort ( T * pData, int64_t iCount, const COMP & tComp = COMP (), const ACC & tAcc = ACC () )
{
	if ( iCount < 2 )
		return;
	// the larger part is pushed first, so that the stack never holds more ranges than the count has bits
	T * dFirst[64];
	T * dLast[64];
	int iStack = 1;
	dFirst[0] = pData;
	dLast[0] = tAcc.Add ( pData, iCount - 1 );
	int iBudget = vexLog2 ( uint64_t ( iCount ) ) * 5 / 2;

	typename ACC::Key_t tPivot;
	while ( iStack )
	{
		iStack--;
		T * a = dFirst[iStack];
		T * b = dLast[iStack];
		int64_t iDistance = tAcc.Sub ( b, a );
		if ( !iStack && !--iBudget )
		{
			vexHeapSort ( a, iDistance + 1, tComp, tAcc );
			return;
		}
		if ( iDistance <= 32 )
		{
			vex::detail::InsertionSort ( a, b, tComp, tAcc );
			continue;
		}

		const auto [j, i] = vex::detail::Split ( a, b, tPivot, tComp, tAcc );

		auto fnPush = [&] ( T * pFirst, T * pLast )
		{
			if ( tAcc.Sub ( pLast, pFirst ) <= 0 )
				return;
			dFirst[iStack] = pFirst;
			dLast[iStack++] = pLast;
		};
		if ( tAcc.Sub ( j, a ) >= tAcc.Sub ( b, i ) )
		{
			fnPush ( a, j );
			fnPush ( i, b );
		}
		else
		{
			fnPush ( i, b );
			fnPush ( a, j );
		}
	}
}

/// Moves the iLeast least elements to the front, in any order. Unlike std::nth_element() it keeps to its elements while
/// keys change.
template <typename T, typename COMP> void vexSelect ( T * pData, int64_t iCount, int64_t iLeast, const COMP & tComp )
{
	if ( iLeast <= 0 || iLeast >= iCount )
		return;
	const VexAccessor_T<T> tAcc;
	T * const pEnd = pData + iLeast;
	T * a = pData;
	T * b = pData + iCount - 1;
	for ( int iBudget = vexLog2 ( uint64_t ( iCount ) ) * 5 / 2; a < pEnd && pEnd <= b; )
	{
		if ( b - a <= 32 )
			return vex::detail::InsertionSort ( a, b, tComp, tAcc );
		if ( !--iBudget )
			return vexHeapSort ( a, b - a + 1, tComp, tAcc );
		T tPivot;
		const auto [j, i] = vex::detail::Split ( a, b, tPivot, tComp, tAcc );
		if ( pEnd <= j )
			b = j;
		else
			a = i;
	}
}

/// With the fewest comparisons, for elements that take long to compare. Equal ones keep their order. Unlike
/// std::stable_sort() it keeps to its elements while keys change.
template <typename T, typename COMP> void vexMergeSort ( T * pData, int64_t iCount, const COMP & tComp )
{
	const std::unique_ptr<T[]> pSpare ( new T[size_t ( iCount )] );
	T * pFrom = pData;
	T * pTo = pSpare.get ();
	for ( int64_t iRun = 1; iRun < iCount; iRun *= 2 )
	{
		for ( int64_t i = 0; i < iCount; i += iRun * 2 )
		{
			T * const pSecond = pFrom + std::min ( i + iRun, iCount );
			T * const pEnd = pFrom + std::min ( i + iRun * 2, iCount );
			std::merge ( pFrom + i, pSecond, pSecond, pEnd, pTo + i,
				[&] ( const T & a, const T & b ) { return tComp.IsLess ( a, b ); } );
		}
		std::swap ( pFrom, pTo );
	}
	if ( pFrom != pData )
		std::copy_n ( pFrom, iCount, pData );
}

/// Searches the ascending elements pFirst to pLast, both inclusive, for one whose key equals the value.
template <typename T, typename KEY, typename VALUE>
T * vexBinarySearch ( T * pFirst, T * pLast, const KEY & tKey, const VALUE & tValue )
{
	if ( !pFirst || pLast < pFirst )
		return nullptr;
	if ( tKey ( *pFirst ) == tValue )
		return pFirst;
	if ( tKey ( *pLast ) == tValue )
		return pLast;
	while ( pLast - pFirst >= 2 )
	{
		if ( tValue < tKey ( *pFirst ) || tKey ( *pLast ) < tValue )
			break;
		T * pMiddle = pFirst + ( pLast - pFirst ) / 2;
		if ( tKey ( *pMiddle ) == tValue )
			return pMiddle;
		if ( tValue < tKey ( *pMiddle ) )
			pLast = pMiddle;
		else
			pFirst = pMiddle;
	}
	return nullptr;
}

/// A binary heap of fixed capacity with the least element at its root.
template <typename T, typename COMP> class CVexQueue
{
public:
	explicit CVexQueue ( int iCapacity, const COMP & tComp = COMP () )
		: m_pData ( new T[iCapacity] ), m_iCapacity ( iCapacity ), m_tComp ( tComp )
	{
	}
	~CVexQueue () { delete[] m_pData; }
	CVexQueue ( const CVexQueue & ) = delete;
	CVexQueue & operator= ( const CVexQueue & ) = delete;

	/// A full heap drops an element that is less than its root, and gives up the root for any other.
	bool Push ( const T & tEntry )
	{
		if ( m_iUsed == m_iCapacity )
		{
			if ( m_tComp.IsLess ( tEntry, m_pData[0] ) )
				return false;
			Pop ();
		}
		int iEntry = m_iUsed++;
		m_pData[iEntry] = tEntry;
		while ( iEntry )
		{
			int iParent = ( iEntry - 1 ) / 2;
			if ( !m_tComp.IsLess ( m_pData[iEntry], m_pData[iParent] ) )
				break;
			std::swap ( m_pData[iEntry], m_pData[iParent] );
			iEntry = iParent;
		}
		return true;
	}

	void Pop ()
	{
		if ( --m_iUsed == 0 )
			return;
		m_pData[0] = std::move ( m_pData[m_iUsed] );
		int iEntry = 0;
		while ( true )
		{
			int iChild = iEntry * 2 + 1;
			if ( iChild >= m_iUsed )
				break;
			if ( iChild + 1 < m_iUsed && m_tComp.IsLess ( m_pData[iChild + 1], m_pData[iChild] ) )
				iChild++;
			if ( !m_tComp.IsLess ( m_pData[iChild], m_pData[iEntry] ) )
				break;
			std::swap ( m_pData[iChild], m_pData[iEntry] );
			iEntry = iChild;
		}
	}

	T & Root () { return m_pData[0]; }
	const T & Root () const { return m_pData[0]; }
	int GetLength () const { return m_iUsed; }

private:
	T * m_pData;
	int m_iUsed = 0;
	int m_iCapacity;
	COMP m_tComp;
};
