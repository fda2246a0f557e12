/*
 * Takes timestamps apart, gives the time of the query or of the clock, and subtracts times, as
 * nodes evaluated for each match. For date parts a table supplies the function that picks or
 * combines calendar fields, and the node feeds it UTC or local time. Nodes that depend on the
 * present moment set bDisable in GetHash, since a result kept under a hash would be out of date
 * later.
 */
#include "query/expr/time_functions.h"

#include "query/local_calendar.h"

#include <ctime>

namespace
{
class Expr_DatePart_c final : public Expr_Int_T<Expr_Unary_c>
{
public:
	using Part_fn = int ( * ) ( const CalendarTime_t & );

	Expr_DatePart_c ( const char * sTag, ExprPtr_t pArg, Part_fn fnPart, bool bUtc )
		: Expr_Int_T ( sTag, std::move ( pArg ) ), m_fnPart ( fnPart ), m_bUtc ( bUtc )
	{
	}
	int IntEval ( const CVexMatch & tMatch ) const override
	{
		const int iTime = m_pFirst->IntEval ( tMatch );
		return m_fnPart ( m_bUtc ? vexUtcTime ( iTime ) : m_tCalendar.GetTime ( iTime ) );
	}

private:
	Part_fn m_fnPart;
	bool m_bUtc;
	// Kept from match to match, and mutable because the const IntEval calls it.
	mutable LocalCalendar_c m_tCalendar;
};

class Expr_Now_c final : public Expr_Int_T<Expr_NoLocator_c>
{
public:
	// The time is fixed when the node is built, so all matches of a query see the same value.
	explicit Expr_Now_c ( int iNow ) : m_iNow ( iNow ) {}
	int IntEval ( const CVexMatch & ) const override { return m_iNow; }
	uint64_t GetHash ( const IVexSchema &, uint64_t, bool & bDisable ) override
	{
		bDisable = true;
		return 0;
	}

private:
	int m_iNow;
};

// Reads the clock anew at each evaluation, so two matches of one query can get different times.
class Expr_Time_c final : public Expr_Int_T<Expr_NoLocator_c>
{
public:
	Expr_Time_c ( bool bUtc, bool bDate ) : m_bUtc ( bUtc ), m_bDate ( bDate ) {}
	int IntEval ( const CVexMatch & ) const override
	{
		// Not const, because mktime may adjust the fields it is given.
		tm tNow = GetNow ();
		return int ( mktime ( &tNow ) );
	}
	int StringEval ( const CVexMatch &, const uint8_t ** ppStr ) const override
	{
		const tm tNow = GetNow ();
		char sText[64];
		const size_t iLength = strftime ( sText, sizeof ( sText ), m_bDate ? "%Y-%m-%d %H:%M:%S" : "%H:%M:%S", &tNow );
		return vexGiveText ( { sText, iLength }, ppStr );
	}
	bool IsDataPtrAttr () const override { return true; }
	uint64_t GetHash ( const IVexSchema &, uint64_t, bool & bDisable ) override
	{
		bDisable = true;
		return 0;
	}

private:
	bool m_bUtc;
	bool m_bDate;

