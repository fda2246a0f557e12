#include "rt/snapshot.h"

#include <algorithm>

static vex::Vector_T<uint64_t> Join ( VecTraits_T<const uint64_t> dA, VecTraits_T<const uint64_t> dB )
{
	vex::Vector_T<uint64_t> dAll;
	dAll.Resize ( dA.GetLength () + dB.GetLength () );
	dAll.Resize ( std::set_union ( dA.begin (), dA.end (), dB.begin (), dB.end (), dAll.begin () ) - dAll.begin () );
	return dAll;
}

vex::Vector_T<uint64_t> CVexKilllist::GetAll () const
{
	return Join ( m_pSorted->m_dIds, m_pRecent->m_dIds );
}

void CVexKilllist::Add ( VecTraits_T<const uint64_t> dIds )
{
	vex::Vector_T<uint64_t> dNew;
	dNew.Append ( dIds );
	dNew.Uniq ();
	vex::Vector_T<uint64_t> dRecent = Join ( m_pRecent->m_dIds, dNew );
	if ( dRecent.GetLength () > MAX_RECENT )
		Reset ( Join ( m_pSorted->m_dIds, dRecent ) );
	else
		m_pRecent = new KlistRefcounted_t ( dRecent );
}

void CVexKilllist::Reset ( VecTraits_T<const uint64_t> dIds )
{
	vex::Vector_T<uint64_t> dSorted;
	dSorted.Append ( dIds );
	dSorted.Uniq ();
	m_pSorted = new KlistRefcounted_t ( dSorted );
	m_pRecent = new KlistRefcounted_t;
}
