// Searches over five documents with what they find: in which order, and in which groups. Every way to search runs them.
//
//   id  gid  price  cats  name         j
//   1   1    -2.5   3,7   pear-green   {"kind":"b","n":5,"tags":["x","y"]}
//   2   2    4      7     apple-red    {"kind":"a","n":50000000,"tags":["y"]}
//   3   1    1.5          pear-yellow  {"kind":"c","n":-1,"flag":true}
//   4   2    nan    3     fig          {"kind":"a","n":7,"tags":["x","y","x"]}
//   5   1    -7     7,9   apple-green  {"n":0,"flag":false,"Größe, m":1}

#pragma once

#include "index/packed_attrs.h"
#include "sort/sorter_factory.h"

#include <functional>
#include <gtest/gtest.h>
#include <string>
#include <vector>

// A way to search derives from this and implements Search(). Results and errors both come back as
// text, so the Check functions compare either with one expected string.
class SearchedDocuments_i
{
public:
	virtual ~SearchedDocuments_i () = default;
	/// The ids in the order of the result, each with the columns named; or the error.
	virtual std::string Search ( const CVexQuery & tQuery, const std::vector<const char *> & dColumns = {},
		const CVexFilterSettings * pHaving = nullptr ) = 0;

protected:
	/// Empties the sorter.
	static std::string Print ( IVexMatchSorter & tSorter, const std::vector<const char *> & dColumns )
	{
		CVexQueryResult tResult;
		// The cast is unchecked, so the sorter's schema must really be a CVexSchema. The locators
		// used below come from this copy and have to fit the matches that the sorter hands over.
		tResult.m_tSchema = *static_cast<const CVexSchema *> ( tSorter.GetSchema () );
		vexFlattenQueue ( &tSorter, &tResult, 0 );
		std::string sResult;
		for ( const CVexMatch & tMatch : tResult.m_dMatches )
		{
			// Ids are separated by blanks and values follow a colon: "1:2 2:4" is id 1 with value
			// 2, then id 2 with value 4.
			sResult += ( sResult.empty () ? "" : " " ) + std::to_string ( tMatch.m_uDocID );
			// Each name must be a column of the schema, because the description found is
			// dereferenced.
			for ( const char * sColumn : dColumns )
				sResult += ':' + Print ( tMatch, *tResult.m_tSchema.GetAttr ( sColumn ) );
		}
		return sResult;
	}

private:
	static std::string Print ( const CVexMatch & tMatch, const CVexColumnInfo & tCol )
	{
		// Six significant digits at most, so an average of 7/5 prints as 1.4, and a missing number
		// as nan.
		if ( tCol.m_eAttrType == VEX_ATTR_FLOAT )
			return vexFormat ( "%g", double ( tMatch.GetAttrFloat ( tCol.m_tLocator ) ) ).cstr ();
		const uint64_t uValue = tMatch.GetAttr ( tCol.m_tLocator );
		// Printed as signed, so that gid-2 shows as -1 for gid 1.
		if ( !tCol.IsDataPtr () )
			return std::to_string ( int64_t ( uValue ) );
		const uint8_t * pText;
		// The value is a pointer to packed data; unpacking gives the length and where the bytes
		// begin. The length is passed on, as nothing here relies on a terminating zero.
		const int iLength = vexUnpackPtrAttr ( reinterpret_cast<const uint8_t *> ( uValue ), &pText );
		return std::string ( reinterpret_cast<const char *> ( pText ), size_t ( iLength ) );
	}
};

inline CVexQuery MakeQuery ( const std::function<void ( CVexQuery & )> & fnFill )
{
	CVexQuery tQuery;
	// Set before fnFill runs, so a filler may still choose another collation.
	tQuery.m_eCollation = VEX_COLLATION_BINARY;
	fnFill ( tQuery );
	return tQuery;
}

inline CVexQuery Sorted ( EVexSortMode eMode, const char * sSort )
{
	return MakeQuery (
		[=] ( CVexQuery & tQuery )
		{
			tQuery.m_eSort = eMode;
			tQuery.m_sSortBy = sSort;
		} );
}

inline CVexQueryItem Item ( const char * sExpr, const char * sAlias, EVexAggrFunc eFunc = VEX_AGGR_NONE )
{
	return { sExpr, sAlias, eFunc };
}

