/*
 * Handles the rarer paths of distinct counting: values that bring counts of their own, and groups
 * that go.
 */
#include "sort/distinct_counter.h"

// A known value without an entry has counted 1 so far, so a count of 4 returns 3.
int CVexUniqounter::TakeCount ( const Value_t & tValue, int iCount, bool bNew )
{
	int & iGreatest = m_dCounts.try_emplace ( tValue, 1 ).first->second;
	const int iOld = bNew ? 0 : iGreatest;
	iGreatest = bNew ? iCount : std::max ( iGreatest, iCount );
	return iGreatest - iOld;
}

void CVexUniqounter::Forget ( int iRow )
{
	if ( iRow >= int ( m_dGroups.size () ) )
		return;
	m_dGroups[size_t ( iRow )] = Group_t ();
	if ( !m_dCounts.empty () )
		m_dCounts.erase (
			m_dCounts.lower_bound ( { iRow, INT64_MIN } ), m_dCounts.upper_bound ( { iRow, INT64_MAX } ) );
}
