// Texts that are no numbers, or too large ones, are stored as what they begin with. Somebody must hear of it, but once.

#pragma once

#include "base/format.h"
#include "base/log.h"
#include "base/number_text.h"
#include "base/whole_characters.h"

#include <utility>

class BadValues_c
{
public:
	/// A value of a document.
	void Add ( const char * sText, uint64_t uDocID, const CVexString & sStored )
	{
		if ( !m_iCount++ )
			m_sFirst = vexFormat (
				"'%.*s' in document %lu, stored as %s", vexCutLength ( sText, 64 ), sText, uDocID, sStored.scstr () );
	}
	/// The id that a text begins with, 0 for a missing text.
	uint64_t ReadID ( const char * sText )
	{
		if ( !sText )
			return 0;
		char * sEnd;
		const uint64_t uID = strtoull ( sText, &sEnd, 10 );
		if ( ( !vexEndsNumber ( sEnd ) || vexIsNegative ( sText ) ) && !m_iCount++ ) [[unlikely]]
			m_sFirst = vexFormat ( "'%.*s', stored as %lu", vexCutLength ( sText, 64 ), sText, uID );
		return uID;
	}
	bool IsEmpty () const { return !m_iCount; }
	/// Names the place of the values, as "column 'price'", and starts anew.
	void Warn ( const char * sSource, const CVexString & sWhere )
	{
		if ( const int64_t iCount = std::exchange ( m_iCount, 0 ) )
			vexWarn ( "source '%s': %s: %li value(s) are no numbers that fit, the first is %s", sSource,
				sWhere.scstr (), iCount, m_sFirst.scstr () );
	}

private:
	int64_t m_iCount = 0;
	CVexString m_sFirst;
};
