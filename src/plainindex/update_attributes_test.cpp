/*
 * Checks updates of attributes, changes of the schema and replaced kill-lists on small indexes
 * built from lines of text. A fixture builds the files and OpenIndex_t opens them; its Update
 * turns values by document id into an update, and its Table prints the attributes for comparison
 * with an expected text. After a save the tests read the files as hex, run the check over them or
 * open them again, so that memory and files must agree. The arena for updated lists belongs to the
 * whole process, so a test that depends on its limit sets it first.
 */
#include "index/attr_update.h"
#include "index/filter_settings.h"
#include "plainindex/build/build_fixture.h"
#include "plainindex/minmax_index.h"
#include "plainindex/update_arena.h"
#include "sort/sorter_factory.h"

#include <atomic>
#include <barrier>
#include <bit>
#include <map>
#include <random>
#include <thread>

namespace
{
const char * const COLUMNS = "title:field gid:uint cats:mva tag:string price:float big:bigint wide:mva64 flag:bool";
// The second document has empty lists and an empty string, and the third has a list value that
// does not fit into 32 bits.
const char * const LINES = "1\tred fox\t10\t5,3\talpha\t1.5\t7\t8,9\t1\n2\tred dog\t20\t\t\t2.5\t-8\t\t0\n"
						   "3\tblue fox\t30\t9\tgamma\t3.5\t9\t5000000000\t0\n";

// An index opened from files that a test has built, together with the error and warning of its
// last call.
struct OpenIndex_t
{
	CVexIndex_VLN m_tIndex;
	CVexString m_sError;
	CVexString m_sWarning;

	explicit OpenIndex_t ( const BuildTest_t & tTest, const char * sName = "t", bool bOndiskAttrs = false )
		: m_tIndex ( sName, tTest.m_tFolder.Path ( sName ).cstr () )
	{
		m_tIndex.SetMemorySettings ( false, bOndiskAttrs, bOndiskAttrs );
		// A constructor cannot use ASSERT_TRUE, which returns from the function, so a failed load
		// is reported here and the test goes on.
		EXPECT_TRUE ( m_tIndex.Prealloc ( false ) ) << m_tIndex.GetLastError ().scstr ();
		m_tIndex.Preread ();
	}

	using Values_t = std::map<uint64_t, std::vector<double>>;

