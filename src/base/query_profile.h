// Where a query spends its time, state by state.

#pragma once

#include "base/owned_string.h"
#include "base/utf8_text.h"
#include "base/vector.h"

struct XQNode_t;
class IVexSchema;

enum EVexQueryState : int
{
	VEX_QSTATE_UNKNOWN = 0,
	VEX_QSTATE_IO = 2,
	VEX_QSTATE_LOCAL_DF = 4,
	VEX_QSTATE_FULLSCAN = 7,
	VEX_QSTATE_DICT_SETUP = 8,
	VEX_QSTATE_PARSE = 9,
	VEX_QSTATE_TRANSFORMS = 10,
	VEX_QSTATE_INIT = 11,
	VEX_QSTATE_INIT_SEGMENT = 12,
	VEX_QSTATE_OPEN = 13,
	VEX_QSTATE_READ_DOCS = 14,
	VEX_QSTATE_READ_HITS = 15,
	VEX_QSTATE_GET_DOCS = 16,
	VEX_QSTATE_GET_HITS = 17,
	VEX_QSTATE_FILTER = 18,
	VEX_QSTATE_RANK = 19,
	VEX_QSTATE_QCACHE_UP = 20,
	VEX_QSTATE_QCACHE_FINAL = 21,
	VEX_QSTATE_SORT = 22,
	VEX_QSTATE_FINALIZE = 23,
	VEX_QSTATE_STANDALONE = 24,
	VEX_QSTATE_EVAL_UDF = 30,
	VEX_QSTATE_TOTAL = 32
};

class CVexQueryProfile
{
public:
	int m_eState = VEX_QSTATE_UNKNOWN;
	int64_t m_iStamp = 0; ///< time of the last switch, microseconds
	int m_dSwitches[VEX_QSTATE_TOTAL] = {};
	int64_t m_dTotal[VEX_QSTATE_TOTAL] = {}; ///< microseconds

	virtual ~CVexQueryProfile () = default;
	/// A profile that explains queries keeps their plan.
	virtual void BuildResult ( XQNode_t *, const IVexSchema &, const vex::Vector_T<CVexString> & /* zones */ ) {}

	/// Charges the time since the last switch to the current state and returns that state.
	int Switch ( int eState )
	{
		int64_t iNow = vexMicroTimer ();
		m_dSwitches[m_eState]++;
		m_dTotal[m_eState] += iNow - m_iStamp;
		m_iStamp = iNow;
		int eOld = m_eState;
		m_eState = eState;
		return eOld;
	}
};

/// A state for as long as it lives; nothing without a profile.
class CVexScopedProfile
{
public:
	CVexScopedProfile ( CVexQueryProfile * pProfile, int eState )
		: m_pProfile ( pProfile ), m_eOldState ( pProfile ? pProfile->Switch ( eState ) : 0 )
	{
	}
	~CVexScopedProfile ()
	{
		if ( m_pProfile )
			m_pProfile->Switch ( m_eOldState );
	}
	CVexScopedProfile ( const CVexScopedProfile & ) = delete;
	CVexScopedProfile & operator= ( const CVexScopedProfile & ) = delete;

private:
	CVexQueryProfile * m_pProfile;
	int m_eOldState;
};
