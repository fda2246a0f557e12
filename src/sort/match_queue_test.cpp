/*
 * Feeds sorters from CreatePlainQueue() with matches and compares what they keep with written-out
 * lists or with a plain model that sorts what it has seen. Queue_t ties a sorter to a schema of
 * two columns for the tests that need no more, while ToLayout_t and CreateOrder() serve the random
 * test in which layouts change. Flatten() empties a sorter, so it comes after all other checks of
 * it. Random tests set a fixed seed first and so draw the same numbers each time.
 */
#include "base/random.h"
#include "index/packed_attrs.h"
#include "index/result_schema.h"
#include "sort/match_order.h"
#include "sort/plain_queues.h"

#include <array>
#include <cstring>
#include <ctime>
#include <deque>
#include <gtest/gtest.h>
#include <limits>
#include <set>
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

	// The kept document, then the dropped ones: "5; 4" means 5 came in and 4 went, "0;" that the
	// match was refused.
	std::string Pushed () const
	{
		std::string sResult = std::to_string ( m_pSorter->m_iJustPushed ) + ";";
		for ( uint64_t uDocid : m_pSorter->m_dJustPopped )
			sResult += " " + std::to_string ( uDocid );
		return sResult;
	}

	std::string Flatten ()
	{
		// GetLength() has to be asked first, as Flatten() writes that many matches and leaves the
		// queue empty.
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
	// The locators are written out and rely on the order of AddAttr() in Queue_t: gid takes the
	// first 32 bits of the dynamic row, price the next 32. Only the bit of the first key is ever
	// set in m_uAttrDesc, so gid keeps its direction.
	CVexMatchComparatorState tState;
	tState.m_eKeypart[0] = VEX_KEYPART_FLOAT;
	tState.m_tLocator[0] = { 32, 32, true };
	tState.m_eKeypart[1] = VEX_KEYPART_INT;
	tState.m_tLocator[1] = { 0, 32, true };
	tState.m_uAttrDesc = bPriceDesc ? 1 : 0;
	return tState;
}

/// Changes the places of the columns. The rows own their texts.
struct ToLayout_t : IVexMatchProcessor
{
	const CVexSchema & m_tFrom;
	const CVexSchema & m_tTo;

	ToLayout_t ( const CVexSchema & tFrom, const CVexSchema & tTo ) : m_tFrom ( tFrom ), m_tTo ( tTo ) {}
	void Process ( CVexMatch * pMatch ) override
	{
		CVexMatch tRow;
		tRow.Reset ( m_tTo.GetDynamicSize () );
		for ( int i = 0; i < m_tFrom.GetAttrsCount (); i++ )
			tRow.SetAttr ( m_tTo.GetAttr ( m_tFrom.GetAttr ( i ).m_sName.cstr () )->m_tLocator,
				pMatch->GetAttr ( m_tFrom.GetAttr ( i ).m_tLocator ) );
		// The match gets the new row, and the old one goes with tRow. Texts were carried over as
		// pointers, so they still have one owner; a match alone can't free them, as that takes a
		// schema.
		std::swap ( tRow.m_pDynamic, pMatch->m_pDynamic );
	}
	static CVexSchema * CreateSchema ( int iLayout )
	{
		const CVexColumnInfo dColumns[] = {
			{ "gid", VEX_ATTR_INTEGER }, { "price", VEX_ATTR_FLOAT }, { "name", VEX_ATTR_STRINGPTR } };
		CVexSchema * pSchema = new CVexSchema;
		// Rotates the columns: layout 1 gives price, name, gid.
		for ( int i = 0; i < 3; i++ )
			pSchema->AddAttr ( dColumns[( i + iLayout ) % 3], true );
		return pSchema;
	}
};

struct Ids_t : IVexMatchProcessor
{
	std::vector<uint64_t> m_dIds;
	void Process ( CVexMatch * pMatch ) override { m_dIds.push_back ( pMatch->m_uDocID ); }
};

std::string TextOf ( const CVexMatch & tMatch, const CVexAttrLocator & tLocator )
{
	const uint8_t * pText;
	// The length counts the closing zero too if that was packed, as it is below: "5000" comes back
	// with 5 characters. Both sides of a comparison have it.
	const int iLength = vexUnpackPtrAttr ( reinterpret_cast<const uint8_t *> ( tMatch.GetAttr ( tLocator ) ), &pText );
	return { reinterpret_cast<const char *> ( pText ), size_t ( iLength ) };
}

