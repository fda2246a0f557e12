/*
 * Checks group sorters from outside: pushes small sets of matches, then compares the flattened
 * groups, printed as text, with what is expected. Groups_t builds a schema with one column for
 * each aggregate and a sorter over it, and its methods imitate the stages of a search: pushes of
 * single matches, batches or grouped rows, the end of an index, the move to a standalone schema,
 * and the final flattening. Flatten() empties the sorter, so it comes last in a test. The limits
 * are tiny in most tests, so that a few pushes fill the sorter and force it to cut groups.
 */
#include "base/random.h"
#include "index/packed_attrs.h"
#include "index/result_schema.h"
#include "sort/group_sorters.h"
#include "sort/match_conversion.h"

#include <gtest/gtest.h>
#include <map>
#include <numeric>
#include <set>
#include <string>

namespace
{
// Empty pools will do, since the tests that convert matches group by plain numbers and their texts
// are packed blocks owned by the matches.
class NoPools_c : public MatchesToNewSchema_c
{
public:
	using MatchesToNewSchema_c::MatchesToNewSchema_c;

protected:
	VecTraits_T<const uint32_t> GetMVAPool ( const CVexMatch * ) override { return {}; }
	VecTraits_T<const uint8_t> GetStringPool ( const CVexMatch * ) override { return {}; }
	bool GetArenaProhibitFlag ( const CVexMatch * ) override { return true; }
};

/// An average that becomes a sum again is rounded.
std::string Print ( double fValue )
{
	// Expected and flattened averages both pass through here, so differences behind the third
	// decimal don't count.
	return vexFormat ( "%.3f", fValue ).cstr ();
}

struct Order_t
{
	const char * m_sColumn; ///< null for the document id
	bool m_bDesc;
};

/// Groups by the column "key", over rows that carry "v" in every aggregate.
struct Groups_t
{
	CVexSchema m_tIndex;
	CVexGroupSorterSettings m_tSettings;
	CVexScopedPtr<IVexMatchSorter> m_pSorter;
	CVexScopedPtr<IVexSchema> m_pOldSchema;
	const uint32_t * m_pLists = nullptr;

