// What a plain index is doing, for whoever watches.

#pragma once

#include <cstdint>
#include <functional>

class CVexIndexProgress
{
public:
	enum Phase_e : int
	{
		PHASE_COLLECT = 0,
		PHASE_SORT = 1,
		PHASE_COLLECT_MVA = 2,
		PHASE_SORT_MVA = 3,
		PHASE_MERGE = 4,
		PHASE_PREREAD = 5,
		PHASE_PRECOMPUTE = 6
	};
	using Callback_fn = std::function<void ( const CVexIndexProgress *, bool bPhaseEnd )>;

	int m_ePhase = PHASE_COLLECT;
	int64_t m_iDocuments = 0;
	int64_t m_iBytes = 0;
	int64_t m_iBytesTotal = 0;
	int64_t m_iAttrs = 0;
	int64_t m_iAttrsTotal = 0;
	int64_t m_iHits = 0;
	int64_t m_iHitsTotal = 0;
	int m_iWords = 0;
	int m_iDone = 0; ///< tenths of a percent
	Callback_fn m_fnProgress;

	void Show ( bool bPhaseEnd ) const
	{
		if ( m_fnProgress )
			m_fnProgress ( this, bPhaseEnd );
	}
	/// In one static buffer: the next call overwrites it.
	const char * BuildMessage () const;
};
