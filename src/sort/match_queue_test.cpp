#include "base/random.h"
#include "index/result_schema.h"
#include "sort/plain_queues.h"

#include <ctime>
#include <gtest/gtest.h>
#include <limits>
#include <string>

namespace
{
/// A queue over rows of one integer and one float.
struct Queue_t
{
	CVexSchema m_tIndex;
	CVexScopedPtr<IVexMatchSorter> m_pSorter;
	const CVexRsetSchema * m_pSchema;

	Queue_t ( EVexSortFunc eFunc, bool bKbuffer, int iMaxMatches, const CVexMatchComparatorState & tState,
		bool bNotify = true )
		: m_pSorter ( CreatePlainQueue ( eFunc, bKbuffer, iMaxMatches, true, bNotify ) )
	{
		CVexRsetSchema * pSchema = new CVexRsetSchema;
		*pSchema = m_tIndex;
		pSchema->AddAttr ( { "gid", VEX_ATTR_INTEGER }, true );
		pSchema->AddAttr ( { "price", VEX_ATTR_FLOAT }, true );
		m_pSorter->SetState ( tState );
		m_pSorter->SetSchema ( pSchema, false );
		m_pSchema = pSchema;
	}

	void Push ( uint64_t uDocid, int iWeight, uint32_t uGid = 0, float fPrice = 0.0f )
	{
		CVexMatch tMatch;
		Fill ( tMatch, uDocid, iWeight, uGid, fPrice );
		m_pSorter->Push ( tMatch );
	}
	void Fill ( CVexMatch & tMatch, uint64_t uDocid, int iWeight, uint32_t uGid, float fPrice ) const
	{
		tMatch.Reset ( m_pSchema->GetDynamicSize () );
		tMatch.m_uDocID = uDocid;
		tMatch.m_iWeight = iWeight;
		tMatch.SetAttr ( m_pSchema->GetAttr ( 0 ).m_tLocator, uGid );
		tMatch.SetAttrFloat ( m_pSchema->GetAttr ( 1 ).m_tLocator, fPrice );
	}

	std::string Pushed () const
	{
		std::string sResult = std::to_string ( m_pSorter->m_iJustPushed ) + ";";
		for ( uint64_t uDocid : m_pSorter->m_dJustPopped )
			sResult += " " + std::to_string ( uDocid );
		return sResult;
	}

	std::string Flatten ()
	{
		CVexFixedVector<CVexMatch> dMatches ( m_pSorter->GetLength () );
		EXPECT_EQ ( dMatches.GetLength (), m_pSorter->Flatten ( dMatches.Begin (), 3 ) );
		std::string sResult;
		for ( const CVexMatch & tMatch : dMatches )
		{
			EXPECT_EQ ( 3, tMatch.m_iTag );
			sResult += std::to_string ( tMatch.m_uDocID ) + " ";
		}
		return sResult;
	}
};

/// Keys over the columns of Queue_t.
CVexMatchComparatorState PriceThenGid ( bool bPriceDesc )
{
	CVexMatchComparatorState tState;
	tState.m_eKeypart[0] = VEX_KEYPART_FLOAT;
	tState.m_tLocator[0] = { 32, 32, true };
	tState.m_eKeypart[1] = VEX_KEYPART_INT;
	tState.m_tLocator[1] = { 0, 32, true };
	tState.m_uAttrDesc = bPriceDesc ? 1 : 0;
	return tState;
}
} // namespace

TEST ( MatchQueues, ReportWhatTheyKeepAndDrop )
{
	const struct
	{
		uint64_t uDocid;
		int iWeight;
		const char * sHeap;
		const char * sKbuffer;
	} dPushes[] = { { 1, 10, "1;", "1;" }, { 2, 30, "2;", "2;" }, { 3, 20, "3;", "3;" }, { 4, 20, "4; 1", "4;" },
		{ 5, 40, "5; 4", "5;" }, { 6, 5, "0;", "0;" }, { 7, 30, "7; 3", "7;" } };
	for ( bool bKbuffer : { false, true } )
	{
		Queue_t tQueue ( FUNC_REL_DESC, bKbuffer, 3, {} );
		for ( const auto & tPush : dPushes )
		{
			tQueue.Push ( tPush.uDocid, tPush.iWeight );
			EXPECT_EQ ( bKbuffer ? tPush.sKbuffer : tPush.sHeap, tQueue.Pushed () ) << tPush.uDocid;
		}
		EXPECT_EQ ( 7, tQueue.m_pSorter->GetTotalCount () );
		EXPECT_EQ ( "5 2 7 ", tQueue.Flatten () );
	}
}