	Groups_t (
		int iMaxMatches, int iPerGroup, bool bNotify, std::initializer_list<Order_t> dOrder, bool bLists = false )
	{
		// Handed over to the sorter at the end; MakeStandalone() fetches it back from there to
		// delete it.
		CVexRsetSchema * pSchema = new CVexRsetSchema;
		*pSchema = m_tIndex;
		auto fnAdd = [&] ( const char * sName, EVexAttr eType, EVexAggrFunc eFunc = VEX_AGGR_NONE )
		{
			CVexColumnInfo tCol ( sName, eType );
			tCol.m_eAggrFunc = eFunc;
			// Room for a double. A 32-bit float could not add up the values in
			// AddsUpInDoublePrecision.
			if ( eType == VEX_ATTR_FLOAT )
				tCol.m_tLocator.m_iBitCount = 64;
			pSchema->AddAttr ( tCol, true );
			return pSchema->GetAttr ( sName )->m_tLocator;
		};
		// With bLists the column holds an offset into the pool of lists instead of the key itself.
		const CVexAttrLocator tKey = fnAdd ( "key", bLists ? VEX_ATTR_UINT32SET : VEX_ATTR_BIGINT );
		m_tSettings.m_tDistinctLoc = fnAdd ( "v", VEX_ATTR_INTEGER );
		fnAdd ( "sum", VEX_ATTR_INTEGER, VEX_AGGR_SUM );
		fnAdd ( "min", VEX_ATTR_BIGINT, VEX_AGGR_MIN );
		fnAdd ( "max", VEX_ATTR_INTEGER, VEX_AGGR_MAX );
		fnAdd ( "avg", VEX_ATTR_FLOAT, VEX_AGGR_AVG );
		fnAdd ( "fsum", VEX_ATTR_FLOAT, VEX_AGGR_SUM );
		fnAdd ( "texts", VEX_ATTR_STRINGPTR, VEX_AGGR_CAT );
		m_tSettings.m_tLocGroupby = fnAdd ( "@groupby", VEX_ATTR_BIGINT );
		m_tSettings.m_tLocCount = fnAdd ( "@count", VEX_ATTR_BIGINT );
		m_tSettings.m_tLocDistinct = fnAdd ( "@distinct", VEX_ATTR_INTEGER );
		m_tSettings.m_bDistinct = true;
		m_tSettings.m_eDistinctAttr = VEX_ATTR_INTEGER;
		m_tSettings.m_bMVA = bLists;
		m_tSettings.m_pGrouper = CreateGrouperAttr ( tKey, VEX_ATTR_BIGINT );

		CVexMatchComparatorState tOrder;
		int iKey = 0;
		for ( const Order_t & tKeyOrder : dOrder )
		{
			if ( tKeyOrder.m_sColumn )
			{
				const CVexColumnInfo & tCol = *pSchema->GetAttr ( tKeyOrder.m_sColumn );
				tOrder.m_eKeypart[iKey] = tCol.m_eAttrType == VEX_ATTR_FLOAT ? VEX_KEYPART_FLOAT : VEX_KEYPART_INT;
				tOrder.m_tLocator[iKey] = tCol.m_tLocator;
			}
			// Bit i is set when key i descends: { BY_COUNT, BY_ID } gives 1, { BY_COUNT, BY_KEY }
			// gives 3. A null column leaves the kind of key at its default, the document id.
			tOrder.m_uAttrDesc |= uint32_t ( tKeyOrder.m_bDesc ) << iKey++;
		}
		// Within a group the heavier match is better, and of equal weights the one with the lower
		// id.
		m_pSorter = CreateGroupSorter ( FUNC_REL_DESC, FUNC_GENERIC2, iMaxMatches, iPerGroup, m_tSettings, bNotify );
		m_pSorter->SetState ( {} );
		// Before SetSchema(), which looks at this order to tell whether cutting needs distinct
		// counts or final values.
		m_pSorter->SetGroupState ( tOrder );
		m_pSorter->SetSchema ( pSchema, false );
	}

	// Asks the sorter for its current schema, so that it stays right after MakeStandalone() has
	// replaced the first one.
	const CVexAttrLocator & Locator ( const char * sName ) const
	{
		return m_pSorter->GetSchema ()->GetAttr ( sName )->m_tLocator;
	}

	void Fill ( CVexMatch & tMatch, uint64_t uDocid, int64_t iKey, uint32_t uValue, int iWeight ) const
	{
		tMatch.Reset ( m_pSorter->GetSchema ()->GetDynamicSize () );
		tMatch.m_uDocID = uDocid;
		tMatch.m_iWeight = iWeight;
		tMatch.m_iTag = -1;
		tMatch.SetAttr ( Locator ( "key" ), uint64_t ( iKey ) );
		for ( const char * sName : { "v", "sum", "min", "max" } )
			tMatch.SetAttr ( Locator ( sName ), uValue );
		tMatch.SetAttrFloat ( Locator ( "avg" ), float ( uValue ) );
		tMatch.SetAttrFloat ( Locator ( "fsum" ), float ( uValue ) );
		const std::string sText = std::to_string ( uValue );
		// The match owns this block, so whoever fills a match has to call FreeDataPtrs() before
		// filling it again or dropping it.
		tMatch.SetAttr ( Locator ( "texts" ),
			reinterpret_cast<uint64_t> (
				vexPackPtrAttr ( reinterpret_cast<const uint8_t *> ( sText.data () ), int ( sText.size () ) ) ) );
	}