	/// Values of one attribute by document id: numbers, or lists of them.
	int Update ( const char * sAttr, EVexAttr eType, const Values_t & hValues, bool bIgnoreNonexistent = false )
	{
		m_sError = m_sWarning = "";
		return m_tIndex.UpdateAttributes (
			MakeUpdate ( sAttr, eType, hValues, bIgnoreNonexistent ), -1, m_sError, m_sWarning );
	}
	// Packs one attribute for several documents, with m_dRowOffset telling where the values of
	// each begin in the pool. A list starts with its length in words, and 64-bit values go low
	// word first: {5, -6} becomes 4, 5, 0, 0xFFFFFFFA, 0xFFFFFFFF.
	static CVexAttrUpdate MakeUpdate (
		const char * sAttr, EVexAttr eType, const Values_t & hValues, bool bIgnoreNonexistent = false )
	{
		CVexAttrUpdate tUpdate;
		tUpdate.m_bIgnoreNonexistent = bIgnoreNonexistent;
		tUpdate.m_dAttributes.Add ( sAttr );
		tUpdate.m_dTypes.Add ( eType );
		for ( const auto & [uDocID, dValues] : hValues )
		{
			tUpdate.m_dDocids.Add ( uDocID );
			// Without a row the index looks the document up by its id.
			tUpdate.m_dRows.Add ( nullptr );
			tUpdate.m_dRowOffset.Add ( int ( tUpdate.m_dPool.GetLength () ) );
			// List values take two words each even when the column has 32 bits.
			const bool bWide = vexIsMvaAttr ( eType ) || eType == VEX_ATTR_BIGINT;
			if ( vexIsMvaAttr ( eType ) )
				tUpdate.m_dPool.Add ( uint32_t ( dValues.size () * 2 ) );
			for ( double fValue : dValues )
			{
				// A float travels as its bits in one word. For other types the fraction is cut off
				// here already.
				const int64_t iValue =
					eType == VEX_ATTR_FLOAT ? std::bit_cast<uint32_t> ( float ( fValue ) ) : int64_t ( fValue );
				tUpdate.m_dPool.Add ( uint32_t ( iValue ) );
				if ( bWide )
					tUpdate.m_dPool.Add ( uint32_t ( uint64_t ( iValue ) >> 32 ) );
			}
		}
		return tUpdate;
	}
	/// All numbers and lists, a document a line.
	std::string Table () const
	{
		std::string sTable;
		const CVexSchema & tSchema = m_tIndex.GetMatchSchema ();
		// BuildDocList allocates the array, and it is deleted at the end.
		uint64_t * pDocs;
		int64_t iDocs;
		CVexString sError;
		EXPECT_TRUE ( m_tIndex.BuildDocList ( &pDocs, &iDocs, &sError ) );
		for ( int64_t i = 0; i < iDocs; i++ )
		{
			sTable += std::to_string ( pDocs[i] );
			CVexMatch tMatch;
			tMatch.m_pStatic = vexRowAttrs ( m_tIndex.FindDocinfo ( pDocs[i] ) );
			for ( int j = 0; j < tSchema.GetAttrsCount (); j++ )
			{
				const CVexColumnInfo & tAttr = tSchema.GetAttr ( j );
				// A string column adds this space and nothing more, hence the double spaces in the
				// expected lines.
				sTable += " ";
				if ( vexIsMvaAttr ( tAttr.m_eAttrType ) )
				{
					// The first word is the length in words and the values follow from word 1, two
					// words each in a 64-bit list. A document without a list may give a null
					// pointer, which prints as ().
					const uint32_t * pList =
						tMatch.GetAttrMVA ( tAttr.m_tLocator, m_tIndex.GetMvaPool ().Begin (), false );
					const uint32_t uStep = tAttr.m_eAttrType == VEX_ATTR_INT64SET ? 2 : 1;
					sTable += "(";
					for ( uint32_t k = 1; pList && k <= *pList; k += uStep )
						sTable += ( k > 1 ? "," : "" ) +
								  std::to_string ( uStep == 2 ? vexGetWideValue ( pList + k ) : int64_t ( pList[k] ) );
					sTable += ")";
				}
				else if ( tAttr.m_eAttrType == VEX_ATTR_FLOAT )
					sTable += vexFormat ( "%.1f", tMatch.GetAttrFloat ( tAttr.m_tLocator ) ).scstr ();
				else if ( tAttr.m_eAttrType != VEX_ATTR_STRING )
					sTable += std::to_string ( int64_t ( tMatch.GetAttr ( tAttr.m_tLocator ) ) );
			}
			sTable += "\n";
		}
		delete[] pDocs;
		return sTable;
	}
	// Saving must also clear the status flags that the updates have set.
	void Save ()
	{
		m_sError = "";
		EXPECT_TRUE ( m_tIndex.SaveAttributes ( m_sError ) ) << m_sError.scstr ();
		EXPECT_EQ ( 0u, m_tIndex.GetAttributeStatus () );
	}
};

/// The arena serves all tests of the process.
void InitArena ()
{
	// A limit of 1 MiB, or 256 pages. The call returns null on success and an error otherwise.
	ASSERT_EQ ( nullptr, vexArenaInit ( 1 << 20 ) );
}
} // namespace

