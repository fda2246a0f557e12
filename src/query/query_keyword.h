// One word of a parsed query.

#pragma once

#include "base/owned_string.h"

/// What the expansion of a keyword found besides words; each kind of index has its own.
class IVexExpansionPayload
{
public:
	bool m_bMayBeCut = false; ///< when time is short, some of its documents are better than none
	virtual ~IVexExpansionPayload () = default;
};

struct XQKeyword_t
{
	CVexString m_sWord; ///< null where a position has no word
	int m_iAtomPos = -1;
	int m_iSkippedBefore = 0; ///< positions of the parts of a blended word
	bool m_bFieldStart = false;
	bool m_bFieldEnd = false;
	float m_fBoost = 1.0f;
	bool m_bFullStop = false; ///< documents have it with a full stop, but for the ends of sentences
	bool m_bExpanded = false; ///< comes from a wildcard
	bool m_bExcluded = false;
	bool m_bMorphed = false; ///< a lemma
	CVexString m_sWildcard;	 ///< for which this word of the dictionary stands; null for others
	IVexExpansionPayload * m_pPayload = nullptr;
};
