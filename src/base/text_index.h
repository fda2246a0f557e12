// Finds texts by their content: a growing table that keeps the texts in the order in which they came.

#pragma once

#include "base/checksum.h"
#include "base/open_hash.h"
#include "base/owned_string.h"
#include "base/vector.h"

class CVexTextIndex
{
public:
	int GetLength () const { return int ( m_dTexts.GetLength () ); }
	const CVexString & operator[] ( int i ) const { return m_dTexts[i]; }

	/// -1 when there is none.
	int Find ( const char * sText ) const
	{
		if ( m_dTexts.IsEmpty () )
			return -1;
		const int * pFirst = m_hFirst.Find ( int64_t ( vexFNV64 ( sText ) ) );
		for ( int i = pFirst ? *pFirst : -1; i >= 0; i = m_dNext[i] )
			if ( m_dTexts[i] == sText )
				return i;
		return -1;
	}
	/// The text must be new. Returns its number.
	int Add ( const CVexString & sText )
	{
		int iNew = GetLength ();
		int iLengthBefore = m_hFirst.GetLength ();
		int & iFirst = m_hFirst.Acquire ( int64_t ( vexFNV64 ( sText.cstr () ) ) );
		m_dNext.Add ( m_hFirst.GetLength () > iLengthBefore ? -1 : iFirst );
		iFirst = iNew;
		m_dTexts.Add ( sText );
		return iNew;
	}

private:
	CVexHash<int> m_hFirst;
	vex::Vector_T<CVexString> m_dTexts;
	vex::Vector_T<int> m_dNext; ///< the next text with the same hash
};