TEST ( UpdateAttributes, SavesRowsAndListsTogether )
{
	InitArena ();
	BuildTest_t tTest;
	ASSERT_TRUE ( tTest.Build ( "title:field gid:uint cats:mva tag:string",
		"1\tred fox\t10\t3,5\talpha\n2\tred dog\t20\t\t\n3\tblue fox\t30\t9\tgamma\n" ) );
	{
		OpenIndex_t tOpen ( tTest );
		EXPECT_EQ ( 1, tOpen.Update ( "gid", VEX_ATTR_INTEGER, { { 1, { 5 } } } ) );
		// Document 99 does not exist, so only one is counted.
		EXPECT_EQ ( 1, tOpen.Update ( "cats", VEX_ATTR_UINT32SET, { { 2, { 1 } }, { 99, { 1 } } } ) );
		tOpen.Save ();
	}
	// The row of maxima: id 3, gid 30, cats 9. It occurs twice, for the only block and for the
	// whole index.
	const std::string sMinMax = "03000000000000001e0000000900000000000000";
	// Rows of 20 bytes, little-endian: the id in two words, then gid, cats and tag. The cats of
	// document 2 read 0x80000404; without the top bit that is 1028, two words past 1026, the first
	// place of an empty arena. The limits follow the three rows, first for the block and then for
	// the index, and both minimum rows show the updated values, gid 5 and cats 1.
	EXPECT_EQ ( "0100000000000000050000000200000001000000"
				"0200000000000000140000000404008000000000"
				"03000000000000001e0000000700000007000000"
				"0100000000000000050000000100000000000000" +
					sMinMax + "0100000000000000050000000100000000000000" + sMinMax,
		tTest.m_tFolder.Hex ( "t.vxa" ) );
	// After the first word come the id 2 in two words, a length of one word and the value 1.
	EXPECT_EQ ( "0100000002000000000000000100000001000000", tTest.m_tFolder.Hex ( "t.mvp" ) );
	EXPECT_EQ ( "", tTest.Check () );
	for ( bool bOndiskAttrs : { false, true } )
	{
		// a copy without the file of updated lists
		for ( const char * sExt : { "vex", "vxa", "vxd", "vxe", "vxi", "vxk", "vxm", "vxp", "vxs" } )
			tTest.m_tFolder.Write (
				std::string ( "copy." ) + sExt, tTest.m_tFolder.ReadText ( std::string ( "t." ) + sExt ) );
		// Keeps messages about the absent file out of the test output while the copy opens.
		vexSetLogger ( nullptr );
		OpenIndex_t tOpen ( tTest, "copy", bOndiskAttrs );
		vexSetLogger ( vexLogToStdout );
		// The new gid survives, as it is in the rows themselves. The list of document 2 was only
		// in the absent file, so it reads as empty.
		EXPECT_EQ ( "1 5 (3,5) \n2 20 () \n3 30 (9) \n", tOpen.Table () );
		EXPECT_EQ ( 1, tOpen.Update ( "cats", VEX_ATTR_UINT32SET, { { 2, { 4 } } } ) );
		// Document 3 still has its list from the build, so this replaces a list that is not in the
		// arena.
		EXPECT_EQ ( 1, tOpen.Update ( "cats", VEX_ATTR_UINT32SET, { { 3, { 6 } } } ) );
		EXPECT_EQ ( "1 5 (3,5) \n2 20 (4) \n3 30 (6) \n", tOpen.Table () );
	}
	{
		OpenIndex_t tOpen ( tTest );
		EXPECT_EQ ( "1 5 (3,5) \n2 20 (1) \n3 30 (9) \n", tOpen.Table () );
		// Takes away the only updated list, so that the save has none to write and the file of
		// lists must go.
		EXPECT_EQ ( 1, tOpen.Update ( "cats", VEX_ATTR_UINT32SET, { { 2, {} } } ) );
		tOpen.Save ();
	}
	EXPECT_FALSE ( std::filesystem::exists ( tTest.m_tFolder.Path ( "t.mvp" ).cstr () ) );
	EXPECT_EQ ( "", tTest.Leftovers () );
}

TEST ( UpdateAttributes, ConvertsAndRefusesValues )
{
	InitArena ();
	BuildTest_t tTest;
	ASSERT_TRUE ( tTest.Build ( COLUMNS, LINES ) );
	OpenIndex_t tOpen ( tTest );
	EXPECT_EQ ( 2, tOpen.Update ( "price", VEX_ATTR_INTEGER, { { 1, { 2 } }, { 2, { 3 } } } ) );
	// Cut towards zero, so -2.7 is stored as -2, just as 21.9 becomes 21 below.
	EXPECT_EQ ( 1, tOpen.Update ( "big", VEX_ATTR_FLOAT, { { 1, { -2.7 } } } ) );
	EXPECT_EQ ( 2, tOpen.Update ( "gid", VEX_ATTR_FLOAT, { { 2, { 21.9 } }, { 3, { 31 } } } ) );
	// Lists are stored sorted and without duplicates: 9, 4, 9 becomes 4, 9.
	EXPECT_EQ ( 1, tOpen.Update ( "cats", VEX_ATTR_UINT32SET, { { 3, { 9, 4, 9 } } } ) );
	// Values of 64 bits sort as signed numbers, so -6 comes before 5.
	EXPECT_EQ ( 1, tOpen.Update ( "wide", VEX_ATTR_INT64SET, { { 2, { 5, -6 } } } ) );
	EXPECT_EQ (
		"1 10 (3,5)  2.0 -2 (8,9) 1\n2 21 ()  3.0 -8 (-6,5) 0\n3 31 (4,9)  3.5 9 (5000000000) 0\n", tOpen.Table () );

	const struct
	{
		const char * sAttr;
		EVexAttr eType;
		const char * sError;
	} dCases[] = { { "gid.x", VEX_ATTR_INTEGER, "attribute 'gid.x' not found" },
		{ "none", VEX_ATTR_INTEGER, "attribute 'none' not found" },
		{ "tag", VEX_ATTR_INTEGER,
			"attribute 'tag' can not be updated (must be boolean, integer, bigint, float, timestamp, MVA or JSON)" },
		{ "cats", VEX_ATTR_INTEGER, "attribute 'cats' MVA flag mismatch" },
		{ "cats", VEX_ATTR_INT64SET, "attribute 'cats' MVA bits (dst=1073741825, src=1073741826) mismatch" } };
	// No refused update below may leave a trace in the rows.
	const std::string sBefore = tOpen.Table ();
	for ( const auto & tCase : dCases )
	{
		EXPECT_EQ ( -1, tOpen.Update ( tCase.sAttr, tCase.eType, { { 1, { 1 } } } ) );
		EXPECT_STREQ ( tCase.sError, tOpen.m_sError.scstr () );
	}
	std::vector<double> dLong ( 600 );
	for ( size_t i = 0; i < dLong.size (); i++ )
		dLong[i] = double ( i );
	// 600 values of 64 bits are 1200 words, above the 1019 allowed. The list of document 1 is
	// already in the arena when document 2 fails, and the table must still be as before.
	EXPECT_EQ ( -1, tOpen.Update ( "wide", VEX_ATTR_INT64SET, { { 1, { 1 } }, { 2, dLong } } ) );
	EXPECT_STREQ ( "an updated MVA list has at most 1019 values, or 509 of 64 bits", tOpen.m_sError.scstr () );
	EXPECT_EQ ( sBefore, tOpen.Table () );
	// With bIgnoreNonexistent an unknown attribute is no error, but no document is changed either.
	EXPECT_EQ ( 0, tOpen.Update ( "none", VEX_ATTR_INTEGER, { { 1, { 1 } } }, true ) );
}