	// True when the match opened a group. The sorter keeps a copy, so the texts of the local match
	// are freed here.
	bool Push ( uint64_t uDocid, int64_t iKey, uint32_t uValue = 1, int iWeight = 1 )
	{
		CVexMatch tMatch;
		Fill ( tMatch, uDocid, iKey, uValue, iWeight );
		const bool bAdded = m_pSorter->Push ( tMatch );
		m_pSorter->GetSchema ()->FreeDataPtrs ( tMatch );
		return bAdded;
	}

	void PushAll ( std::vector<CVexMatch> & dMatches )
	{
		m_pSorter->PushAll ( { dMatches.data (), int64_t ( dMatches.size () ) } );
		// Leaves the matches ready to be filled again, as the batches of AgreesWithAMapOfAllGroups
		// are.
		for ( CVexMatch & tMatch : dMatches )
			m_pSorter->GetSchema ()->FreeDataPtrs ( tMatch );
	}

	void PushGrouped ( uint64_t uDocid, uint32_t uValue, int iDistinct, bool bNewSet )
	{
		CVexMatch tMatch;
		Fill ( tMatch, uDocid, 1, uValue, 1 );
		tMatch.SetAttr ( Locator ( "@groupby" ), 1 );
		// Each row speaks for a group of two matches with the key 1, so the expected counts grow
		// by 2 for each result.
		tMatch.SetAttr ( Locator ( "@count" ), 2 );
		tMatch.SetAttr ( Locator ( "@distinct" ), uint64_t ( iDistinct ) );
		m_pSorter->PushGrouped ( tMatch, bNewSet );
		m_pSorter->GetSchema ()->FreeDataPtrs ( tMatch );
	}

	/// One of several indexes has no more matches.
	void EndIndex ()
	{
		struct Nothing_c : IVexMatchProcessor
		{
			void Process ( CVexMatch * ) override {}
		} tNothing;
		// The processor does nothing; what matters is that groups take their final form, which the
		// next push has to undo.
		m_pSorter->Finalize ( tNothing, false );
	}

	/// What the end of each search does: matches leave their index.
	void MakeStandalone ()
	{
		// Owns the old schema until the end of this method, because SetSchema() below still needs
		// it to move locators and to free what has its layout.
		CVexScopedPtr<IVexSchema> pOld ( const_cast<IVexSchema *> ( m_pSorter->GetSchema () ) );
		CVexSchema * pNew = vexCreateStandaloneSchema ( *pOld );
		NoPools_c tConversion ( pOld.Ptr (), pNew );
		// Must come before SetSchema(): it converts the rows from the old layout to the new one.
		m_pSorter->Finalize ( tConversion, false );
		m_pSorter->SetSchema ( pNew, true );
	}

	// The document just pushed, or 0, then those dropped for it in the order in which the sorter
	// names them: "3; 1".
	std::string Reported () const
	{
		std::string sResult = std::to_string ( m_pSorter->m_iJustPushed ) + ";";
		for ( uint64_t uDocid : m_pSorter->m_dJustPopped )
			sResult += " " + std::to_string ( uDocid );
		return sResult;
	}

