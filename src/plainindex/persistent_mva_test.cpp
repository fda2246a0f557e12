/*
 * Checks that updated lists come back from the .mvp file when an index is opened, and that an
 * index with an unreadable or damaged one does not open. The test builds three documents, sets the
 * marks in their rows by hand, and writes the matching .mvp file word by word.
 */
#include "plainindex/update_arena.h"

#include "plainindex/build/build_fixture.h"

namespace
{
using namespace std::string_literals;

std::string Words ( std::initializer_list<uint32_t> dWords )
{
	// Made from a pointer and a length, so that zero bytes do not end the string.
	return { reinterpret_cast<const char *> ( dWords.begin () ), dWords.size () * sizeof ( uint32_t ) };
}

/// The values of both lists of a document.
std::string GetLists ( const CVexIndex_VLN & tIndex, uint64_t uDocID )
{
	std::string sResult;
	CVexMatch tMatch;
	tMatch.m_pStatic = vexRowAttrs ( tIndex.FindDocinfo ( uDocID ) );
	for ( int i = 0; i < 2; i++ )
	{
		const uint32_t * pList = tMatch.GetAttrMVA (
			tIndex.GetMatchSchema ().GetAttr ( i ).m_tLocator, tIndex.GetMvaPool ().Begin (), false );
		// The first word is the count of words, not of values: a 64-bit value shows as two
		// numbers, the low half first, so 8 becomes "8 0".
		for ( uint32_t j = 1; pList && j <= *pList; j++ )
			sResult += std::to_string ( pList[j] ) + " ";
		sResult += i ? "" : "/ ";
	}
	return sResult;
}
} // namespace

TEST ( PersistentMva, BringsUpdatedListsBack )
{
	BuildTest_t tTest;
	ASSERT_TRUE ( tTest.Build ( "title:field wide:mva64 narrow:mva", "1\tx\t7\t3,5\n2\tx\t8\t4\n3\tx\t9\t6\n" ) );
	// rows of 16 bytes; a list with the top bit set lies in the other file, first those of 32-bit values
	tTest.Poke ( "t.vxa", 8, Words ( { 0x80000001, 0x80000002 } ) );
	// The second row starts at 16; behind its id of 8 bytes and the offset of the wide list, the
	// narrow one lies at 12.
	tTest.Poke ( "t.vxa", 16 + 12, Words ( { 0x80000003 } ) );
	const std::string sRows = tTest.m_tFolder.ReadText ( "t.vxa" );
	// Two documents with the ids 1 and 2, each in two words. Then come the narrow list of the
	// first with three values, its wide list with one value in two words, and a count of zero for
	// the narrow list of the second.
	const std::string sLists = Words ( { 2, 1, 0, 2, 0, /**/ 3, 10, 11, 12, /**/ 2, 20, 21, /**/ 0 } );
	{
		tTest.m_tFolder.Write ( "t.mvp", sLists );
		CVexIndex_VLN tIndex ( "t", tTest.m_tFolder.Path ( "t" ).cstr () );
		ASSERT_TRUE ( tIndex.Prealloc ( false ) ) << tIndex.GetLastError ().scstr ();
		EXPECT_EQ ( "20 21 / 10 11 12 ", GetLists ( tIndex, 1 ) );
		EXPECT_EQ ( "8 0 / ", GetLists ( tIndex, 2 ) );
		EXPECT_EQ ( "9 0 / 6 ", GetLists ( tIndex, 3 ) );
	}
	EXPECT_TRUE ( sRows == tTest.m_tFolder.ReadText ( "t.vxa" ) ) << "loading changes no file";
	EXPECT_EQ ( "", tTest.Check () );

	// taken for missing, the lists would be gone with the next save
	auto fnRefuses = [&] ( const char * sReason )
	{
		CVexIndex_VLN tIndex ( "t", tTest.m_tFolder.Path ( "t" ).cstr () );
		EXPECT_FALSE ( tIndex.Prealloc ( false ) );
		EXPECT_TRUE ( strstr ( tIndex.GetLastError ().scstr (), sReason ) ) << tIndex.GetLastError ().scstr ();
	};
	tTest.m_tFolder.Hide ( "t.mvp" );
	fnRefuses ( "t.mvp: Too many levels of symbolic links" );
	tTest.m_tFolder.Show ( "t.mvp" );

	// In turn: the last count is cut off, there are no documents, document 9 is not in the index,
	// the ids would not fit into the file, a list exceeds INT_MAX bytes, and a list of 4080 bytes
	// has none left to read.
	const struct
	{
		std::string sFile;
		const char * sError;
	} dCases[] = { { sLists.substr ( 0, sLists.size () - 4 ), "damaged file" }, { Words ( { 0 } ), "damaged file" },
		{ Words ( { 1, 9, 0, 0 } ), "damaged file" }, { Words ( { UINT32_MAX, 1, 0 } ), "damaged file" },
		{ Words ( { 1, 1, 0, UINT32_MAX } ), "damaged file" }, { Words ( { 1, 1, 0, 1020 } ), "damaged file" } };
	for ( const auto & tCase : dCases )
	{
		tTest.m_tFolder.Write ( "t.mvp", tCase.sFile );
		fnRefuses ( tCase.sError );
	}
}