TEST ( UpdateAttributes, HasRoomForWhateverWasAccepted )
{
	BuildTest_t tTest;
	ASSERT_TRUE ( tTest.Build ( COLUMNS, LINES ) );
	std::vector<double> dLong ( 5000 );
	for ( size_t i = 0; i < dLong.size (); i++ )
		dLong[i] = double ( i );
	CVexAttrUpdate tUpdate = OpenIndex_t::MakeUpdate ( "wide", VEX_ATTR_INT64SET, { { 1, dLong }, { 2, { 7 } } } );
	// Marks the update as accepted before, which frees its lists from the limits on length and
	// room. 5000 values of 64 bits would otherwise be refused.
	tUpdate.m_bRepeated = true;
	std::string sTable;
	{
		OpenIndex_t tOpen ( tTest );
		// A limit of 0 counts as set. The ordinary update below therefore fails for want of room
		// and not because the arena is not initialized.
		ASSERT_EQ ( nullptr, vexArenaInit ( 0 ) );
		EXPECT_EQ ( -1, tOpen.Update ( "cats", VEX_ATTR_UINT32SET, { { 3, { 6 } } } ) );
		EXPECT_STREQ ( "out of pool memory on MVA update", tOpen.m_sError.scstr () );
		EXPECT_EQ ( 2, tOpen.m_tIndex.UpdateAttributes ( tUpdate, -1, tOpen.m_sError, tOpen.m_sWarning ) );
		sTable = tOpen.Table ();
		EXPECT_NE ( std::string::npos, sTable.find ( ",4998,4999)" ) );
		tOpen.Save ();
	}
	EXPECT_EQ ( "", tTest.Check () );
	// Opening the index again must find room for the 5000 values too, while the limit is still 0.
	EXPECT_EQ ( sTable, OpenIndex_t ( tTest ).Table () );
}

