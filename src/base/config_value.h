// A parsed configuration in memory: section types hold named sections, sections hold keys, and a key given several
// times holds a chain of values.

#pragma once

#include "base/ordered_hash.h"

#include <memory>

/// One value, read in every way at once.
struct CVexVariant
{
	CVexString m_sValue;
	int m_iValue = 0;
	int64_t m_i64Value = 0;
	float m_fValue = 0.0f;
	std::unique_ptr<CVexVariant> m_pNext; ///< the next value of the same key
	bool m_bInherited = false;			  ///< copied from a parent section and not given again
	int m_iOrdinal = 0;					  ///< counts the values of the section, over all its keys

	CVexVariant () = default;
	CVexVariant ( const char * sValue, int iOrdinal );
	CVexVariant ( const CVexVariant & rhs ) { *this = rhs; }
	CVexVariant ( CVexVariant && rhs ) noexcept = default;
	CVexVariant & operator= ( const CVexVariant & rhs );
	CVexVariant & operator= ( CVexVariant && rhs ) noexcept = default;
	~CVexVariant ();
};

/// Keys are looked up exactly as written.
class CVexConfigSection : public VexStrHash_T<CVexVariant>
{
public:
	int m_iKeyCount = 0; ///< the ordinal of the next value

	int GetInt ( const char * sKey, int iDefault = 0 ) const;
	float GetFloat ( const char * sKey, float fDefault = 0.0f ) const;
	/// The text lives as long as the section.
	const char * GetStr ( const char * sKey, const char * sDefault = "" ) const;
	/// Sizes take the suffixes k, m, g and t. A wrong one warns and gives the default.
	int GetSize ( const char * sKey, int iDefault ) const;
	int64_t GetSize64 ( const char * sKey, int64_t iDefault ) const;
};

using CVexConfigType = VexStrHash_T<CVexConfigSection>;
using CVexConfig = VexStrHash_T<CVexConfigType>;

/// The section of a type that has only one; null when it is missing.
const CVexConfigSection * vexGetSection ( const CVexConfig & hConf, const char * sType );

/// On a character that does not belong, gives the default and points ppErr at it.
int64_t vexGetSize64 ( const char * sValue, char ** ppErr, int64_t iDefault );