// A null sGroup leaves the query without a GROUP BY column, and a null sDistinct without a column
// to count distinct values of. The lambda may capture by reference, since MakeQuery() calls it
// before returning.
inline CVexQuery Grouped ( std::initializer_list<CVexQueryItem> dItems, const char * sGroup, const char * sOrder,
	int iPerGroup = 1, const char * sDistinct = nullptr )
{
	return MakeQuery (
		[&] ( CVexQuery & tQuery )
		{
			for ( const CVexQueryItem & tItem : dItems )
				tQuery.m_dItems.Add ( tItem );
			tQuery.m_sGroupBy = sGroup;
			tQuery.m_sGroupSortBy = sOrder;
			tQuery.m_iGroupbyLimit = iPerGroup;
			tQuery.m_sGroupDistinct = sDistinct;
		} );
}

// Documents that compare equal are expected by ascending id, which is why relevance alone gives "1
// 2 3 4 5". The nan price of document 4 comes last in both directions: "price asc" gives 5 1 3 2 4
// and "price desc" gives 2 3 1 5 4. A missing JSON key sorts before the texts, so "j.kind asc"
// starts with document 5. In the bracket form a key may hold a comma and a blank without splitting
// the clause.
inline void CheckOrders ( SearchedDocuments_i & tDocuments )
{
	const CVexQueryItem tD = Item ( "price-1", "d" );
	const struct
	{
		EVexSortMode eMode;
		const char * sSort;
		// The ids in order, or the text of the error. One literal is cut in two behind \x9F
		// because the e that follows is a hex digit and would become part of the escape.
		const char * sIds;
		// Adds d, which is price-1, to the query. For "abs(d) desc" the values are 3.5, 3, 0.5,
		// nan and 8, hence 5 1 2 3 4.
		bool bItem = false;
	} dCases[] = { { VEX_SORT_RELEVANCE, "", "1 2 3 4 5" }, { VEX_SORT_ATTR_DESC, "name", "3 1 4 2 5" },
		{ VEX_SORT_ATTR_ASC, "name", "5 2 4 1 3" }, { VEX_SORT_ATTR_DESC, "Price", "2 3 1 5 4" },
		{ VEX_SORT_ATTR_ASC, "price", "5 1 3 2 4" }, { VEX_SORT_EXTENDED, "price desc", "2 3 1 5 4" },
		{ VEX_SORT_EXTENDED, "price asc", "5 1 3 2 4" }, { VEX_SORT_EXTENDED, "gid ASC, name desc", "3 1 5 4 2" },
		{ VEX_SORT_EXPR, "j.n", "2 4 1 5 3" }, { VEX_SORT_EXTENDED, "gid asc, price*id", "1 3 5 2 4" },
		{ VEX_SORT_EXTENDED, "j.kind asc", "5 2 4 1 3" },
		{ VEX_SORT_EXTENDED, "j['Größe, m'] desc, j['kind'] asc", "5 2 4 1 3" },
		{ VEX_SORT_EXTENDED, "j.n*100 desc", "2 4 1 5 3" }, { VEX_SORT_EXPR, "gid*10+price", "2 3 1 5 4" },
		{ VEX_SORT_EXTENDED, "abs(d) desc", "5 1 2 3 4", true }, { VEX_SORT_ATTR_DESC, "d", "2 3 1 5 4", true },
		// errors
		{ VEX_SORT_ATTR_DESC, "cats", "order by MVA is undefined" },
		{ VEX_SORT_EXTENDED, "price", "no sort order defined" },
		{ VEX_SORT_EXTENDED, "j.größe asc",
			"unknown operator '\xC3' near '\xC3\xB6\xC3\x9F"
			"e'" },
		{ VEX_SORT_EXTENDED, "price up", "invalid sorting order 'up'" },
		{ VEX_SORT_EXTENDED, "cats asc", "order by MVA is undefined" },
		{ VEX_SORT_EXTENDED, "nosuch asc", "sort-by attribute 'nosuch' not found" },
		{ VEX_SORT_EXTENDED, "id asc gid asc price asc name asc id asc gid asc",
			"too many sort-by attributes; maximum count is 5" },
		{ EVexSortMode ( 9 ), "", "unknown sorting mode 9" } };
	// Each case runs with m_bSortKbuffer off and on, and the setting must change neither the order
	// nor the error.
	for ( const auto & tCase : dCases )
		for ( bool bKbuffer : { false, true } )
		{
			CVexQuery tQuery = Sorted ( tCase.eMode, tCase.sSort );
			tQuery.m_bSortKbuffer = bKbuffer;
			if ( tCase.bItem )
				tQuery.m_dItems.Add ( tD );
			EXPECT_EQ ( tCase.sIds, tDocuments.Search ( tQuery ) ) << tCase.eMode << ' ' << tCase.sSort;
		}

	CVexQuery tQuery = Sorted ( VEX_SORT_EXTENDED, "id desc" );
	tQuery.m_dItems.Add ( tD );
	tQuery.m_bSortKbuffer = true;
	// With room for a single match, document 5 must win by its id and still carry its computed
	// column: -7-1 is -8.
	tQuery.m_iMaxMatches = 1;
	EXPECT_EQ ( "5:-8", tDocuments.Search ( tQuery, { "d" } ) );
}