/// Random batches, saves and changes of the schema against a plain table.
TEST ( UpdateAttributes, KeepsWhatATableWouldKeep )
{
	InitArena ();
	BuildTest_t tTest;
	// above whatever lists hold, so that no place within a list passes for the next document
	constexpr uint64_t STEP = 1ull << 50;
	std::string sLines;
	for ( uint64_t i = 1; i <= 300; i++ )
		sLines += std::to_string ( i * STEP ) + "\tx\t0\t0\t1,2\t7\t3\n";
	ASSERT_TRUE ( tTest.Build ( "title:field a:uint b:bigint m:mva w:mva64 n:mva", sLines ) );
	// The plain table: attribute name, then document id, then the values, with one value for a
	// number.
	std::map<std::string, std::map<uint64_t, std::vector<int64_t>>> hTable;
	for ( uint64_t i = STEP; i <= 300 * STEP; i += STEP )
	{
		hTable["a"][i] = hTable["b"][i] = { 0 };
		hTable["m"][i] = { 1, 2 };
		hTable["w"][i] = { 7 };
		hTable["n"][i] = { 3 };
	}
	// The fixed seed makes each run take the same steps.
	std::mt19937 tRandom ( 5 );
	auto pOpen = std::make_unique<OpenIndex_t> ( tTest );
	for ( int iStep = 0; iStep < 200; iStep++ )
	{
		const CVexSchema & tSchema = pOpen->m_tIndex.GetMatchSchema ();
		const CVexColumnInfo tAttr = tSchema.GetAttr ( int ( tRandom () % 5 ) );
		std::map<uint64_t, std::vector<double>> hValues;
		const bool bList = vexIsMvaAttr ( tAttr.m_eAttrType );
		for ( int i = 0; i < 10; i++ )
		{
			// The same document may be drawn twice. The map then keeps one entry with the later
			// values, so a batch can have fewer than 10 documents, and the count is compared with
			// hValues.size ().
			std::vector<double> & dValues = hValues[( tRandom () % 300 + 1 ) * STEP];
			dValues.clear ();
			// Lists get 0 to 3 values, so that empty ones occur as well; numbers get exactly one.
			for ( uint32_t j = bList ? tRandom () % 4 : 1; j; j-- )
				dValues.push_back ( double ( tRandom () % 1000 ) );
		}
		ASSERT_EQ ( int ( hValues.size () ), pOpen->Update ( tAttr.m_sName.cstr (), tAttr.m_eAttrType, hValues ) )
			<< pOpen->m_sError.scstr ();
		for ( const auto & [uDocID, dValues] : hValues )
		{
			// Does to the expected values what the index does to lists. A single number passes
			// through unchanged.
			std::vector<int64_t> dSorted ( dValues.begin (), dValues.end () );
			std::sort ( dSorted.begin (), dSorted.end () );
			dSorted.erase ( std::unique ( dSorted.begin (), dSorted.end () ), dSorted.end () );
			hTable[tAttr.m_sName.cstr ()][uDocID] = dSorted;
		}
		// True at steps 7, 27, 47 and so on, by turns for "m" and "a". Updates made since the last
		// save are still only in memory then.
		if ( iStep % 20 == 7 )
		{
			// a new attribute takes the place of a removed one
			const char * sName = iStep % 40 == 7 ? "m" : "a";
			const EVexAttr eType = *sName == 'm' ? VEX_ATTR_UINT32SET : VEX_ATTR_INTEGER;
			CVexString sError;
			// The first argument is false to remove and true to add. The files must pass the check
			// between the two calls as well.
			ASSERT_TRUE ( pOpen->m_tIndex.AddRemoveAttribute ( false, sName, eType, sError ) ) << sError.scstr ();
			ASSERT_EQ ( "", tTest.Check () ) << iStep;
			ASSERT_TRUE ( pOpen->m_tIndex.AddRemoveAttribute ( true, sName, eType, sError ) ) << sError.scstr ();
			// An added list column starts empty, an added number column with 0.
			for ( auto & [uDocID, dValues] : hTable[sName] )
				dValues.assign ( *sName == 'm' ? 0 : 1, 0 );
		}
		if ( iStep % 10 == 9 )
		{
			pOpen->Save ();
			// The old index is closed before the files are checked and opened again.
			pOpen.reset ();
			ASSERT_EQ ( "", tTest.Check () ) << iStep;
			pOpen = std::make_unique<OpenIndex_t> ( tTest );
		}
		std::string sExpected;
		// Asks the schema for the order of columns, since one that was removed and added again may
		// have moved.
		const CVexSchema & tNow = pOpen->m_tIndex.GetMatchSchema ();
		for ( uint64_t uDocID = STEP; uDocID <= 300 * STEP; uDocID += STEP )
		{
			sExpected += std::to_string ( uDocID );
			for ( int i = 0; i < tNow.GetAttrsCount (); i++ )
			{
				std::string sValues;
				for ( int64_t iValue : hTable[tNow.GetAttr ( i ).m_sName.cstr ()][uDocID] )
					sValues += ( sValues.empty () ? "" : "," ) + std::to_string ( iValue );
				sExpected += vexIsMvaAttr ( tNow.GetAttr ( i ).m_eAttrType ) ? " (" + sValues + ")" : " " + sValues;
			}
			sExpected += "\n";
		}
		ASSERT_EQ ( sExpected, pOpen->Table () ) << iStep;
	}
}

