// Days and hours of timestamps, in the local time of the process or in UTC. Columns, groups and functions of dates
// share it.

#pragma once

#include <cstdint>
#include <limits>

struct CalendarTime_t
{
	int m_iYear;
	int m_iMonth; ///< from 1
	int m_iDay;	  ///< from 1
	int m_iHour;
	int m_iMinute;
	int m_iSecond;
};

CalendarTime_t vexUtcTime ( int64_t iSeconds );

/// Asks the C library once for each day in UTC, and for each time only where the offset changes. One thread uses it.
class LocalCalendar_c
{
public:
	CalendarTime_t GetTime ( int64_t iSeconds );

private:
	int64_t m_iDay = std::numeric_limits<int64_t>::min ();
	int64_t m_iOffset = 0;
	bool m_bSteady = false; ///< the offset holds for the whole day
};

/// Dates count in UTC from now on, for expressions and groups to come.
void setGroupingInUtc ( bool bGroupingInUtc );
bool isGroupingInUtc ();
