// A list of texts that a column or a value is looked up in, by the rules of a collation.

#pragma once

#include "base/owned_string.h"
#include "query/collation.h"

#include <string>
#include <vector>

class TextList_c
{
public:
	TextList_c ( const std::vector<CVexString> & dTexts, VexStringCmp_fn fnCollation );
	/// A null pointer is an empty text.
	bool Has ( const uint8_t * pText, int iLength ) const;
	const std::vector<std::string> & GetTexts () const { return m_dTexts; }

private:
	const VexStringCmp_fn m_fnCollation;
	/// Texts that the collation calls equal have one length. Within one length it orders them; beyond, the order of a
	/// locale is none that could be searched.
	const bool m_bByLength;
	std::vector<std::string> m_dTexts; ///< in order

	int Compare ( const std::string & sText, const uint8_t * pOther, int iLength ) const;
};