TEST ( ChangeSchema, LeavesAnIndexThatCanBeMerged )
{
	InitArena ();
	BuildTest_t tTest;
	const std::string sColumns = "title:field gid:uint cats:mva dogs:mva";
	ASSERT_TRUE ( tTest.Build ( sColumns, "1\tred fox\t10\t5,3\t7,8\n2\tdog\t20\t\t9\n3\tblue\t30\t1\t\n", "main" ) );
	ASSERT_TRUE ( tTest.Build ( sColumns, "5\tcat\t50\t2\t3\n", "delta" ) );
	for ( const char * sName : { "main", "delta" } )
	{
		OpenIndex_t tOpen ( tTest, sName );
		// The name matches in spite of its capital, so "Cats" removes cats.
		EXPECT_TRUE ( tOpen.m_tIndex.AddRemoveAttribute ( false, "Cats", VEX_ATTR_NONE, tOpen.m_sError ) )
			<< tOpen.m_sError.scstr ();
		EXPECT_EQ ( "", tTest.Check ( sName ) );
		// Removing cats a second time must fail, and so must adding "Gid" beside gid.
		for ( bool bAdd : { false, true } )
			EXPECT_FALSE (
				tOpen.m_tIndex.AddRemoveAttribute ( bAdd, bAdd ? "Gid" : "cats", VEX_ATTR_INTEGER, tOpen.m_sError ) );
	}
	// Only the lists of dogs are left: document 1 has 2 words, 7 and 8, and document 2 has one
	// word, 9. The 72 digits are these 9 words; what follows them is not compared.
	EXPECT_EQ ( "0100000000000000020000000700000008000000"
				"02000000000000000100000009000000",
		tTest.m_tFolder.Hex ( "main.vxm" ).substr ( 0, 72 ) );
	CVexIndex_VLN tMain ( "main", tTest.m_tFolder.Path ( "main" ).cstr () );
	CVexIndex_VLN tDelta ( "delta", tTest.m_tFolder.Path ( "delta" ).cstr () );
	ASSERT_TRUE ( tMain.Prealloc ( false ) && tDelta.Prealloc ( false ) );
	EXPECT_TRUE ( tMain.Merge ( &tDelta, {}, false ) ) << tMain.GetLastError ().scstr ();
	// The two records of main come first, then document 5 from delta with its single value 3.
	EXPECT_EQ ( "0100000000000000020000000700000008000000020000000000000001000000090000000500000000000000"
				"0100000003000000",
		tTest.m_tFolder.Hex ( "main.tmp.vxm" ) );
}

// Builds have the lengths of fields behind all other columns.
TEST ( ChangeSchema, PutsAColumnWhereBuildsHaveIt )
{
	BuildTest_t tTest;
	ASSERT_TRUE ( tTest.Build ( "title:field gid:uint title_len:length", "1\tred fox\t10\t2\n", "main" ) );
	ASSERT_TRUE ( tTest.Build ( "title:field gid:uint price:uint title_len:length", "2\tdog\t20\t7\t1\n", "delta" ) );
	{
		OpenIndex_t tOpen ( tTest, "main" );
		// Price must go between gid and title_len, as in the build of delta. Behind title_len the
		// two schemas would differ and the merge below could not line the columns up.
		ASSERT_TRUE ( tOpen.m_tIndex.AddRemoveAttribute ( true, "price", VEX_ATTR_INTEGER, tOpen.m_sError ) );
		EXPECT_EQ ( 1, tOpen.Update ( "price", VEX_ATTR_INTEGER, { { 1, { 5 } } } ) );
		tOpen.Save ();
	}
	EXPECT_EQ ( "", tTest.Check ( "main" ) );
	OpenIndex_t tMain ( tTest, "main" );
	OpenIndex_t tDelta ( tTest, "delta" );
	tMain.m_tIndex.SetPreopen ( true );
	tDelta.m_tIndex.SetPreopen ( true );
	ASSERT_TRUE ( tMain.m_tIndex.Merge ( &tDelta.m_tIndex, {}, false ) ) << tMain.m_tIndex.GetLastError ().scstr ();
	// The updated 5 stands in the column of price, and the lengths 2 and 1 stay last.
	EXPECT_EQ ( "1 10 5 2\n2 20 7 1\n", OpenIndex_t ( tTest, "main.tmp" ).Table () );
}

TEST ( UpdateAttributes, LeavesTheFilesOfANewerBuildAlone )
{
	BuildTest_t tTest;
	ASSERT_TRUE ( tTest.Build ( "title:field gid:uint", "1\tx\t1\n2\tx\t2\n" ) );
	OpenIndex_t tOpen ( tTest );
	EXPECT_EQ ( 1, tOpen.Update ( "gid", VEX_ATTR_INTEGER, { { 1, { 7 } } } ) );
	tOpen.Save ();
	EXPECT_EQ ( 1, tOpen.Update ( "gid", VEX_ATTR_INTEGER, { { 2, { 7 } } } ) );
	tOpen.Save (); // its own files are never foreign
	// Stays unsaved, so that the save after the next build has something to write.
	EXPECT_EQ ( 1, tOpen.Update ( "gid", VEX_ATTR_INTEGER, { { 2, { 8 } } } ) );

	ASSERT_TRUE ( tTest.Build ( "title:field gid:uint", "3\tx\t3\n" ) );
	const char * sError = "index 't' can't be changed: its files were replaced";
	const uint64_t uKilled = 5;
	// The three calls below would each write files of the old index over those of the new build,
	// so each must refuse and leave them as they are.
	EXPECT_FALSE ( tOpen.m_tIndex.SaveAttributes ( tOpen.m_sError ) );
	EXPECT_STREQ ( sError, tOpen.m_sError.cstr () );
	EXPECT_FALSE ( tOpen.m_tIndex.AddRemoveAttribute ( true, "new", VEX_ATTR_INTEGER, tOpen.m_sError ) );
	EXPECT_STREQ ( sError, tOpen.m_sError.cstr () );
	EXPECT_FALSE ( tOpen.m_tIndex.ReplaceKillList ( &uKilled, 1 ) );
	// ReplaceKillList takes no error argument, so its reason is read from the index.
	EXPECT_STREQ ( sError, tOpen.m_tIndex.GetLastError ().cstr () );
	EXPECT_EQ ( "", tTest.Check () );
	EXPECT_EQ ( "", tTest.Leftovers () );
	EXPECT_EQ ( "3 3\n", OpenIndex_t ( tTest ).Table () );
}

