/*
 * Pins down the bytes in which a stored query goes to files, peers and the write-ahead log, and
 * checks that they load again. RedFox() and Everything() supply descriptions, BytesOf() turns hex
 * into input, and Blob() turns a description into hex that can be compared. Two tests try each
 * shorter length of their data, which loading has to refuse. The last two start the live index
 * code with and without a log folder and end it with vexRTDone(), as g_pBinlog is global.
 */
#include "base/checksum.h"
#include "base/reader.h"
#include "base/test_folder.h"
#include "base/writer.h"
#include "index/binlog.h"
#include "rt/logged_fixture.h"
#include "rt/stored_query.h"

#include <gtest/gtest.h>

#include <cmath>

namespace
{
std::string Hex ( VecTraits_T<const uint8_t> dBytes )
{
	return BinToHex ( dBytes ).cstr ();
}

// Spaces only help the reader and are dropped first. The digits left must pair up, since every two
// make one byte: "0a 14" gives 10 and 20.
std::string BytesOf ( std::string sHex )
{
	std::erase ( sHex, ' ' );
	std::string sBytes;
	for ( size_t i = 0; i < sHex.size (); i += 2 )
		sBytes += char ( std::stoi ( sHex.substr ( i, 2 ), nullptr, 16 ) );
	return sBytes;
}

std::string Blob ( const StoredQueryDesc_t & tDesc )
{
	vex::Vector_T<uint8_t> dBlob;
	SaveStoredQuery ( tDesc, dBlob );
	return Hex ( dBlob );
}

StoredQueryDesc_t RedFox ()
{
	StoredQueryDesc_t tDesc;
	tDesc.m_uQueryID = 1;
	tDesc.m_sQuery = "red fox";
	tDesc.m_sTags = "a b";
	CVexFilterSettings & tFilter = tDesc.m_dFilters.Add ();
	tFilter.m_sAttrName = "gid";
	tFilter.m_eType = FILTER_INTRANGE;
	tFilter.m_iMinValue = 10;
	tFilter.m_iMaxValue = 20;
	return tDesc;
}

/// Everything that a description can hold, with numbers of several bytes.
StoredQueryDesc_t Everything ()
{
	StoredQueryDesc_t tDesc = RedFox ();
	// Bit 63 is set, so at 7 bits a group the id takes ten bytes, the most that a 64-bit number
	// can need.
	tDesc.m_uQueryID = 0x8000000000000001;
	tDesc.m_bQL = false;
	CVexFilterSettings & tFilter = tDesc.m_dFilters.Add ();
	tFilter.m_sAttrName = "j.x";
	tFilter.m_bExclude = tFilter.m_bOpenLeft = tFilter.m_bIsNull = true;
	tFilter.m_eType = FILTER_STRINGLIST;
	tFilter.m_eMvaFunc = MVA_FUNC_ALL;
	for ( int64_t iValue : { int64_t ( -5 ), int64_t ( 300 ) } )
		tFilter.m_dValues.Add ( iValue );
	tFilter.m_dStrings.Add ( "one" );
	tFilter.m_dStrings.Add ( "" );
	for ( const FilterTreeItem_t & tItem :
		std::initializer_list<FilterTreeItem_t>{ { -1, -1, 0, false }, { -1, -1, 1, false }, { 0, 1, -1, true } } )
		tDesc.m_dFilterTree.Add ( tItem );
	return tDesc;
}

// Id 1, the flag of the query language, both texts behind their lengths, then one filter and no
// tree items. The last row is the range 10 to 20 as 0a and 14, with no values and no strings. Each
// zipped number is below 128 and takes one byte, so files and peers get the same bytes although
// their order of groups differs.
constexpr char RED_FOX[] = "01010700000072656420666f78030000006120620100"
						   "030000006769640001010000000100"
						   "0a140000";
} // namespace