TEST ( MatchQueues, PutNoNumberBehindAllNumbers )
{
	for ( bool bDesc : { true, false } )
	{
		Queue_t tQueue ( FUNC_GENERIC2, true, 40, PriceThenGid ( bDesc ) );
		std::string sExpected;
		for ( int i = 1; i <= 40; i++ )
		{
			tQueue.Push ( i, 1, 0, i == 21 ? std::numeric_limits<float>::quiet_NaN () : float ( i ) );
			const int iExpected = bDesc ? 41 - i : i;
			if ( iExpected != 21 )
				sExpected += std::to_string ( iExpected ) + " ";
		}
		EXPECT_EQ ( sExpected + "21 ", tQueue.Flatten () );
	}
}

TEST ( MatchQueues, AgreeWithASortedList )
{
	vexSrand ( 1 );
	for ( int iFunc = FUNC_REL_DESC; iFunc <= FUNC_EXPR; iFunc++ )
		for ( int iMaxMatches : { 1, 7, 100 } )
		{
			const CVexMatchComparatorState tState = PriceThenGid ( iFunc & 1 );
			Queue_t tHeap ( EVexSortFunc ( iFunc ), false, iMaxMatches, tState );
			Queue_t tKbuffer ( EVexSortFunc ( iFunc ), true, iMaxMatches, tState );
			Queue_t tAll ( EVexSortFunc ( iFunc ), false, 3000, tState );
			for ( int i = 1; i <= 3000; i++ )
			{
				const uint32_t uRandom = vexRand ();
				const float fPrice = uRandom % 11 ? float ( uRandom % 50 ) : std::numeric_limits<float>::quiet_NaN ();
				for ( Queue_t * pQueue : { &tHeap, &tKbuffer, &tAll } )
					pQueue->Push ( uint64_t ( i ) * 7919 % 3001, int ( uRandom >> 8 & 15 ), uRandom >> 12 & 3, fPrice );
			}
			std::string sBest = tAll.Flatten ();
			size_t iEnd = 0;
			for ( int i = 0; i < iMaxMatches; i++ )
				iEnd = sBest.find ( ' ', iEnd ) + 1;
			sBest.resize ( iEnd );
			EXPECT_EQ ( sBest, tHeap.Flatten () ) << iFunc << ' ' << iMaxMatches;
			EXPECT_EQ ( sBest, tKbuffer.Flatten () ) << iFunc << ' ' << iMaxMatches;
		}
}

/// More than there is room for at first; some come as the best so far, and some as the worst.
TEST ( MatchQueues, KeepManyMatches )
{
	constexpr int MATCHES = 30000;
	constexpr int MOST = INT32_MAX / 8; // rows for all of them would take more memory than there is
	for ( bool bKbuffer : { false, true } )
		for ( int iMaxMatches : { 5000, 20000, 40000, MOST } )
			for ( int iStep : { 1, MATCHES - 1, 7919 } )
			{
				Queue_t tQueue ( FUNC_GENERIC2, bKbuffer, iMaxMatches, PriceThenGid ( true ), false );
				for ( int i = 0; i < MATCHES; i++ )
				{
					const int iPrice = int ( int64_t ( i ) * iStep % MATCHES );
					tQueue.Push ( uint64_t ( iPrice ) + 1, 1, 0, float ( iPrice ) );
					if ( bKbuffer )
						continue;
					// seen by expressions at any time
					const int iWorst = int ( ( *tQueue.m_pSorter->GetWorst () )->m_uDocID ) - 1;
					ASSERT_TRUE ( iStep > 1 || iWorst == std::max ( 0, i + 1 - iMaxMatches ) );
				}
				std::string sExpected;
				for ( int i = 0; i < std::min ( iMaxMatches, MATCHES ); i++ )
					sExpected += std::to_string ( MATCHES - i ) + " ";
				EXPECT_EQ ( sExpected, tQueue.Flatten () ) << bKbuffer << ' ' << iMaxMatches << ' ' << iStep;
			}
}