// Values and lists, and the limits by which searches pass blocks over, stay as one in memory and in the files.
TEST ( UpdateAttributes, ComeFromSeveralThreadsBesideSaves )
{
	static constexpr int THREADS = 4;
	static constexpr int BLOCKS = 300;
	InitArena ();
	BuildTest_t tTest;
	std::string sLines, sExpected;
	for ( int i = 0; i < BLOCKS * VEX_MINMAX_BLOCK; i++ )
	{
		sLines += std::to_string ( i + 1 ) + "\tx\t1\t\n";
		// The first THREADS documents of each block end with 900, 899, 898 and 897 and with their
		// own id as the only list value. The others keep 1 and an empty list.
		const int iValue = i % VEX_MINMAX_BLOCK < THREADS ? 900 - i % VEX_MINMAX_BLOCK : 1;
		sExpected += vexFormat ( iValue > 1 ? "%d %d (%d)\n" : "%d %d ()\n", i + 1, iValue, i + 1 ).scstr ();
	}
	ASSERT_TRUE ( tTest.Build ( "title:field gid:uint cats:mva", sLines ) );
	{
		OpenIndex_t tOpen ( tTest );
		std::atomic<int> iUpdating = THREADS;
		// Lets the four threads start on the same block together, so that they widen the same
		// limits at the same time. If the 900 of thread 0 were lost there, the block's maximum
		// would be too low and the check would find it.
		std::barrier tSameBlock ( THREADS );
		const auto fnUpdate = [&] ( int iThread )
		{
			for ( int i = 0; i < BLOCKS; i++ )
			{
				const uint64_t uDocID = uint64_t ( i * VEX_MINMAX_BLOCK + iThread + 1 );
				const CVexAttrUpdate tValue =
					OpenIndex_t::MakeUpdate ( "gid", VEX_ATTR_INTEGER, { { uDocID, { 900.0 - iThread } } } );
				const CVexAttrUpdate tList =
					OpenIndex_t::MakeUpdate ( "cats", VEX_ATTR_UINT32SET, { { uDocID, { double ( uDocID ) } } } );
				tSameBlock.arrive_and_wait ();
				// The number goes first and the list second, as two updates, so a save may fall
				// between them.
				for ( const CVexAttrUpdate * pUpdate : { &tValue, &tList } )
				{
					CVexString sError, sWarning;
					EXPECT_EQ ( 1, tOpen.m_tIndex.UpdateAttributes ( *pUpdate, -1, sError, sWarning ) )
						<< sError.scstr ();
				}
			}
			iUpdating--;
		};
		std::vector<std::thread> dThreads;
		for ( int i = 0; i < THREADS; i++ )
			dThreads.emplace_back ( fnUpdate, i );
		// Saves run for as long as any thread still updates.
		while ( iUpdating )
		{
			CVexString sError;
			// Not Save (), which also expects a status of 0; an update that ends just after the
			// save may have set a flag again.
			EXPECT_TRUE ( tOpen.m_tIndex.SaveAttributes ( sError ) ) << sError.scstr ();
		}
		for ( std::thread & tThread : dThreads )
			tThread.join ();
		// Runs after all threads have ended, so it writes whatever the earlier saves missed.
		tOpen.Save ();
	}
	EXPECT_EQ ( "", tTest.Check () );
	// Compared as a bool, so that a failure does not print both whole tables.
	EXPECT_TRUE ( sExpected == OpenIndex_t ( tTest ).Table () );
}