	// The _r functions write to the local tm; the plain ones share a static buffer that other
	// threads could overwrite.
	tm GetNow () const
	{
		const time_t tNow = time ( nullptr );
		tm tResult = {};
		if ( m_bUtc )
			gmtime_r ( &tNow, &tResult );
		else
			localtime_r ( &tNow, &tResult );
		return tResult;
	}
};

class Expr_TimeDiff_c final : public Expr_Int_T<Expr_Binary_c>
{
public:
	using Expr_Int_T::Expr_Int_T;
	int IntEval ( const CVexMatch & tMatch ) const override
	{
		// Unsigned subtraction wraps round where a signed one would be undefined on overflow. The
		// result keeps the low 32 bits.
		return int ( uint64_t ( m_pFirst->Int64Eval ( tMatch ) ) - uint64_t ( m_pSecond->Int64Eval ( tMatch ) ) );
	}
	int StringEval ( const CVexMatch & tMatch, const uint8_t ** ppStr ) const override
	{
		// Held in 64 bits so that the smallest int can be negated.
		const int64_t iDiff = IntEval ( tMatch );
		const int64_t iSeconds = iDiff < 0 ? -iDiff : iDiff;
		// Hours are not cut at a day: -3725 gives "-01:02:05" and 360000 gives "100:00:00".
		const CVexString sText = vexFormat ( "%s%02d:%02d:%02d", iDiff < 0 ? "-" : "", int ( iSeconds / 3600 ),
			int ( iSeconds / 60 % 60 ), int ( iSeconds % 60 ) );
		return vexGiveText ( sText.View (), ppStr );
	}
	bool IsDataPtrAttr () const override { return true; }
};
} // namespace

ExprPtr_t vexCreateDatePart ( Func_e eFunc, ExprPtr_t pArg )
{
	using Time_t = const CalendarTime_t &;
	// The combined parts are decimal: 5 March 2024 gives 202403 for YEARMONTH and 20240305 for
	// YEARMONTHDAY.
	static const struct
	{
		Func_e m_eFunc;
		const char * m_sTag;
		const char * m_sUtcTag; ///< null: always local
		Expr_DatePart_c::Part_fn m_fnPart;
	} dParts[] = { { FUNC_DAY, "Expr_Day_c", "Expr_Day_utc_c", [] ( Time_t t ) { return t.m_iDay; } },
		{ FUNC_MONTH, "Expr_Month_c", "Expr_Month_utc_c", [] ( Time_t t ) { return t.m_iMonth; } },
		{ FUNC_YEAR, "Expr_Year_c", "Expr_Year_utc_c", [] ( Time_t t ) { return t.m_iYear; } },
		{ FUNC_YEARMONTH, "Expr_YearMonth_c", "Expr_YearMonth_utc_c",
			[] ( Time_t t ) { return t.m_iYear * 100 + t.m_iMonth; } },
		{ FUNC_YEARMONTHDAY, "Expr_YearMonthDay_c", "Expr_YearMonthDay_utc_c",
			[] ( Time_t t ) { return t.m_iYear * 10000 + t.m_iMonth * 100 + t.m_iDay; } },
		{ FUNC_HOUR, "Expr_Hour_c", nullptr, [] ( Time_t t ) { return t.m_iHour; } },
		{ FUNC_MINUTE, "Expr_Minute_c", nullptr, [] ( Time_t t ) { return t.m_iMinute; } },
		{ FUNC_SECOND, "Expr_Second_c", nullptr, [] ( Time_t t ) { return t.m_iSecond; } } };

	for ( const auto & tPart : dParts )
	{
		if ( tPart.m_eFunc != eFunc )
			continue;
		// Read once, when the node is built. Hour, minute and second have no UTC tag and so stay
		// local whatever the setting.
		const bool bUtc = tPart.m_sUtcTag && isGroupingInUtc ();
		return ExprPtr_t (
			new Expr_DatePart_c ( bUtc ? tPart.m_sUtcTag : tPart.m_sTag, std::move ( pArg ), tPart.m_fnPart, bUtc ) );
	}
	return {};
}

ExprPtr_t vexCreateNow ( int iNow )
{
	return ExprPtr_t ( new Expr_Now_c ( iNow ) );
}

ExprPtr_t vexCreateClock ( bool bUtc, bool bDate )
{
	return ExprPtr_t ( new Expr_Time_c ( bUtc, bDate ) );
}

ExprPtr_t vexCreateTimeDiff ( ExprPtr_t pFirst, ExprPtr_t pSecond )
{
	return ExprPtr_t ( new Expr_TimeDiff_c ( "Expr_TimeDiff_c", std::move ( pFirst ), std::move ( pSecond ) ) );
}