/// Comparing two texts takes longer than all else.
TEST ( MatchQueues, CompareFewTexts )
{
	constexpr int MATCHES = 1000;
	static int iCompared;
	iCompared = 0;
	CVexMatchComparatorState tState;
	tState.m_eKeypart[0] = VEX_KEYPART_STRING;
	tState.m_tLocator[0] = { 0, 64, true };
	tState.m_fnStrCmp = [] ( const uint8_t * a, const uint8_t * b, StringSource_e, int, int )
	{
		iCompared++;
		return a < b ? -1 : int ( a > b ); // nobody reads these texts
	};
	Queue_t tQueue ( FUNC_GENERIC2, false, MATCHES, tState, false );
	for ( int i = 1; i <= MATCHES; i++ )
		tQueue.Push ( uint64_t ( i * 379 % 1009 ), 1, uint32_t ( i * 379 % 1009 ) );
	const std::string sFound = tQueue.Flatten ();
	EXPECT_EQ ( "1 2 3 4 5 ", sFound.substr ( 0, 10 ) );
	EXPECT_LT ( iCompared, MATCHES * 15 );
}

/// The last hour, day, week, 30 days and 90 days; in each of them the older match weighs more.
TEST ( MatchQueues, SortByTimeSegments )
{
	CVexMatchComparatorState tState;
	tState.m_eKeypart[0] = VEX_KEYPART_INT;
	tState.m_tLocator[0] = { 0, 32, true };
	Queue_t tQueue ( FUNC_TIMESEGS, false, 20, tState );
	int iWeight = 0;
	for ( int iAge : { 0, 3500, 3700, 86300, 86500, 604700, 604900, 2591900, 2592100, 7775900, 7776100, 1000000000 } )
	{
		iWeight++;
		tQueue.Push ( uint64_t ( iWeight ), iWeight, uint32_t ( time ( nullptr ) - iAge ) );
	}
	EXPECT_EQ ( "2 1 4 3 6 5 8 7 10 9 12 11 ", tQueue.Flatten () );
}

/// Of batches that are mostly better than the worst many matches gather, so they are tried with keys that rise, fall
/// and jump, with single matches in between, and with somebody who looks at the worst match.
TEST ( MatchQueues, KeepTheSameOfBatches )
{
	vexSrand ( 2 );
	for ( int iFunc = FUNC_REL_DESC; iFunc <= FUNC_EXPR; iFunc++ )
		for ( int iMaxMatches : { 1, 10, 200, 700 } )
			for ( int iSlope : { -1, 0, 1 } )
			{
				const CVexMatchComparatorState tState = PriceThenGid ( vexRand () & 1 );
				const bool bWatched = vexRand () & 1;
				Queue_t tSingle ( EVexSortFunc ( iFunc ), false, iMaxMatches, tState, false );
				Queue_t tBatches ( EVexSortFunc ( iFunc ), false, iMaxMatches, tState, false );
				uint64_t uDocid = 0;
				for ( int iBatch = 0; iBatch < 8; iBatch++ )
				{
					CVexFixedVector<CVexMatch> dMatches ( 1 + vexRand () % 1100 );
					for ( CVexMatch & tMatch : dMatches )
					{
						uDocid += 1 + vexRand () % 3;
						const int iKey = iSlope * int ( uDocid / 20 ) + int ( vexRand () % 5 );
						const float fPrice =
							vexRand () % 50 ? float ( iKey ) : std::numeric_limits<float>::quiet_NaN ();
						tSingle.Fill ( tMatch, uDocid, iKey, vexRand () & 3, fPrice );
						tSingle.m_pSorter->Push ( tMatch );
					}
					const int64_t iSingle = vexRand () % 4 ? 0 : dMatches.GetLength () / 2;
					tBatches.m_pSorter->PushAll ( { &dMatches[iSingle], dMatches.GetLength () - iSingle } );
					for ( int64_t i = 0; i < iSingle; i++ )
						tBatches.m_pSorter->Push ( dMatches[i] );
					if ( bWatched )
						EXPECT_EQ ( ( *tSingle.m_pSorter->GetWorst () )->m_uDocID,
							( *tBatches.m_pSorter->GetWorst () )->m_uDocID );
				}
				EXPECT_EQ ( tSingle.m_pSorter->GetTotalCount (), tBatches.m_pSorter->GetTotalCount () );
				EXPECT_EQ ( tSingle.Flatten (), tBatches.Flatten () ) << iFunc << ' ' << iMaxMatches << ' ' << iSlope;
			}
}