TEST ( StoredQuery, HasTheLayoutsOfFilesAndPeers )
{
	const TestFolder_c tFolder;
	CVexString sError;
	CVexWriter tWriter;
	ASSERT_TRUE ( tWriter.OpenFile ( tFolder.Path ( "q" ), sError ) );
	SaveStoredQuery ( RedFox (), tWriter );
	StoredQueryDesc_t tPlain;
	tPlain.m_uQueryID = 300;
	tPlain.m_dFilters.Add ();
	tPlain.m_dFilterTree.Add ().m_iFilterItem = 0;
	SaveStoredQuery ( tPlain, tWriter );
	ASSERT_TRUE ( tWriter.CloseFile () );
	// 300 is 2 * 128 + 44, and a file has the highest group first: 82 2c. The untouched bounds are
	// the extremes of int64_t, and each 8fffffff7f is a -1 as 32 bits.
	EXPECT_EQ ( std::string ( RED_FOX ).append ( "822c0100000000000000000101"
												 "00000000000101000000000"
												 "0"
												 "81808080808080808000"
												 "ffffffffffffffff7f"
												 "0000"
												 "8fffffff7f8fffffff7f0000" ),
		tFolder.Hex ( "q" ) );

	// peers get the lowest group of a number first
	EXPECT_EQ ( RED_FOX, Blob ( RedFox () ) );
	EXPECT_EQ ( "ac02", Blob ( tPlain ).substr ( 0, 4 ) );
	vex::Vector_T<uint8_t> dDeletion;
	const uint64_t dIds[] = { 1, 300 };
	SaveDeleteQuery ( { dIds, 2 }, "a", dDeletion );
	EXPECT_EQ ( "0201ac020100000061", Hex ( dDeletion ) );
}

TEST ( StoredQuery, RefusesEveryCutBlob )
{
	vex::Vector_T<uint8_t> dBlob;
	SaveStoredQuery ( Everything (), dBlob );
	StoredQueryDesc_t tLoaded;
	ASSERT_TRUE ( LoadStoredQuery ( dBlob, tLoaded ) );
	EXPECT_EQ ( Hex ( dBlob ), Blob ( tLoaded ) );
	// From the empty blob to one byte short of the whole.
	for ( int64_t i = 0; i < dBlob.GetLength (); i++ )
		EXPECT_FALSE ( LoadStoredQuery ( { dBlob.Begin (), i }, tLoaded ) ) << i;

	vex::Vector_T<uint8_t> dDeletion;
	const uint64_t dIds[] = { 1, 300 };
	SaveDeleteQuery ( { dIds, 2 }, "a b", dDeletion );
	vex::Vector_T<uint64_t> dLoadedIds;
	CVexString sTags;
	ASSERT_TRUE ( LoadDeleteQuery ( dDeletion, dLoadedIds, sTags ) );
	EXPECT_TRUE ( sTags == "a b" && dLoadedIds.GetLength () == 2 && dLoadedIds[1] == 300 );
	for ( int64_t i = 0; i < dDeletion.GetLength (); i++ )
		EXPECT_FALSE ( LoadDeleteQuery ( { dDeletion.Begin (), i }, dLoadedIds, sTags ) ) << i;
}

TEST ( StoredQuery, HasBoundsOfFloatsInHalfOfTheNumbers )
{
	const std::string sBefore = "010100000000"
								"00000000"
								"0100"
								"00000000"
								"000101000000"
								"0200";
	// A bound is a 64-bit number with the bits of the float in its lower half and those of an
	// int64_t extreme above. So -2.5, which is c0200000, makes 80000000c0200000, and 2.5 makes
	// 7fffffff40200000. The second case holds the largest finite floats, which load as infinities.
	// The third is the bare extremes: a lower half of zeros loads as 0, and one of all ones as
	// infinity.
	const struct
	{
		const char * m_sBounds;
		float m_fMin;
		float m_fMax;
		bool m_bOld;
	} dCases[] = {
		{ "808080818c8080808001"
		  "80808081f4ffffff7f",
			-2.5f, 2.5f, false },
		// where no bound was set
		{ "fffffffb8f8080808001"
		  "fffffffbf7ffffff7f",
			-INFINITY, INFINITY, false },
		{ "80808080808080808001"
		  "ffffffffffffffff7f",
			0, INFINITY, true },
	};
	for ( const auto & tCase : dCases )
	{
		const std::string sHex = sBefore + tCase.m_sBounds + "0000";
		const std::string sBytes = BytesOf ( sHex );
		StoredQueryDesc_t tDesc;
		ASSERT_TRUE ( LoadStoredQuery (
			{ reinterpret_cast<const uint8_t *> ( sBytes.data () ), int64_t ( sBytes.size () ) }, tDesc ) );
		EXPECT_EQ ( tCase.m_fMin, tDesc.m_dFilters[0].m_fMinValue );
		EXPECT_EQ ( tCase.m_fMax, tDesc.m_dFilters[0].m_fMaxValue );
		if ( !tCase.m_bOld )
			EXPECT_EQ ( sHex, Blob ( tDesc ) );
	}
}

