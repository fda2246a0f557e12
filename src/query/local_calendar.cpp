/*
 * Turns seconds since 1970 into a date and a time of day, with integer arithmetic alone for UTC.
 * Local time adds the offset that the C library tells and then takes the same path. The switch for
 * grouping in UTC is only stored here: neither conversion reads it.
 */
#include "query/local_calendar.h"

#include <algorithm>
#include <ctime>

static constexpr int64_t DAY = 86400;
/// An offset and the rest of a day fit beyond these times.
static constexpr int64_t FIRST_TIME = INT64_MIN + 2 * DAY;
static constexpr int64_t LAST_TIME = INT64_MAX - 2 * DAY;

static bool g_bGroupingInUtc = false;

void setGroupingInUtc ( bool bGroupingInUtc )
{
	g_bGroupingInUtc = bGroupingInUtc;
}

bool isGroupingInUtc ()
{
	return g_bGroupingInUtc;
}

static int64_t FloorDays ( int64_t iSeconds )
{
	// Division rounds towards zero, so times before 1970 are moved down first: -1 becomes -86400
	// and gives day -1, not 0.
	return ( iSeconds >= 0 ? iSeconds : iSeconds - DAY + 1 ) / DAY;
}

CalendarTime_t vexUtcTime ( int64_t iSeconds )
{
	iSeconds = std::clamp ( iSeconds, FIRST_TIME, LAST_TIME );
	const int64_t iDays = FloorDays ( iSeconds );
	const int iRest = int ( iSeconds - iDays * DAY );

	// years begin in March here, so that the leap day is the last one; 400 of them are a period
	const int64_t iShifted = iDays + 719468;
	// Second 0 has iShifted 719468, which gives iEra 4, iDayOfEra 135080, iYearOfEra 369,
	// iDayOfYear 306 and iMonth 10. That is January 1, and as January belongs to the year begun
	// last March, 1969 becomes 1970.
	const int64_t iEra = ( iShifted >= 0 ? iShifted : iShifted - 146096 ) / 146097;
	const int iDayOfEra = int ( iShifted - iEra * 146097 );
	const int iYearOfEra = ( iDayOfEra - iDayOfEra / 1460 + iDayOfEra / 36524 - iDayOfEra / 146096 ) / 365;
	const int iDayOfYear = iDayOfEra - ( 365 * iYearOfEra + iYearOfEra / 4 - iYearOfEra / 100 );
	const int iMonth = ( 5 * iDayOfYear + 2 ) / 153;

	CalendarTime_t tTime;
	tTime.m_iDay = iDayOfYear - ( 153 * iMonth + 2 ) / 5 + 1;
	tTime.m_iMonth = iMonth < 10 ? iMonth + 3 : iMonth - 9;
	tTime.m_iYear = int ( iYearOfEra + iEra * 400 ) + ( tTime.m_iMonth <= 2 );
	tTime.m_iHour = iRest / 3600;
	tTime.m_iMinute = iRest / 60 % 60;
	tTime.m_iSecond = iRest % 60;
	return tTime;
}

static int64_t GetOffset ( int64_t iSeconds )
{
	const time_t tSeconds = time_t ( iSeconds );
	tm tLocal = {};
	localtime_r ( &tSeconds, &tLocal );
	return tLocal.tm_gmtoff;
}

CalendarTime_t LocalCalendar_c::GetTime ( int64_t iSeconds )
{
	iSeconds = std::clamp ( iSeconds, FIRST_TIME, LAST_TIME );
	const int64_t iDay = FloorDays ( iSeconds );
	if ( iDay != m_iDay )
	{
		m_iDay = iDay;
		m_iOffset = GetOffset ( iDay * DAY );
		// If the first and the last second of the day differ in their offset, GetTime asks for
		// each time of that day.
		m_bSteady = m_iOffset == GetOffset ( iDay * DAY + DAY - 1 );
	}
	return vexUtcTime ( iSeconds + ( m_bSteady ? m_iOffset : GetOffset ( iSeconds ) ) );
}