/// By a text, or by two numbers.
CVexMatchComparatorState CreateOrder ( const CVexSchema & tSchema, bool bByText )
{
	// Taken for its random direction and its second key. The locators must be replaced, since here
	// the columns may stand elsewhere than in Queue_t.
	CVexMatchComparatorState tState = PriceThenGid ( vexRand () & 1 );
	tState.m_eKeypart[0] = bByText ? VEX_KEYPART_STRINGPTR : VEX_KEYPART_FLOAT;
	tState.m_tLocator[0] = tSchema.GetAttr ( bByText ? "name" : "price" )->m_tLocator;
	tState.m_tLocator[1] = tSchema.GetAttr ( "gid" )->m_tLocator;
	// strcmp() needs a closing zero, so texts have to be packed with theirs.
	tState.m_fnStrCmp = [] ( const uint8_t * a, const uint8_t * b, StringSource_e, int, int )
	{ return strcmp ( reinterpret_cast<const char *> ( a ), reinterpret_cast<const char *> ( b ) ); };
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
		// Refused matches count as well, here document 6.
		EXPECT_EQ ( 7, tQueue.m_pSorter->GetTotalCount () );
		EXPECT_EQ ( "5 2 7 ", tQueue.Flatten () );
	}
}

TEST ( MatchQueues, PutNoNumberBehindAllNumbers )
{
	for ( bool bDesc : { true, false } )
	{
		// Room for all 40, so nothing is dropped and only the order is at stake.
		Queue_t tQueue ( FUNC_GENERIC2, true, 40, PriceThenGid ( bDesc ) );
		std::string sExpected;
		for ( int i = 1; i <= 40; i++ )
		{
			tQueue.Push ( i, 1, 0, i == 21 ? std::numeric_limits<float>::quiet_NaN () : float ( i ) );
			// Document 21 has no number for a price. Descending, the turn of 21 would come at i =
			// 20, ascending at i = 21; it is left out there and expected at the very end in both
			// directions.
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
	// Relies on the sort functions having consecutive values.
	for ( int iFunc = FUNC_REL_DESC; iFunc <= FUNC_EXPR; iFunc++ )
		for ( int iMaxMatches : { 1, 7, 100 } )
		{
			const CVexMatchComparatorState tState = PriceThenGid ( iFunc & 1 );
			Queue_t tHeap ( EVexSortFunc ( iFunc ), false, iMaxMatches, tState );
			Queue_t tKbuffer ( EVexSortFunc ( iFunc ), true, iMaxMatches, tState );
			// Has room for everything pushed, so its order is the reference for the two small
			// queues.
			Queue_t tAll ( EVexSortFunc ( iFunc ), false, 3000, tState );
			for ( int i = 1; i <= 3000; i++ )
			{
				// One random number supplies weight, gid and price, and all three queues get the
				// same match. Few distinct values make many ties: 16 weights, 4 gids and 50
				// prices, besides the prices that are no number. The ids i * 7919 % 3001 are 1 to
				// 3000, each once, out of order: 1917, 833 and so on.
				const uint32_t uRandom = vexRand ();
				const float fPrice = uRandom % 11 ? float ( uRandom % 50 ) : std::numeric_limits<float>::quiet_NaN ();
				for ( Queue_t * pQueue : { &tHeap, &tKbuffer, &tAll } )
					pQueue->Push ( uint64_t ( i ) * 7919 % 3001, int ( uRandom >> 8 & 15 ), uRandom >> 12 & 3, fPrice );
			}
			std::string sBest = tAll.Flatten ();
			// Steps over one id and its space at a time, so "5 2 7 " is cut to "5 " when one match
			// is wanted.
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
	// Four times this still fits an int, which matters as the queue multiplies the number of
	// wanted matches by up to 4 to find its room: 268435455 * 4 = 1073741820.
	constexpr int MOST = INT32_MAX / 8; // rows for all of them would take more memory than there is
	for ( bool bKbuffer : { false, true } )
		for ( int iMaxMatches : { 5000, 20000, 40000, MOST } )
			for ( int iStep : { 1, MATCHES - 1, 7919 } )
			{
				Queue_t tQueue ( FUNC_GENERIC2, bKbuffer, iMaxMatches, PriceThenGid ( true ), false );
				for ( int i = 0; i < MATCHES; i++ )
				{
					// Step 1 makes prices rise, so each match is the best so far. Step 29999 gives
					// 0, 29999, 29998 and so on, falling after the first. 7919 shares no factor
					// with 30000, so the prices jump about and still come once each.
					const int iPrice = int ( int64_t ( i ) * iStep % MATCHES );
					tQueue.Push ( uint64_t ( iPrice ) + 1, 1, 0, float ( iPrice ) );
					if ( bKbuffer )
						continue;
					// seen by expressions at any time
					const int iWorst = int ( ( *tQueue.m_pSorter->GetWorst () )->m_uDocID ) - 1;
					// With rising prices the worst kept one is known at any moment: after i = 5999
					// with 5000 wanted, prices 1000 to 5999 remain. For the other steps the call
					// only has to do no harm to the result.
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
	// Static, because a lambda that captures could not become the plain function pointer that the
	// state takes.
	static int iCompared;
	iCompared = 0;
	CVexMatchComparatorState tState;
	tState.m_eKeypart[0] = VEX_KEYPART_STRING;
	// Covers gid and price together and reads them as a pointer. The price stays 0, so comparing
	// the addresses orders matches by gid, which equals the id.
	tState.m_tLocator[0] = { 0, 64, true };
	tState.m_fnStrCmp = [] ( const uint8_t * a, const uint8_t * b, StringSource_e, int, int )
	{
		iCompared++;
		return a < b ? -1 : int ( a > b ); // nobody reads these texts
	};
	Queue_t tQueue ( FUNC_GENERIC2, false, MATCHES, tState, false );
	// 1009 is prime, so no two of these ids are equal.
	for ( int i = 1; i <= MATCHES; i++ )
		tQueue.Push ( uint64_t ( i * 379 % 1009 ), 1, uint32_t ( i * 379 % 1009 ) );
	const std::string sFound = tQueue.Flatten ();
	EXPECT_EQ ( "1 2 3 4 5 ", sFound.substr ( 0, 10 ) );
	// Sorting 1000 texts takes about 1000 * 10 comparisons, as 2^10 is 1024. The bound leaves half
	// as much again for finding the worst match.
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
	// Inner limits have an age 100 seconds to each side, such as 3500 and 3700 around the hour.
	// The sorter reads the clock a little before this loop does, and that margin keeps the delay
	// from moving a match to another segment.
	for ( int iAge : { 0, 3500, 3700, 86300, 86500, 604700, 604900, 2591900, 2592100, 7775900, 7776100, 1000000000 } )
	{
		iWeight++;
		tQueue.Push ( uint64_t ( iWeight ), iWeight, uint32_t ( time ( nullptr ) - iAge ) );
	}
	EXPECT_EQ ( "2 1 4 3 6 5 8 7 10 9 12 11 ", tQueue.Flatten () );
}

/// Matches come alone and in batches, with keys that rise, fall and jump with the ids. Meanwhile columns change places,
/// others look at what is kept, and somebody begins to follow the worst match.
TEST ( MatchQueues, KeepTheBestWhateverHappens )
{
	using IsLess_fn = bool ( * ) ( const CVexMatch &, const CVexMatch &, const CVexMatchComparatorState & );
	// Indexed by the sort function, so the order has to be that of EVexSortFunc.
	const IsLess_fn dIsLess[] = { MatchRelevanceLt_fn::IsLess, MatchAttrLt_fn::IsLess, MatchAttrGt_fn::IsLess,
		MatchTimeSegments_fn::IsLess, MatchGeneric2_fn::IsLess, MatchGeneric3_fn::IsLess, MatchGeneric4_fn::IsLess,
		MatchGeneric5_fn::IsLess, MatchExpr_fn::IsLess };
	const int dMaxMatches[] = { 1, 2, 10, 200, 700, 5000 };
	vexSrand ( 2 );
	// Nine functions times six sizes, ten times over.
	for ( int iRun = 0; iRun < 540; iRun++ )
	{
		const int iFunc = iRun % 9;
		const int iMaxMatches = dMaxMatches[iRun / 9 % 6];
		const int iSlope = int ( vexRand () % 3 ) - 1;
		// The model stays in this layout throughout, whatever the sorter's columns do.
		const CVexScopedPtr<CVexSchema> pModelSchema ( ToLayout_t::CreateSchema ( 0 ) );
		const CVexMatchComparatorState tOrder =
			CreateOrder ( *pModelSchema, iFunc != FUNC_TIMESEGS && iFunc != FUNC_EXPR && vexRand () & 1 );
		const CVexScopedPtr<IVexMatchSorter> pSorter (
			CreatePlainQueue ( EVexSortFunc ( iFunc ), false, iMaxMatches, true, vexRand () % 8 == 0 ) );
		CVexSchema * pSchema = ToLayout_t::CreateSchema ( 0 );
		pSorter->SetState ( tOrder );
		pSorter->SetSchema ( pSchema, false );
		// Read back from the sorter, so that the model compares by the same m_iNow and the times
		// made from it below fit.
		const CVexMatchComparatorState tModelOrder = pSorter->GetState ();
		// Asked for once and then kept: the sorter updates the pointer behind it, also when its
		// rows move.
		const CVexMatch * const * ppWorst = nullptr;

		// A deque leaves its elements in place as it grows, so the pointers in dBest stay valid.
		std::deque<CVexMatch> dAll;
		std::vector<const CVexMatch *> dBest;
		uint64_t uDocid = 0;
		for ( int iRound = 0; iRound < 8; iRound++ )
		{
			// All ids of the round are greater. If the worst match has weight 20 and an id up to
			// this one, GetLeastWeight() may answer 21, as a later document of weight 20 would
			// lose the tie.
			const uint64_t uLastDocid = uDocid;
			CVexFixedVector<CVexMatch> dMatches ( 1 + vexRand () % 1100 );
			std::set<uint64_t> hRefused;
			for ( CVexMatch & tMatch : dMatches )
			{
				uDocid += 1 + vexRand () % 3;
				// Keys drift with the ids in the direction of the slope. The random part repeats
				// keys among neighbours, so that ties occur.
				const int iKey = iSlope * int ( uDocid / 20 ) + int ( vexRand () % 5 );
				// Ids stay within 26400, so keys lie between -1320 and 1324 and each name has four
				// digits. Texts of equal length sort like their numbers.
				const std::string sName = std::to_string ( 5000 + iKey );
				CVexMatch & tModel = dAll.emplace_back ();
				tModel.Reset ( pModelSchema->GetDynamicSize () );
				tModel.m_uDocID = uDocid;
				tModel.m_iWeight = iKey;
				// A negative key wraps around and gives a time before now: -1 is 3000 seconds ago.
				tModel.SetAttr (
					pModelSchema->GetAttr ( 0 ).m_tLocator, tModelOrder.m_iNow + uint32_t ( iKey * 3000 ) );
				tModel.SetAttrFloat ( pModelSchema->GetAttr ( 1 ).m_tLocator,
					vexRand () % 50 ? float ( iKey ) : std::numeric_limits<float>::quiet_NaN () );
				tModel.SetAttr ( pModelSchema->GetAttr ( 2 ).m_tLocator,
					uint64_t ( vexPackPtrAttr (
						reinterpret_cast<const uint8_t *> ( sName.c_str () ), int ( sName.size () ) + 1 ) ) );
				dBest.push_back ( &tModel );

				tMatch.Combine ( tModel, pModelSchema->GetDynamicSize () );
				ToLayout_t ( *pModelSchema, *pSchema ).Process ( &tMatch );
				// Only predictions, and the match is pushed all the same. Both calls may make the
				// queue drop its surplus, which must not change the result either.
				if ( tMatch.m_iWeight < pSorter->GetLeastWeight ( uLastDocid ) ||
					 pSorter->RefusesBetween ( tMatch, tMatch ) )
					hRefused.insert ( uDocid );
			}
			for ( int64_t iFrom = 0, iCount; iFrom < dMatches.GetLength (); iFrom += iCount )
			{
				iCount = std::min<int64_t> ( dMatches.GetLength () - iFrom, vexRand () & 1 ? 1 : 1 + vexRand () % 600 );
				if ( iCount == 1 )
					pSorter->Push ( dMatches[iFrom] );
				else
					pSorter->PushAll ( { &dMatches[iFrom], iCount } );
			}
			std::ranges::sort ( dBest,
				[&] ( const CVexMatch * a, const CVexMatch * b ) { return dIsLess[iFunc]( *b, *a, tModelOrder ); } );
			// What falls out here can't come back, since further matches only push it down.
			dBest.resize ( std::min<size_t> ( dBest.size (), iMaxMatches ) );

			ASSERT_EQ ( dBest.size (), pSorter->GetLength () ) << iRun;
			for ( const CVexMatch * pMatch : dBest )
				ASSERT_FALSE ( hRefused.contains ( pMatch->m_uDocID ) ) << iRun;
			if ( ppWorst )
				ASSERT_EQ ( dBest.back ()->m_uDocID, ( *ppWorst )->m_uDocID ) << iRun;
			if ( vexRand () % 16 == 0 )
				ppWorst = pSorter->GetWorst ();
			if ( vexRand () & 1 )
			{
				const bool bInOrder = vexRand () & 1;
				Ids_t tKept;
				pSorter->Finalize ( tKept, bInOrder );
				std::vector<uint64_t> dExpected;
				for ( const CVexMatch * pMatch : dBest )
					dExpected.push_back ( pMatch->m_uDocID );
				if ( !bInOrder )
				{
					// Out of result order, Finalize() promises the right set and no sequence.
					std::ranges::sort ( dExpected );
					std::ranges::sort ( tKept.m_dIds );
				}
				ASSERT_EQ ( dExpected, tKept.m_dIds ) << iRun << ' ' << bInOrder;
			}
			if ( vexRand () % 4 == 0 )
			{
				const CVexScopedPtr<CVexSchema> pOld ( pSchema );
				pSchema = ToLayout_t::CreateSchema ( int ( vexRand () % 3 ) );
				ToLayout_t tConversion ( *pOld, *pSchema );
				// The order matters: Finalize() first converts the kept rows in place, then
				// SetSchema() frees the others by the old schema. So pOld has to live to the end
				// of the block.
				pSorter->Finalize ( tConversion, false );
				pSorter->SetSchema ( pSchema, false );
			}
		}

		EXPECT_EQ ( int64_t ( dAll.size () ), pSorter->GetTotalCount () );
		CVexFixedVector<CVexMatch> dKept ( pSorter->GetLength () );
		ASSERT_EQ ( dBest.size (), pSorter->Flatten ( dKept.Begin (), -1 ) );
		for ( size_t i = 0; i < dBest.size (); i++ )
		{
			ASSERT_EQ ( dBest[i]->m_uDocID, dKept[i].m_uDocID ) << iRun << ' ' << i;
			ASSERT_EQ ( dBest[i]->m_iWeight, dKept[i].m_iWeight );
			// Each side is read by its own layout, which shows that texts stayed with their
			// documents through the conversions.
			ASSERT_EQ ( TextOf ( *dBest[i], pModelSchema->GetAttr ( "name" )->m_tLocator ),
				TextOf ( dKept[i], pSchema->GetAttr ( "name" )->m_tLocator ) );
			pSchema->FreeDataPtrs ( dKept[i] );
		}
		// The texts packed for the model are freed here. Those in dKept were the sorter's own and
		// are already gone.
		for ( CVexMatch & tMatch : dAll )
			pModelSchema->FreeDataPtrs ( tMatch );
	}
}

/// An update may change the texts of rows while these are sorted.
TEST ( MatchQueues, KeepToTheirRowsWhileKeysChange )
{
	vexSrand ( 3 );
	CVexMatchComparatorState tState;
	tState.m_eKeypart[0] = VEX_KEYPART_STRING;
	tState.m_tLocator[0] = { 0, 64, true };
	// Answers at random, even for the same pair. No order can be expected then, so the checks
	// below are on how many rows are kept and that they differ.
	tState.m_fnStrCmp = [] ( const uint8_t *, const uint8_t *, StringSource_e, int, int )
	{ return int ( vexRand () % 3 ) - 1; };
	for ( int iRun = 0; iRun < 42; iRun++ )
	{
		const int iMaxMatches = std::array{ 1, 2, 33, 40, 500, 4100 }[iRun % 6];
		Queue_t tQueue ( FUNC_GENERIC2, iRun % 5 == 0, iMaxMatches, tState, iRun % 7 == 0 );
		uint64_t uDocid = 0;
		for ( int iRound = 0; iRound < 10; iRound++ )
		{
			CVexFixedVector<CVexMatch> dMatches ( 1 + vexRand () % 2000 );
			for ( CVexMatch & tMatch : dMatches )
			{
				++uDocid;
				tQueue.Fill ( tMatch, uDocid, 1, uint32_t ( uDocid ), 1.0f );
			}
			if ( vexRand () & 1 )
				tQueue.m_pSorter->PushAll ( dMatches );
			else
				for ( CVexMatch & tMatch : dMatches )
					tQueue.m_pSorter->Push ( tMatch );
			if ( vexRand () % 8 == 0 )
				tQueue.m_pSorter->GetWorst ();
			if ( vexRand () % 3 == 0 )
				tQueue.m_pSorter->RefusesBetween ( dMatches[0], dMatches[0] );
			const size_t uKept = size_t ( std::min<uint64_t> ( uDocid, uint64_t ( iMaxMatches ) ) );
			ASSERT_EQ ( uKept, tQueue.m_pSorter->GetLength () );
			if ( vexRand () % 3 )
				continue;
			Ids_t tKept;
			tQueue.m_pSorter->Finalize ( tKept, vexRand () & 1 );
			// A row lost or listed twice would make the set smaller than the count.
			ASSERT_EQ ( uKept, std::set<uint64_t> ( tKept.m_dIds.begin (), tKept.m_dIds.end () ).size () ) << iRun;
		}
		tQueue.Flatten ();
	}
}