	std::string Flatten ( std::initializer_list<const char *> dColumns )
	{
		CVexFixedVector<CVexMatch> dMatches ( m_pSorter->GetLength () );
		// The negative tag leaves the tags of the matches alone.
		const int iCount = m_pSorter->Flatten ( dMatches.Begin (), -1 );
		std::string sResult;
		for ( int i = 0; i < iCount; i++ )
		{
			sResult += std::to_string ( dMatches[i].m_uDocID );
			for ( const char * sColumn : dColumns )
			{
				const CVexColumnInfo & tCol = *m_pSorter->GetSchema ()->GetAttr ( sColumn );
				const uint64_t uValue = dMatches[i].GetAttr ( tCol.m_tLocator );
				sResult += ':';
				if ( tCol.m_eAttrType == VEX_ATTR_FLOAT )
					sResult += Print ( dMatches[i].GetAttrFloat ( tCol.m_tLocator ) );
				else if ( tCol.m_eAttrType == VEX_ATTR_STRINGPTR )
				{
					const uint8_t * pText;
					const int iLength = vexUnpackPtrAttr ( reinterpret_cast<const uint8_t *> ( uValue ), &pText );
					sResult.append ( reinterpret_cast<const char *> ( pText ), size_t ( iLength ) );
				}
				else
					sResult += std::to_string ( int64_t ( uValue ) );
			}
			// Also behind the last row, hence the space at the end of the expected strings.
			sResult += ' ';
		}
		// Flattened rows are swapped out of the sorter, so their texts belong to this array now.
		for ( CVexMatch & tMatch : dMatches )
			m_pSorter->GetSchema ()->FreeDataPtrs ( tMatch );
		return sResult;
	}
};

constexpr Order_t BY_KEY = { "@groupby", true };
constexpr Order_t BY_COUNT = { "@count", true };
// With equal counts the group whose best document has the lower id comes first.
constexpr Order_t BY_ID = { nullptr, false };
} // namespace

TEST ( GroupSorter, KeepsTheBestGroupsWhenItIsFull )
{
	// A limit of 2 gives 8 rows, of which a cut keeps 4. Keys 1 to 8 fill them; then key 3 reaches
	// a count of 3 and key 5 a count of 2. Key 9 forces the cut: 3, 5, 1 and 2 stay, and documents
	// 4, 6, 7 and 8 are dropped. Key 4 then opens its group a second time.
	Groups_t tGroups ( 2, 1, true, { BY_COUNT, BY_ID } );
	const int dKeys[] = { 1, 2, 3, 4, 5, 6, 7, 8, 3, 3, 5, 9, 4 };
	for ( int i = 0; i < 13; i++ )
	{
		EXPECT_EQ ( i < 8 || i > 10, tGroups.Push ( uint64_t ( i ) + 1, dKeys[i] ) );
		if ( i == 11 )
		{
			EXPECT_EQ ( "12; 4 6 7 8", tGroups.Reported () );
		}
	}
	// Ten groups were opened: eight at first, then 9 and again 4.
	EXPECT_EQ ( 10, tGroups.m_pSorter->GetTotalCount () );
	EXPECT_EQ ( "3:3:3 5:5:2 ", tGroups.Flatten ( { "@groupby", "@count" } ) );
}

TEST ( GroupSorter, CountsAMatchOnceWhenItsInsertionCuts )
{
	const int dKeys[] = { 1, 2, 3, 4, 5, 1, 2, 3, 4, 4, 4, 4 };
	// Eight rows are full when document 9 comes as the second of group 4. The cut to 4 rows keeps
	// groups 5, 4 and 3, so the insertion is tried again, but the match was counted before and the
	// count has to be 2, not 3.
	Groups_t tByKey ( 2, 2, false, { BY_KEY, BY_ID } );
	for ( int i = 0; i < 9; i++ )
		EXPECT_EQ ( i < 5, tByKey.Push ( uint64_t ( i ) + 1, dKeys[i] ) );
	tByKey.MakeStandalone ();
	EXPECT_EQ ( "5:1 4:2 ", tByKey.Flatten ( { "@count" } ) );

	// Here the same cut removes group 4, as groups 1 and 2 also have two matches and lower ids.
	// Document 9 opens it anew with a count of 1, and documents 10 to 12 bring it to 4.
	Groups_t tByCount ( 2, 2, false, { BY_COUNT, BY_ID } );
	for ( int i = 0; i < 12; i++ )
		tByCount.Push ( uint64_t ( i ) + 1, dKeys[i] );
	// Five groups and three second rows before the cut, then documents 9 and 10. The last two find
	// no room in their group and add nothing.
	EXPECT_EQ ( 10, tByCount.m_pSorter->GetTotalCount () );
	EXPECT_EQ ( "9:4 10:4 ", tByCount.Flatten ( { "@count" } ) );
}

