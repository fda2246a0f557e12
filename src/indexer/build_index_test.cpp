// Whole builds with the real program: what it prints, and the files that it leaves.

#include "indexer/test_program.h"

#include <gtest/gtest.h>

TEST ( Build, ReportsWhatItDid )
{
	TestProgram_c tProgram;
	tProgram.Write ( "s.tsv", "1\thello world\n2\tbye\n" );
	tProgram.Configure ( "tsvpipe_field = f", "docinfo = none" );
	const ProgramRun_t tRun = tProgram.Run ( "--config x.conf i" );
	EXPECT_EQ ( 0, tRun.m_iStatus );
	EXPECT_EQ ( "", tRun.m_sErr );
	for ( const char * sLine : { "using config file 'x.conf'...\nindexing index 'i'...\n", "collected 2 docs, 0.0 MB\n",
			  "sorted 0.0 Mhits, 100.0% done\n", "total 2 docs, 14 bytes\n", " reads, 0.0", " writes, 0.0" } )
		EXPECT_NE ( std::string::npos, tRun.m_sOut.find ( sLine ) ) << sLine << "is not in\n" << tRun.m_sOut;
	// another run must not find a lock left behind
	EXPECT_EQ ( "[0] ", tProgram.Index () );
	EXPECT_FALSE ( std::filesystem::exists ( tProgram.Folder () + "/i.vxl" ) );
}

TEST ( Build, KeepsAttributesOfTheOldIndex )
{
	TestProgram_c tProgram;
	tProgram.Configure ( "tsvpipe_field = f\ntsvpipe_attr_string = t" );
	tProgram.Write ( "s.tsv", "1\ta\told\n" );
	EXPECT_EQ ( "[0] ", tProgram.Index () );
	tProgram.Write ( "s.tsv", "1\ta\tnew\n" );
	EXPECT_EQ ( "[0] ", tProgram.Index ( "--keep-attrs i" ) );
	EXPECT_EQ ( std::string ( "\0\3old", 5 ), tProgram.ReadText ( "i.vxs" ) );
}

TEST ( Build, ChildrenReplaceTheFieldsOfTheirParent )
{
	TestProgram_c tProgram;
	tProgram.Write ( "s.tsv", "1\tapple apple pear\n" );
	tProgram.Configure ( "tsvpipe_field = f\ntsvpipe_field = g", "docinfo = none",
		"source b : s { tsvpipe_field = h\n}\n"
		"index j : i { source = b\npath = j\n}" );
	EXPECT_EQ ( "[0] ", tProgram.Index ( "j" ) );
	EXPECT_EQ ( "[1] ERROR: index 'i': source 's': not all columns found (found=2, total=3, line=0, docid=0).\n",
		tProgram.Index ( "i" ) );
	EXPECT_FALSE ( std::filesystem::exists ( tProgram.Folder () + "/i.vex" ) );
}

TEST ( Build, FailsWhereverTheDiskIsFull )
{
	TestProgram_c tProgram;
	tProgram.Configure ( "tsvpipe_field = f", "docinfo = none" );
	std::string sRows;
	for ( int i = 1; i <= 3000; i++ )
		sRows += std::to_string ( i ) + "\tword" + std::to_string ( i * 7919 % 3001 ) + " common\n";
	tProgram.Write ( "s.tsv", sRows );
	ASSERT_EQ ( "[0] ", tProgram.Index ( "--rotate --nohup i" ) );
	int64_t iLargest = 0;
	for ( const auto & tEntry : std::filesystem::directory_iterator ( tProgram.Folder () ) )
		if ( tEntry.path ().string ().find ( "/i.tmp." ) != std::string::npos )
			iLargest = std::max ( iLargest, int64_t ( tEntry.file_size () ) );
	ASSERT_GT ( iLargest, 8192 );
	// a limit on the size of files ends a write anywhere, as a full disk does
	for ( int64_t iBlocks = 1; iBlocks * 512 < iLargest; iBlocks += 1 + iBlocks / 2 )
	{
		const ProgramRun_t tRun = tProgram.Run (
			"--quiet --config x.conf --rotate i", "trap '' XFSZ; ulimit -f " + std::to_string ( iBlocks ) + ";" );
		EXPECT_EQ ( 1, tRun.m_iStatus ) << iBlocks;
		EXPECT_NE ( std::string::npos, tRun.m_sOut.find ( "ERROR: index 'i': " ) ) << iBlocks << tRun.m_sOut;
		EXPECT_FALSE ( std::filesystem::exists ( tProgram.Folder () + "/i.new.vex" ) ) << iBlocks;
	}
}