TEST ( StoredQuery, LoadsOldFiles )
{
	const std::string sText = "07000000 72656420666f78";
	const std::string sTags = "03000000 612062";
	const std::string sFilters = "01000000 00000000 03000000 676964 00000000 01000000 01000000 01000000 00000000"
								 "0a00000000000000 1400000000000000 00000000 00000000";
	const std::string sID = "0100000000000000";
	StoredQueryDesc_t tNoId = RedFox ();
	tNoId.m_uQueryID = 0;
	StoredQueryDesc_t tTextOnly;
	tTextOnly.m_sQuery = "red fox";
	// Numbers have their full width here, lowest byte first. Version 1 is just the text and
	// version 2 has no id, so what is absent must load as the default.
	const struct
	{
		uint32_t m_uVersion;
		std::string m_sHex;
		StoredQueryDesc_t m_tDesc;
	} dCases[] = {
		{ 1, sText, tTextOnly },
		{ 2, sText + sTags + sFilters, tNoId },
		{ 3, sID + sText + sTags + sFilters, RedFox () },
		{ 6, sID + "01000000" + sText + sTags + sFilters, RedFox () },
	};
	const TestFolder_c tFolder;
	for ( const auto & tCase : dCases )
	{
		const std::string sBytes = BytesOf ( tCase.m_sHex );
		// The last round has the whole file and is the only one that may load.
		for ( size_t uCut = 0; uCut <= sBytes.size (); uCut++ )
		{
			tFolder.Write ( "q", sBytes.substr ( 0, uCut ) );
			CVexAutoreader tReader;
			CVexString sError;
			ASSERT_TRUE ( tReader.Open ( tFolder.Path ( "q" ), sError ) );
			StoredQueryDesc_t tDesc;
			ASSERT_EQ ( uCut == sBytes.size (), LoadStoredQueryV6 ( tCase.m_uVersion, tReader, tDesc ) )
				<< tCase.m_uVersion << " cut at " << uCut;
			if ( uCut == sBytes.size () )
				EXPECT_EQ ( Blob ( tCase.m_tDesc ), Blob ( tDesc ) ) << tCase.m_uVersion;
		}
	}
}

TEST ( StoredQuery, GoesToTheLogWithEachChange )
{
	const TestFolder_c tFolder;
	CVexConfigParser tParser;
	ASSERT_TRUE (
		tParser.Parse ( "test.conf", ( "lookupd\n{\nbinlog_path = " + tFolder.Folder () + "\n}\n" ).c_str () ) );
	const CVexConfigSection & hServer = *vexGetSection ( tParser.m_tConfig, "lookupd" );
	vexRTInit ( hServer, true, nullptr );
	vexRTConfigure ( hServer, true );
	vexReplayBinlog ( [] ( const CVexString & ) { return nullptr; } );
	int64_t iTID = 0;
	const uint64_t uID = 1;
	EXPECT_TRUE ( g_pBinlog->BinlogPqAdd ( &iTID, "stored", RedFox () ) );
	EXPECT_TRUE ( g_pBinlog->BinlogPqDelete ( &iTID, "stored", &uID, 1, nullptr ) );
	EXPECT_EQ ( 2, iTID );

	// Read before vexRTDone(), so the records must have reached the file by then. The index name
	// stands only in the first one. The deletion ends with one id and an empty text for the null
	// tags.
	const std::string sLog = tFolder.ReadText ( "binlog.001" );
	vexRTDone ();
	EXPECT_EQ ( "54584e2103000600000073746f72656401018df0952f\n54584e2106000101" + std::string ( RED_FOX ) +
					"7215bd16\n54584e210700020101010000000"
					"0d3853813\n",
		RecordsAtTimeOne ( sLog ) );
}

TEST ( StoredQuery, RaisesTheLastChangeWithoutALogToo )
{
	const CVexConfigSection hServer;
	vexRTInit ( hServer, true, nullptr );
	vexRTConfigure ( hServer, true );
	// Counting must go on from the given number, 7 to 8 to 9. The deletion goes by tag here,
	// without ids.
	int64_t iTID = 7;
	EXPECT_TRUE ( g_pBinlog->BinlogPqAdd ( &iTID, "stored", RedFox () ) );
	EXPECT_TRUE ( g_pBinlog->BinlogPqDelete ( &iTID, "stored", nullptr, 0, "a" ) );
	EXPECT_EQ ( 9, iTID );
	vexRTDone ();
}