TEST ( GroupSorter, CountsAllMatchesOfSeveralIndexes )
{
	Groups_t tGroups ( 2, 1, false, { BY_COUNT, BY_ID } );
	const int dKeys[] = { 1, 2, 3, 3, 3 };
	for ( int i = 0; i < 5; i++ )
	{
		// Each push but the first finds the groups in final form and has to bring them back; the
		// count of key 3 must survive that.
		tGroups.Push ( uint64_t ( i ) + 1, dKeys[i] );
		tGroups.EndIndex ();
	}
	EXPECT_EQ ( 3, tGroups.m_pSorter->GetTotalCount () );
	EXPECT_EQ ( "3:3 1:1 ", tGroups.Flatten ( { "@count" } ) );
}

/// As it counts its matches anew.
TEST ( GroupSorter, CountsTheValuesOfAGroupAnewWhenItWasCut )
{
	const struct
	{
		int iKey;
		uint32_t uValue;
	} dPushes[] = { { 1, 5 }, { 2, 5 }, { 3, 5 }, { 4, 5 }, { 5, 5 }, { 4, 7 }, { 4, 8 }, { 4, 7 } };
	// Four rows, two after a cut. Key 5 forces one that drops groups 3 and 4, so group 4 starts
	// again with document 6. Its values are then 7, 8 and 7: a count of 3 with 2 distinct values.
	// The 5 from before the cut would make it 3.
	Groups_t tGroups ( 1, 1, false, { BY_COUNT, BY_ID } );
	uint64_t uDocid = 0;
	for ( const auto & tPush : dPushes )
		tGroups.Push ( ++uDocid, tPush.iKey, tPush.uValue );
	EXPECT_EQ ( "6:4:3:2 ", tGroups.Flatten ( { "@groupby", "@count", "@distinct" } ) );
}

TEST ( GroupSorter, CountsTheValuesOfMergedResultsOnce )
{
	// With 2 rows for a group the third and the fourth find no room, with 3 only the fourth, with
	// 4 all fit. The counts must not depend on it.
	for ( int iPerGroup : { 2, 3, 4 } )
	{
		Groups_t tGroups ( 10, iPerGroup, false, { BY_KEY, BY_ID } );
		tGroups.PushGrouped ( 1, 7, 1, true );
		tGroups.PushGrouped ( 2, 7, 1, false );
		tGroups.PushGrouped ( 3, 7, 2, true );
		tGroups.PushGrouped ( 4, 8, 2, false );
		// Rows 2 and 4 continue a result whose group was counted with its first row, so the count
		// is 2 + 2 and not 8. Adding up the distinct counts of all rows would give 6.
		EXPECT_EQ ( "1:4:2 ", tGroups.Flatten ( { "@count", "@distinct" } ).substr ( 0, 6 ) );
	}
}

TEST ( GroupSorter, ReportsDocumentsOfSeveralGroupsOnce )
{
	// A list is its length followed by its values: offset 1 holds { 3, 7 }, offset 4 holds { 7 }
	// and offset 6 holds { 3 }.
	const uint32_t dLists[] = { 0, 2, 3, 7, 1, 7, 1, 3 };
	const struct
	{
		uint64_t uDocid;
		uint32_t uList;
		int iWeight;
		// Document 2 takes group 7 from document 1, which still stands for group 3 and so is not
		// reported as dropped. Only document 3 drives it out. Document 4 is the best of both
		// groups and replaces 3 and 2; document 5 is too light to be kept.
		const char * sReported;
	} dPushes[] = {
		{ 1, 1, 1, "1;" }, { 2, 4, 2, "2;" }, { 3, 6, 3, "3; 1" }, { 4, 1, 4, "4; 3 2" }, { 5, 4, 1, "0;" } };
	Groups_t tGroups ( 10, 1, true, { BY_KEY, BY_ID }, true );
	// No pool is set yet, so the match has no values and opens no group.
	EXPECT_FALSE ( tGroups.Push ( 9, 1 ) );
	tGroups.m_pSorter->SetMVAPool ( dLists, true );
	for ( const auto & tPush : dPushes )
	{
		tGroups.Push ( tPush.uDocid, tPush.uList, 1, tPush.iWeight );
		EXPECT_EQ ( tPush.sReported, tGroups.Reported () ) << tPush.uDocid;
	}
	EXPECT_EQ ( "4:7:4 4:3:3 ", tGroups.Flatten ( { "@groupby", "@count" } ) );
}

