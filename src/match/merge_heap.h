// Which of many operands comes next.

#pragma once

#include <cstddef>
#include <vector>

/// The smallest one is on top.
template <typename T> class MergeHeap_c
{
public:
	void Reset () { m_dItems.clear (); }
	bool IsEmpty () const { return m_dItems.empty (); }
	const T & Top () const { return m_dItems[0]; }

	void Add ( const T & tNew )
	{
		size_t uPlace = m_dItems.size ();
		m_dItems.push_back ( tNew );
		for ( ; uPlace && tNew < m_dItems[( uPlace - 1 ) / 2]; uPlace = ( uPlace - 1 ) / 2 )
			m_dItems[uPlace] = m_dItems[( uPlace - 1 ) / 2];
		m_dItems[uPlace] = tNew;
	}
	/// Takes half the time of a removal and an addition.
	void ReplaceTop ( const T & tNew )
	{
		const size_t uSize = m_dItems.size ();
		size_t uPlace = 0;
		for ( size_t uChild = 1; uChild < uSize; uChild = uPlace * 2 + 1 )
		{
			uChild += uChild + 1 < uSize && m_dItems[uChild + 1] < m_dItems[uChild];
			if ( tNew < m_dItems[uChild] )
				break;
			m_dItems[uPlace] = m_dItems[uChild];
			uPlace = uChild;
		}
		m_dItems[uPlace] = tNew;
	}
	void RemoveTop ()
	{
		const T tLast = m_dItems.back ();
		m_dItems.pop_back ();
		if ( !m_dItems.empty () )
			ReplaceTop ( tLast );
	}

private:
	std::vector<T> m_dItems;
};
