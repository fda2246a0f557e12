// The table of known configuration keys.

#pragma once

#include <span>

enum KeyFlags_e : int
{
	KEY_DEPRECATED = 1,
	KEY_MULTI = 2, ///< may be given several times in a section
	KEY_HIDDEN = 4,
	KEY_REMOVED = 8
};

struct KeyDesc_t
{
	const char * m_sKey;
	int m_iFlags = 0;
	const char * m_sExtra = nullptr; ///< what to use in place of a deprecated key
};

struct KeySection_t
{
	const char * m_sType;
	std::span<const KeyDesc_t> m_dKeys;
	bool m_bNamed;

	/// In any case of letters.
	const KeyDesc_t * Find ( const char * sKey ) const;
};

std::span<const KeySection_t> vexGetKeySections ();