inline void CheckGroups ( SearchedDocuments_i & tDocuments )
{
	// The name up to its first dash: pear, apple, pear, fig, apple. This makes groups of 2, 2 and
	// 1 documents, led by 1, 2 and 4.
	const CVexQueryItem tKind = Item ( "SUBSTRING_INDEX(name,'-',1)", "p" );
	// Group gid 1 holds documents 1, 3 and 5, group gid 2 holds 2 and 4, so their sums of id are 9
	// and 6. A document joins one group for each of its values: cats 7,9 puts document 5 into two.
	// The repeated "x" of document 4 counts twice, so both tags reach 3. With two matches per
	// group, both show the aggregate of the whole group. Grouping by b, itself made from the sum
	// s, sees the sum of a single document, which gives five groups with keys 2 to 10.
	const struct
	{
		CVexQuery tQuery;
		// Printed behind each id in this order: "@groupby" and "@count" give 1:3:2 for document 1,
		// key 3 and two matches.
		std::vector<const char *> dColumns;
		// The error text for the cases at the end. Without a GROUP BY column, count(*) puts all
		// five documents into one group: count 5, sum of gid 7, average 1.4 and 2 distinct values.
		const char * sResult;
	} dCases[] = { { Grouped ( { tKind }, "p", "@count desc, id asc" ), { "@count" }, "1:2 2:2 4:1" },
		{ Grouped ( {}, "gid", "@groupby asc", 1, "name" ), { "@distinct" }, "1:3 2:2" },
		{ Grouped ( { tKind }, "gid", "@groupby asc", 1, "p" ), { "@distinct" }, "1:2 2:2" },
		{ Grouped ( { Item ( "gid", "a", VEX_AGGR_AVG ), Item ( "a*2", "b" ) }, "gid", "@groupby asc" ), { "b" },
			"1:2 2:4" },
		{ Grouped ( { Item ( "gid", "s", VEX_AGGR_SUM ), Item ( "s*2", "b" ) }, "gid", "@groupby asc", 2 ), { "b" },
			"1:6 3:6 2:8 4:8" },
		{ Grouped ( { Item ( "id", "s", VEX_AGGR_SUM ), Item ( "s*2", "b" ) }, "gid", "b desc" ), { "b" },
			"1:18 2:12" },
		{ Grouped ( { Item ( "id", "s", VEX_AGGR_SUM ) }, "gid", "s*2 asc" ), { "s" }, "2:6 1:9" },
		{ Grouped ( { Item ( "id", "s", VEX_AGGR_SUM ), Item ( "to_string(s)", "t" ) }, "gid", "t desc", 2 ), { "t" },
			"1:9 3:9 2:6 4:6" },
		{ Grouped ( { Item ( "id", "s", VEX_AGGR_SUM ), Item ( "s*2", "b" ) }, "b", "@groupby asc" ), { "@groupby" },
			"1:2 2:4 3:6 4:8 5:10" },
		{ Grouped ( {}, "cats", "@groupby asc" ), { "@groupby", "@count" }, "1:3:2 1:7:3 5:9:1" },
		{ Grouped ( {}, "cats", "@groupby asc", 2 ), { "@groupby", "@count" }, "1:3:2 4:3:2 1:7:3 2:7:3 5:9:1" },
		{ Grouped ( {}, "j.tags", "@groupby asc" ), { "@groupby", "@count" },
			"1:-5808530484874832556:3 1:-5808529385363204345:3 3:0:2" },
		{ Grouped ( {}, "j.n", "id asc" ), { "@groupby" },
			"1:-5808614047758576592 2:-6408386754969299296 3:562962081143836971 "
			"4:-5808611848735320170 5:-5808608550200435537" },
		{ Grouped ( {}, "j.flag", "id asc" ), { "@groupby", "@count" }, "1:0:3 3:0:1 5:0:1" },
		{ Grouped ( { Item ( "gid-2", "s", VEX_AGGR_MIN ) }, "gid", "s asc" ), { "s" }, "1:-1 2:0" },
		{ Grouped ( { Item ( "gid-2", "s", VEX_AGGR_MAX ) }, "gid", "s desc" ), { "s" }, "2:0 1:-1" },
		{ Grouped ( { Item ( "j.kind", "k" ) }, "k", "@count desc, id asc" ), { "@count" }, "2:2 1:1 3:1 5:1" },
		{ Grouped ( { Item ( "groupby()", "g" ) }, "j.kind", "g desc" ), {}, "3 1 2 5" },
		{ Grouped ( { Item ( "groupby()", "g" ) }, "j.tags", "g desc" ), { "@groupby" },
			"1:-5808530484874832556 1:-5808529385363204345 3:0" },
		{ Grouped ( { Item ( "id", "c", VEX_AGGR_CAT ) }, "gid", "@count desc", 2 ), { "c" },
			"1:1,3,5 3:1,3,5 2:2,4 4:2,4" },
		{ Grouped ( { Item ( "count(*)", "n" ), Item ( "gid", "s", VEX_AGGR_SUM ), Item ( "gid", "a", VEX_AGGR_AVG ) },
			  nullptr, "@groupby desc", 1, "gid" ),
			{ "@count", "s", "a", "@distinct" }, "1:5:7:1.4:2" },
		{ Grouped ( {}, "gid", "COUNT (*) DESC" ), { "@count" }, "1:3 2:2" },
		// names in any case
		{ Grouped ( { tKind }, "GID", "@groupby asc", 1, "P" ), { "@distinct" }, "1:2 2:2" },
		{ Grouped ( {}, "J.kind", "id asc" ), { "@count" }, "1:1 2:2 3:1 5:1" },
		// errors
		{ Grouped ( {}, "j.kind", "@count desc", 2 ), {},
			"internal error: unhandled sorting mode (match-sort=0, group=1, group-sort=4)" },
		{ Grouped ( {}, "gid", "@random" ), {}, "groups can not be sorted by @random" },
		{ Grouped ( {}, "nosuch", "@count desc" ), {}, "group-by attribute 'nosuch' not found" },
		{ Grouped ( { Item ( "groupby()", "g" ) }, nullptr, "@count desc" ), {},
			"GROUPBY() is allowed only in GROUP BY queries" },
		{ Grouped ( { Item ( "name", "c", VEX_AGGR_CAT ) }, "gid", "@count desc" ), {},
			"can not aggregate non-scalar attribute 'name'" },
		{ Grouped ( { Item ( "to_string(gid)", "c", VEX_AGGR_MAX ) }, "gid", "@count desc" ), {},
			"can not aggregate non-scalar attribute 'to_string(gid)'" },
		{ Grouped ( { Item ( "cats", "k" ), Item ( "k", "c", VEX_AGGR_SUM ) }, "gid", "@count desc" ), {},
			"can not aggregate non-scalar attribute 'k'" },
		{ Grouped ( { Item ( "j.n", "c", VEX_AGGR_AVG ) }, "gid", "@count desc" ), {},
			"ambiguous attribute type 'j.n', use INTEGER(), BIGINT() or DOUBLE() conversion functions" },
		{ Grouped ( { Item ( "gid+1", "c" ), Item ( "gid+2", "c" ) }, "gid", "@count desc" ), {},
			"alias 'c' must be unique (conflicts with another alias)" } };
	for ( const auto & tCase : dCases )
		EXPECT_EQ ( tCase.sResult, tDocuments.Search ( tCase.tQuery, tCase.dColumns ) )
			<< tCase.tQuery.m_sGroupBy.scstr () << ' ' << tCase.tQuery.m_sGroupSortBy.scstr ();

	// A group is one combination of values. For "j.flag,gid" documents 2 and 4 both lack the flag
	// and have gid 2, so they share a group and 4 is not listed.
	for ( const auto & [sColumns, sIds] : std::initializer_list<std::pair<const char *, const char *>>{
			  { "gid,name", "1 2 3 4 5" }, { "Name, gid", "1 2 3 4 5" }, { "j.flag,gid", "1 2 3 5" } } )
	{
		CVexQuery tQuery = Grouped ( {}, sColumns, "id asc" );
		tQuery.m_eGroupFunc = VEX_GROUPBY_MULTIPLE;
		EXPECT_EQ ( sIds, tDocuments.Search ( tQuery ) ) << sColumns;
	}

	// matches of a group have the same sum
	CVexQuery tWithin = Grouped ( { Item ( "id", "s", VEX_AGGR_SUM ) }, "gid", "@groupby asc" );
	tWithin.m_eSort = VEX_SORT_EXTENDED;
	// Neither s nor @count can tell the matches of a group apart, so the id decides: 5 leads 1, 3
	// and 5, and 4 leads 2 and 4.
	tWithin.m_sSortBy = "s desc, @count asc, id desc";
	EXPECT_EQ ( "5:9 4:6", tDocuments.Search ( tWithin, { "s" } ) );

	// without room groups go before their last columns are computed
	CVexQuery tBest = Grouped (
		{ Item ( "price*-2", "p" ), Item ( "gid", "s", VEX_AGGR_SUM ), Item ( "s+p", "c" ) }, "gid", "c desc" );
	// Only one group fits. For gid 1 the sum is 3 and p of document 1 is 5, so c is 8; for gid 2
	// it is 4-8, or -4. The first group must win although its sum is complete only with document
	// 5.
	tBest.m_iMaxMatches = 1;
	EXPECT_EQ ( "1:8", tDocuments.Search ( tBest, { "c" } ) );
	tBest = Grouped ( { Item ( "id", "s", VEX_AGGR_SUM ), Item ( "s*j.n", "c" ) }, "gid", "c asc" );
	tBest.m_iMaxMatches = 1;
	// Here the smaller value wins: 9*5 is 45 for gid 1, against 6*50000000 for gid 2.
	EXPECT_EQ ( "1:45", tDocuments.Search ( tBest, { "c" } ) );
}

