// The engine's arrays: a view, a growable array with a known growth sequence, and an array of fixed length. Elements of
// plain types are moved in one piece and never initialised: Resize() and AddN() hand out raw memory.

#pragma once

#include "base/log.h"
#include "base/sort.h"

#include <algorithm>
#include <climits>
#include <cstring>
#include <functional>
#include <initializer_list>
#include <type_traits>

/// A view of elements that somebody else owns.
template <typename T> class VecTraits_T
{
public:
	VecTraits_T () = default;
	VecTraits_T ( T * pData, int64_t iCount ) : m_pData ( pData ), m_iCount ( iCount ) {}
	operator VecTraits_T<const T> () const { return { m_pData, m_iCount }; }

	T & operator[] ( int64_t i ) const { return m_pData[i]; }
	T * Begin () const { return m_pData; }
	int64_t GetLength () const { return m_iCount; }
	int64_t GetLengthBytes () const { return m_iCount * int64_t ( sizeof ( T ) ); }
	bool IsEmpty () const { return !m_pData || !m_iCount; }
	T & Last () const { return m_pData[m_iCount - 1]; }

	T * begin () const { return m_pData; }
	T * end () const { return m_pData + m_iCount; }

	template <typename VALUE> bool Contains ( const VALUE & tValue ) const
	{
		return std::any_of ( begin (), end (), [&] ( const T & tElement ) { return tElement == tValue; } );
	}
	/// The equal element of an ascending array, or null.
	T * BinarySearch ( const T & tValue ) const
	{
		return IsEmpty () ? nullptr : vexBinarySearch ( begin (), &Last (), VexIdentityFunctor_T<T> (), tValue );
	}
	template <typename COMP = VexLess_T<T>> void Sort ( const COMP & tComp = COMP () ) const
	{
		vexSort ( m_pData, m_iCount, tComp );
	}
	void Fill ( const T & tValue ) const { std::fill ( begin (), end (), tValue ); }

protected:
	T * m_pData = nullptr;
	int64_t m_iCount = 0;
};

namespace vex
{
template <typename T> struct DataMover_T
{
	static void Move ( T * pTo, T * pFrom, int64_t iCount )
	{
		if constexpr ( !std::is_trivially_copyable_v<T> )
			std::move ( pFrom, pFrom + iCount, pTo );
		else if ( iCount )
			memmove ( static_cast<void *> ( pTo ), pFrom, iCount * sizeof ( T ) );
	}
	static void Copy ( T * pTo, const T * pFrom, int64_t iCount )
	{
		if constexpr ( !std::is_trivially_copyable_v<T> )
			std::copy ( pFrom, pFrom + iCount, pTo );
		else if ( iCount )
			memmove ( static_cast<void *> ( pTo ), pFrom, iCount * sizeof ( T ) );
	}
};

template <typename T> using DefaultCopy_T = DataMover_T<T>;

/// For elements that are dear to assign and cheap to swap.
template <typename T> struct SwapCopy_T
{
	static void Move ( T * pTo, T * pFrom, int64_t iCount ) { std::swap_ranges ( pFrom, pFrom + iCount, pTo ); }
	static void Copy ( T * pTo, const T * pFrom, int64_t iCount ) { std::copy ( pFrom, pFrom + iCount, pTo ); }
};

template <typename T> struct DefaultStorage_T
{
	static T * Allocate ( int64_t iLimit ) { return new T[iLimit]; }
	static void Free ( T * pData ) { delete[] pData; }
};

/// The most elements that a growable array holds.
constexpr int64_t MAX_ELEMENTS = INT_MAX;

[[noreturn]] inline void DieOfLength ( int64_t iWant )
{
	vexDie ( "array too long (%ld elements wanted, %ld at most)", long ( iWant ), long ( MAX_ELEMENTS ) );
}

/// Doubles from 8 on until the request fits.
struct DefaultRelimit
{
	static int64_t Relimit ( int64_t iLimit, int64_t iWant )
	{
		if ( iWant > MAX_ELEMENTS )
			DieOfLength ( iWant );
		if ( !iLimit )
			iLimit = 8;
		while ( iLimit < iWant )
			iLimit *= 2;
		return std::min ( iLimit, MAX_ELEMENTS );
	}
};

/// Doubles up to 1024 elements, then grows by a fifth: for arrays that get large.
struct TightRelimit
{
	static int64_t Relimit ( int64_t iLimit, int64_t iWant )
	{
		if ( iWant > MAX_ELEMENTS )
			DieOfLength ( iWant );
		if ( !iLimit )
			iLimit = 8;
		while ( iLimit < iWant && iLimit <= 1023 )
			iLimit *= 2;
		while ( iLimit < iWant )
			iLimit = int64_t ( float ( iLimit ) * 1.2f );
		return std::min ( iLimit, MAX_ELEMENTS );
	}
};

template <typename T, typename COPY = DefaultCopy_T<T>, typename RELIMIT = DefaultRelimit,
	typename STORAGE = DefaultStorage_T<T>>
class Vector_T : public VecTraits_T<T>
{
	using VecTraits_T<T>::m_pData;
	using VecTraits_T<T>::m_iCount;

public:
	Vector_T () = default;
	explicit Vector_T ( int64_t iCount ) { Resize ( iCount ); }
	Vector_T ( std::initializer_list<T> dValues )
	{
		for ( const T & tValue : dValues )
			Add ( tValue );
	}
	Vector_T ( const Vector_T & rhs ) : VecTraits_T<T> () { *this = rhs; }
	Vector_T ( Vector_T && rhs ) noexcept { SwapData ( rhs ); }
	~Vector_T () { STORAGE::Free ( m_pData ); }