TEST ( UpdateAttributes, LeavesRecordsThatTheCheckFinds )
{
	BuildTest_t tTest;
	ASSERT_TRUE (
		tTest.Build ( "title:field mv:mva mw:mva64", "10\tx\t\t10\n12\tx\t\t12\n14\tx\t\t14\n16\tx\t\t16\n" ) );
	tTest.Poke ( "t.vxa", 40, std::string ( 4, '\0' ) );
	EXPECT_EQ ( "", tTest.Check () );
	// what is left of a list may look like the next document
	ASSERT_TRUE ( tTest.Build ( "title:field mv:mva mw:mva64", "10\tx\t1\t12\n12\tx\t5\t7\n" ) );
	// Byte 12 is the mw of the first row, after 8 bytes of id and 4 of mv. Its list stays in the
	// file with no row leading to it, and its value 12 reads like the id of the next document.
	tTest.Poke ( "t.vxa", 12, std::string ( 4, '\0' ) );
	EXPECT_EQ ( "", tTest.Check () );
	// The three 64-bit values of document 1 have the length 6, and the first of them is 0. Once mw
	// is cleared, the words 6 and 0 read like the id of the next document, 6.
	ASSERT_TRUE ( tTest.Build ( "title:field mv:mva mw:mva64", "1\tx\t\t0,1,3\n6\tx\t5\t\n" ) );
	tTest.Poke ( "t.vxa", 12, std::string ( 4, '\0' ) );
	EXPECT_EQ ( "", tTest.Check () );
}

TEST ( ReplaceKillList, SortsTheIds )
{
	BuildTest_t tTest;
	ASSERT_TRUE ( tTest.Build ( "title:field gid:uint", "1\tx\t1\n" ) );
	{
		OpenIndex_t tOpen ( tTest );
		// Out of order and with one duplicate; two ids, 2 and 7, must remain.
		const uint64_t dIds[] = { 7, 2, 7 };
		EXPECT_TRUE ( tOpen.m_tIndex.ReplaceKillList ( dIds, 3 ) ) << tOpen.m_tIndex.GetLastError ().scstr ();
		EXPECT_EQ ( 2, tOpen.m_tIndex.GetKillListSize () );
	}
	EXPECT_EQ ( "02000000000000000700000000000000", tTest.m_tFolder.Hex ( "t.vxk" ) );
	EXPECT_EQ ( "", tTest.Check () );
	OpenIndex_t tOpen ( tTest );
	// No ids at all is a valid list and empties the old one.
	EXPECT_TRUE ( tOpen.m_tIndex.ReplaceKillList ( nullptr, 0 ) );
	EXPECT_EQ ( 0, tOpen.m_tIndex.GetKillListSize () );
}

TEST ( UpdateAttributes, ChangesWhatAQueryFindsInBatches )
{
	InitArena ();
	BuildTest_t tTest;
	ASSERT_TRUE ( tTest.Build ( "title:field gid:uint", "1\ta\t10\n2\ta\t20\n3\ta\t30\n4\ta\t40\n" ) );
	OpenIndex_t tOpen ( tTest );
	// Names no documents, only the new value. The sorter supplies the ids of the matches pushed
	// into it.
	CVexAttrUpdate tUpdate;
	tUpdate.m_dAttributes.Add ( "gid" );
	tUpdate.m_dTypes.Add ( VEX_ATTR_INTEGER );
	tUpdate.m_dPool.Add ( 7 );
	CVexAttrUpdateEx tFound = { &tUpdate, &tOpen.m_tIndex, &tOpen.m_sError, &tOpen.m_sWarning };
	CVexQuery tQuery;
	// Makes the sorter update after every two matches.
	tQuery.m_iMaxMatches = 2;
	CVexString sError;
	VexQueueSettings_t tSettings ( tQuery, tOpen.m_tIndex.GetMatchSchema (), sError );
	tSettings.m_pUpdate = &tFound;
	const CVexScopedPtr<IVexMatchSorter> pSorter ( vexCreateQueue ( tSettings ) );
	ASSERT_TRUE ( pSorter ) << sError.scstr ();
	for ( uint64_t uDocid : { 1, 3, 4 } )
	{
		CVexMatch tMatch;
		tMatch.m_uDocID = uDocid;
		pSorter->Push ( tMatch );
	}
	// The third match is still waiting for its batch to fill.
	EXPECT_EQ ( 2, tFound.m_iAffected );
	CVexQueryResult tResult;
	// Flattening applies the rest, and the matches themselves are not returned as results.
	EXPECT_EQ ( 0, vexFlattenQueue ( pSorter.Ptr (), &tResult, 0 ) );
	EXPECT_EQ ( 3, tFound.m_iAffected );
	// Document 2 was not pushed and keeps its 20.
	EXPECT_EQ ( "1 7\n2 20\n3 7\n4 7\n", tOpen.Table () );
}