inline void CheckHaving ( SearchedDocuments_i & tDocuments )
{
	CVexFilterSettings tHaving;
	tHaving.m_eType = FILTER_INTRANGE;
	tHaving.m_sAttrName = "COUNT(*)";
	// Group gid 1 has three matches and stays, while gid 2 has two and is dropped. The filter says
	// COUNT(*) where the printed column is "@count".
	tHaving.m_iMinValue = 3;
	EXPECT_EQ ( "1:3:-5", tDocuments.Search ( Grouped ( { Item ( "price*2", "p" ) }, "gid", "@groupby asc" ),
							  { "@count", "p" }, &tHaving ) );
	// A default query groups nothing, so the filter must give an error instead of being ignored.
	EXPECT_EQ ( "can not use HAVING without GROUP BY", tDocuments.Search ( CVexQuery (), {}, &tHaving ) );
	// price is a plain column, neither computed for a group nor the one grouped by.
	tHaving.m_sAttrName = "price";
	EXPECT_EQ ( "can not use HAVING with attribute not related to GROUP BY",
		tDocuments.Search ( Grouped ( {}, "gid", "@groupby asc" ), {}, &tHaving ) );
}

inline void CheckReplacedColumns ( SearchedDocuments_i & tDocuments )
{
	CVexQuery tQuery = Sorted ( VEX_SORT_EXTENDED, "b desc" );
	for ( const CVexQueryItem & tItem : { Item ( "gid+1", "a" ), Item ( "price*2", "price" ), Item ( "a*10", "b" ) } )
		tQuery.m_dItems.Add ( tItem );
	// The item price*2 takes the name of the stored column, so document 2 prints 8, not 4. Item b
	// is built on item a: (2+1)*10 is 30 for gid 2 and (1+1)*10 is 20 for gid 1, with equal values
	// by id.
	EXPECT_EQ ( "2:8:30 4:nan:30 1:-5:20 3:3:20 5:-14:20", tDocuments.Search ( tQuery, { "price", "b" } ) );

	tQuery.m_bGeoAnchor = true;
	tQuery.m_sGeoLatAttr = "nosuch";
	EXPECT_EQ ( "unknown latitude attribute 'nosuch'", tDocuments.Search ( tQuery ) );
	// The unknown latitude is still set, so this also expects the limit to be reported ahead of
	// it.
	tQuery.m_iMaxMatches = 0;
	EXPECT_EQ ( "max_matches must be from 1 to 268435455 (got 0)", tDocuments.Search ( tQuery ) );
}