/// However many there are: sorts of different length leave equal groups in different orders.
TEST ( GroupSorter, PutsEqualGroupsOfADocumentInTheOrderOfTheirValues )
{
	for ( uint32_t uValues : { 3u, 50u, 3000u } )
	{
		// One list at offset 1 with the values from 1 up. The pool is passed as a pointer, so the
		// vector must not grow after SetMVAPool().
		std::vector<uint32_t> dLists{ 0, uValues };
		std::string sExpected;
		for ( uint32_t i = 1; i <= uValues; i++ )
		{
			dLists.push_back ( i );
			sExpected = "1:" + std::to_string ( i ) + " " + sExpected;
		}
		// The limit equals the number of groups, so nothing is cut and the order alone is tested.
		Groups_t tGroups ( int ( uValues ), 1, false, { BY_COUNT, BY_ID }, true );
		tGroups.m_pSorter->SetMVAPool ( dLists.data (), true );
		tGroups.Push ( 1, 1 );
		EXPECT_EQ ( sExpected, tGroups.Flatten ( { "@groupby" } ) );
	}
}

/// More rows than there are at first.
TEST ( GroupSorter, MakesRoomForManyGroups )
{
	for ( int iPerGroup : { 1, 2 } )
	{
		Groups_t tGroups ( 10000, iPerGroup, false, { BY_COUNT, BY_KEY } );
		std::string sExpected;
		// 5000 groups of 4 matches each. Equal counts leave the order to the key, the greatest
		// first.
		for ( int i = 1; i <= 20000; i++ )
			tGroups.Push ( uint64_t ( i ), i % 5000 );
		for ( int iKey = 4999; iKey >= 0; iKey-- )
			for ( int i = 0; i < iPerGroup; i++ )
				sExpected +=
					std::to_string ( ( iKey ? iKey : 5000 ) + i * 5000 ) + ":" + std::to_string ( iKey ) + ":4 ";
		EXPECT_EQ ( sExpected, tGroups.Flatten ( { "@groupby", "@count" } ) );
		// Four times the limit of 10000, though no more than 10000 rows are in use.
		EXPECT_EQ ( 40000, tGroups.m_pSorter->GetDataLength () );
	}
}

TEST ( GroupSorter, AddsUpInDoublePrecision )
{
	for ( bool bManyIndexes : { false, true } )
	{
		Groups_t tGroups ( 10, 1, false, { BY_KEY, BY_ID } );
		for ( int i = 0; i < 5; i++ )
		{
			// 16777216 is 2 to the power of 24, where a float can't hold the next odd number:
			// adding 1 four times would change nothing. In double the sum is 16777220, and a fifth
			// of it is 3355444.
			tGroups.Push ( uint64_t ( i ) + 1, 1, i ? 1 : 16777216 );
			// Turns the average into its final form and back between pushes, which must not lose
			// the small addends.
			if ( bManyIndexes )
				tGroups.EndIndex ();
		}
		EXPECT_EQ ( "1:16777220.000:3355444.000 ", tGroups.Flatten ( { "fsum", "avg" } ) );
	}
}