	Vector_T & operator= ( const Vector_T & rhs )
	{
		if ( this == &rhs )
			return *this;
		Reset ();
		if ( rhs.m_iLimit )
		{
			m_pData = STORAGE::Allocate ( rhs.m_iLimit );
			m_iLimit = rhs.m_iLimit;
			m_iCount = rhs.m_iCount;
			COPY::Copy ( m_pData, rhs.m_pData, m_iCount );
		}
		return *this;
	}
	Vector_T & operator= ( Vector_T && rhs ) noexcept
	{
		if ( this != &rhs )
		{
			Reset ();
			SwapData ( rhs );
		}
		return *this;
	}

	int64_t GetLimit () const { return m_iLimit; }

	/// Makes room for iCount elements in all; never shrinks.
	void Reserve ( int64_t iCount )
	{
		if ( iCount > m_iLimit )
			STORAGE::Free ( Grow ( iCount ) );
	}
	/// Elements gained this way hold whatever was in their slots.
	void Resize ( int64_t iCount )
	{
		Reserve ( iCount );
		m_iCount = iCount;
	}
	/// Gives back the room that has no elements, for arrays that stay as they are.
	void Shrink ()
	{
		if ( m_iCount == m_iLimit )
			return;
		T * pNew = m_iCount ? STORAGE::Allocate ( m_iCount ) : nullptr;
		COPY::Move ( pNew, m_pData, m_iCount );
		STORAGE::Free ( std::exchange ( m_pData, pNew ) );
		m_iLimit = m_iCount;
	}
	void Reset ()
	{
		STORAGE::Free ( m_pData );
		m_pData = nullptr;
		m_iCount = m_iLimit = 0;
	}

	/// The value may be an element of this very array.
	T & Add ( const T & tValue ) { return AddAny ( tValue ); }
	T & Add ( T && tValue ) { return AddAny ( std::move ( tValue ) ); }
	/// One more element, as its slot was left.
	T & Add ()
	{
		Reserve ( m_iCount + 1 );
		return m_pData[m_iCount++];
	}
	/// iCount more elements, uninitialised; returns the first.
	T * AddN ( int64_t iCount )
	{
		Reserve ( m_iCount + iCount );
		m_iCount += iCount;
		return m_pData + m_iCount - iCount;
	}
	void Append ( VecTraits_T<const T> dValues )
	{
		if ( dValues.GetLength () <= 0 )
			return;
		// the view may lie in this very array, which moves when it grows
		int64_t iCount = dValues.GetLength ();
		const T * pFrom = dValues.Begin ();
		bool bOwn = std::less_equal<const T *> () ( m_pData, pFrom ) && std::less<const T *> () ( pFrom, this->end () );
		int64_t iOwn = bOwn ? pFrom - m_pData : 0;
		Reserve ( m_iCount + iCount );
		COPY::Copy ( m_pData + m_iCount, bOwn ? m_pData + iOwn : pFrom, iCount );
		m_iCount += iCount;
	}
	void Insert ( int64_t i, T tValue )
	{
		Reserve ( m_iCount + 1 );
		std::move_backward ( m_pData + i, m_pData + m_iCount, m_pData + m_iCount + 1 );
		m_pData[i] = std::move ( tValue );
		m_iCount++;
	}

	void Remove ( int64_t i )
	{
		std::move ( m_pData + i + 1, m_pData + m_iCount, m_pData + i );
		m_iCount--;
	}
	/// Fills the gap with the last element.
	void RemoveFast ( int64_t i )
	{
		if ( i != --m_iCount )
			m_pData[i] = std::move ( m_pData[m_iCount] );
	}
	/// Removes the first element that equals the value.
	bool RemoveValue ( const T & tValue )
	{
		for ( int64_t i = 0; i < m_iCount; i++ )
			if ( m_pData[i] == tValue )
			{
				Remove ( i );
				return true;
			}
		return false;
	}
	T Pop () { return std::move ( m_pData[--m_iCount] ); }

	/// Sorts ascending and keeps one of each run of equal elements.
	void Uniq ()
	{
		this->Sort ();
		m_iCount = std::unique ( this->begin (), this->end () ) - this->begin ();
	}

	void SwapData ( Vector_T & rhs ) noexcept
	{
		std::swap ( m_pData, rhs.m_pData );
		std::swap ( m_iCount, rhs.m_iCount );
		std::swap ( m_iLimit, rhs.m_iLimit );
	}

private:
	int64_t m_iLimit = 0;

	/// Moves into larger storage and returns the old one, still to be freed.
	[[gnu::noinline]] T * Grow ( int64_t iCount )
	{
		int64_t iLimit = RELIMIT::Relimit ( m_iLimit, iCount );
		T * pNew = STORAGE::Allocate ( iLimit );
		COPY::Move ( pNew, m_pData, m_iCount );
		m_iLimit = iLimit;
		return std::exchange ( m_pData, pNew );
	}

	template <typename VALUE> T & AddAny ( VALUE && tValue )
	{
		if ( m_iCount == m_iLimit ) [[unlikely]]
		{
			T tKept = std::forward<VALUE> ( tValue );
			STORAGE::Free ( Grow ( m_iCount + 1 ) );
			return m_pData[m_iCount++] = std::move ( tKept );
		}
		return m_pData[m_iCount++] = std::forward<VALUE> ( tValue );
	}
};
} // namespace vex

/// For byte buffers and other arrays that get large.
template <typename T> using VexTightVector_T = vex::Vector_T<T, vex::DefaultCopy_T<T>, vex::TightRelimit>;

/// An owned array whose length is fixed at creation; plain elements are not initialised.
template <typename T> class CVexFixedVector : public VecTraits_T<T>
{
	using VecTraits_T<T>::m_pData;
	using VecTraits_T<T>::m_iCount;

public:
	explicit CVexFixedVector ( int64_t iCount = 0 ) { Allocate ( iCount ); }
	CVexFixedVector ( CVexFixedVector && rhs ) noexcept { SwapData ( rhs ); }
	CVexFixedVector & operator= ( CVexFixedVector && rhs ) noexcept
	{
		SwapData ( rhs );
		return *this;
	}
	~CVexFixedVector () { delete[] m_pData; }

	/// Frees the array and makes a new one of iCount elements.
	void Reset ( int64_t iCount )
	{
		delete[] m_pData;
		Allocate ( iCount );
	}
	void SwapData ( CVexFixedVector & rhs ) noexcept
	{
		std::swap ( m_pData, rhs.m_pData );
		std::swap ( m_iCount, rhs.m_iCount );
	}

private:
	void Allocate ( int64_t iCount )
	{
		m_iCount = std::max ( iCount, int64_t ( 0 ) );
		m_pData = m_iCount ? new T[m_iCount] : nullptr;
	}
};