/// The best groups by key are never cut, so all that they say must be right however many others came and went.
TEST ( GroupSorter, AgreesWithAMapOfAllGroups )
{
	struct Group_t
	{
		std::set<std::pair<int, uint64_t>> dBest; ///< by weight, then by id
		std::vector<uint32_t> dValues;
	};
	for ( int iPerGroup : { 1, 3 } )
		for ( int iMode = 0; iMode < 8; iMode++ )
		{
			vexSrand ( uint32_t ( iMode ) );
			const bool bBatches = iMode & 4;
			std::vector<CVexMatch> dBatch ( 250 );
			// 80 rows for 300 keys, so groups are cut again and again.
			Groups_t tGroups ( 20, iPerGroup, false, { BY_KEY, BY_ID } );
			std::map<int, Group_t> dGroups;
			for ( uint64_t uDocid = 1; uDocid <= 5000; uDocid++ )
			{
				// In batches three neighbours share a key, so runs are counted at once. As 250 is
				// no multiple of 3, some runs also continue in the next batch.
				const int iKey = int ( ( bBatches ? uDocid / 3 * 7919 : vexRand () ) % 300 );
				const uint32_t uValue = vexRand () % 20;
				const int iWeight = int ( vexRand () % 100 );
				if ( bBatches )
				{
					tGroups.Fill ( dBatch[( uDocid - 1 ) % dBatch.size ()], uDocid, iKey, uValue, iWeight );
					// 5000 is a multiple of 250, so no match is left over, and at 2500 the batch
					// has been pushed before the index ends.
					if ( uDocid % dBatch.size () == 0 )
						tGroups.PushAll ( dBatch );
				}
				else
					tGroups.Push ( uDocid, iKey, uValue, iWeight );
				// The negated weight puts the heaviest first in the set, and of equal weights the
				// lower id, as the sorter does.
				dGroups[iKey].dBest.emplace ( -iWeight, uDocid );
				dGroups[iKey].dValues.push_back ( uValue );
				// another index answers next
				if ( ( iMode & 1 ) && uDocid == 2500 )
					tGroups.EndIndex ();
			}
			if ( iMode & 2 )
				tGroups.MakeStandalone ();

			std::string sExpected;
			int iLeft = 20;
			// From the greatest key down, until 20 rows are filled. There is no check for the end
			// of the map, which needs enough groups in it.
			for ( auto it = dGroups.rbegin (); iLeft; ++it )
			{
				const std::vector<uint32_t> & dValues = it->second.dValues;
				const uint32_t uSum = std::accumulate ( dValues.begin (), dValues.end (), 0u );
				std::string sTexts;
				// Joined in the order of the pushes, so batches and cuts must not change the order
				// of the texts in a group.
				for ( uint32_t uValue : dValues )
					sTexts += ( sTexts.empty () ? "" : "," ) + std::to_string ( uValue );
				int iRows = iPerGroup;
				// With 3 rows for a group the limit ends inside the seventh: six groups give 18
				// rows, the next one 2. Each row repeats the values of the whole group, not of its
				// own match.
				for ( auto itRow = it->second.dBest.begin (); iRows && iLeft; ++itRow, iRows--, iLeft-- )
					sExpected += std::to_string ( itRow->second ) + ':' + std::to_string ( it->first ) + ':' +
								 std::to_string ( dValues.size () ) + ':' +
								 std::to_string ( std::set<uint32_t> ( dValues.begin (), dValues.end () ).size () ) +
								 ':' + std::to_string ( uSum ) + ':' +
								 std::to_string ( *std::min_element ( dValues.begin (), dValues.end () ) ) + ':' +
								 std::to_string ( *std::max_element ( dValues.begin (), dValues.end () ) ) + ':' +
								 Print ( double ( uSum ) / double ( dValues.size () ) ) + ':' + sTexts + ' ';
			}
			EXPECT_EQ ( sExpected,
				tGroups.Flatten ( { "@groupby", "@count", "@distinct", "sum", "min", "max", "avg", "texts" } ) )
				<< iPerGroup << ' ' << iMode;
		}
}
