/*
 * Runs the writer, the readers, mappings, locks, throttling and the removal of leftovers on real
 * files, mostly at their edges: cut files, a full disk, a pipe, false lengths. Errors of a writer
 * show late: puts return nothing that is checked, CloseFile() returns false and the string given
 * at opening holds the message. File size limits and throttling hold for the whole process, so the
 * tests that set them must put them back before others run.
 */
#include "base/io_throttle.h"
#include "base/leftovers.h"
#include "base/mapped_memory.h"
#include "base/reader.h"
#include "base/test_folder.h"
#include "base/utf8_text.h"
#include "base/writer.h"

#include <csignal>
#include <gtest/gtest.h>
#include <random>
#include <string>
#include <sys/mman.h>
#include <sys/resource.h>
#include <sys/stat.h>
#include <unistd.h>
#include <vector>

namespace
{
// The value is alone in its file, so the bytes of the file are its encoding.
std::string HexOfZipped ( uint64_t uValue )
{
	TestFolder_c tFolder;
	CVexString sError;
	CVexWriter tWriter;
	EXPECT_TRUE ( tWriter.OpenFile ( tFolder.Path ( "zip" ), sError ) );
	tWriter.ZipOffset ( uValue );
	EXPECT_TRUE ( tWriter.CloseFile () );
	return tFolder.Hex ( "zip" );
}
} // namespace

TEST ( CVexWriter, ZipPutsTheHighestGroupFirst )
{
	// Each byte holds seven bits, and its top bit says that more follow. 300 is 2 * 128 + 44, so
	// 0x82 comes before 0x2c. Bit 63 is alone in the tenth group, hence ten bytes.
	const struct
	{
		uint64_t uValue;
		const char * sHex;
	} dCases[] = {
		{ 0, "00" }, { 127, "7f" }, { 128, "8100" }, { 300, "822c" }, { 1ULL << 63, "81808080808080808000" } };
	for ( const auto & tCase : dCases )
		EXPECT_EQ ( tCase.sHex, HexOfZipped ( tCase.uValue ) ) << tCase.uValue;
}

TEST ( CVexWriter, ItsReaderGetsEveryValueBackAcrossBuffers )
{
	TestFolder_c tFolder;
	CVexString sError;
	CVexWriter tWriter;
	ASSERT_TRUE ( tWriter.OpenFile ( tFolder.Path ( "data" ), sError ) );
	std::vector<uint64_t> dValues;
	std::mt19937_64 tRandom ( 7 );
	// The random shift spreads the values over all lengths from one byte to ten; without it nearly
	// all would be long.
	for ( int i = 0; i < 300000; i++ )
		dValues.push_back ( tRandom () >> tRandom () % 64 );
	for ( uint64_t uValue : dValues )
	{
		tWriter.ZipOffset ( uValue );
		// Takes the low 32 bits only, and the reader is compared with the same cut value.
		tWriter.ZipInt ( uint32_t ( uValue ) );
		tWriter.PutByte ( uint8_t ( uValue ) );
	}
	std::string sLong ( 600000, 'x' );
	tWriter.PutString ( sLong.c_str () );
	// A null string can be written, too, and comes back as null below.
	tWriter.PutString ( nullptr );
	// Taken before closing, it must already equal the size of the finished file.
	int64_t iSize = tWriter.GetPos ();
	ASSERT_TRUE ( tWriter.CloseFile () ) << sError.scstr ();

	CVexAutoreader tReader;
	ASSERT_TRUE ( tReader.Open ( tFolder.Path ( "data" ), sError ) );
	EXPECT_EQ ( iSize, tReader.GetFilesize () );
	CVexMappedBuffer<uint8_t> tMapping;
	ASSERT_TRUE ( tMapping.Setup ( tFolder.Path ( "data" ), sError ) );
	CVexReader tMappedReader;
	tMappedReader.SetMapping ( tMapping, "data" );
	CVexReader tMemoryReader;
	tMemoryReader.SetMemory ( tMapping );
	// A file, a mapping and plain memory must give the same results. The cast is there because all
	// entries of the list need one type.
	for ( CVexReader * pReader : { static_cast<CVexReader *> ( &tReader ), &tMappedReader, &tMemoryReader } )
	{
		for ( uint64_t uValue : dValues )
		{
			ASSERT_EQ ( uValue, pReader->UnzipOffset () );
			ASSERT_EQ ( uint32_t ( uValue ), pReader->UnzipInt () );
			ASSERT_EQ ( uint8_t ( uValue ), pReader->GetByte () );
		}
		EXPECT_EQ ( sLong, pReader->GetString ().scstr () );
		EXPECT_EQ ( nullptr, pReader->GetString ().cstr () );
		// Having read the last byte isn't the end yet. Only the read behind it returns 0 and sets
		// the flag, and that is no error.
		EXPECT_FALSE ( pReader->IsEof () );
		EXPECT_EQ ( 0u, pReader->GetDword () );
		EXPECT_TRUE ( pReader->IsEof () && !pReader->IsError () );
	}
	for ( CVexReader * pReader : { &tMappedReader, &tMemoryReader } )
		for ( int64_t iOutside : { int64_t ( -5 ), iSize, INT64_MAX } )
		{
			pReader->ResetError ();
			pReader->SeekTo ( iOutside, 0 );
			EXPECT_EQ ( 0, pReader->GetByte () );
			EXPECT_TRUE ( pReader->IsEof () );
		}
}

TEST ( CVexReader, AMappingWhoseFileIsCutIsAnError )
{
	TestFolder_c tFolder;
	tFolder.Write ( "data", std::string ( 3000000, 'a' ) );
	tFolder.Write ( "empty", "" );
	CVexString sError;
	CVexMappedBuffer<uint8_t> tMapping, tEmpty;
	ASSERT_TRUE ( tMapping.Setup ( tFolder.Path ( "data" ), sError ) );
	ASSERT_TRUE ( tEmpty.Setup ( tFolder.Path ( "empty" ), sError ) );
	// Tries whether the system knows this request. Where it doesn't, a cut mapping can't be told
	// from a whole one without touching its pages.
	if ( madvise ( const_cast<uint8_t *> ( tMapping.Begin () ), 1, MADV_POPULATE_READ ) )
		GTEST_SKIP () << "the system cannot tell";
	CVexReader tReader;
	tReader.SetMapping ( tMapping, "data" );
	EXPECT_EQ ( 'a', tReader.GetByte () );
	// The mapping keeps its length of 3000000 bytes, but touching a page wholly behind the new end
	// would raise SIGBUS.
	ASSERT_EQ ( 0, truncate ( tFolder.Path ( "data" ).cstr (), 1500000 ) );
	tReader.SeekTo ( 2500000, 0 );
	EXPECT_EQ ( 0, tReader.GetByte () );
	// The reader names the stretch it tried, not the byte asked for: from 2 MiB to the end of the
	// mapping, 3000000 - 2097152 = 902848 bytes.
	EXPECT_STREQ ( "read error in data: pos=2097152, len=902848", tReader.GetErrorMessage ().cstr () );

	CVexReader tNothing;
	// An empty file has no bytes to map, which must look like the end and not like an error.
	tNothing.SetMapping ( tEmpty, "empty" );
	EXPECT_EQ ( 0, tNothing.GetByte () );
	EXPECT_TRUE ( tNothing.IsEof () && !tNothing.IsError () );
}

TEST ( CVexWriter, SeekingBackMovesTheSharedCell )
{
	TestFolder_c tFolder;
	CVexString sError;
	CVexAutofile tFile ( tFolder.Path ( "shared" ), O_CREAT | O_RDWR | O_TRUNC, sError );
	// The cell holds the position of the descriptor for all who share it.
	int64_t iCell = 0;
	CVexWriter tWriter;
	tWriter.SetFile ( tFile, &iCell, sError );
	// 256 KiB and 10 bytes, so the later seek to 262140 goes back across the 256 KiB border.
	std::string sData ( 262154, 'a' );
	tWriter.PutBytes ( sData.data (), int64_t ( sData.size () ) );
	// Plays another user of the descriptor, who moves it and notes that in the cell.
	iCell = lseek ( tFile.GetFD (), 500000, SEEK_SET );
	tWriter.SeekTo ( 262140 );
	EXPECT_EQ ( 262140, iCell );
	EXPECT_EQ ( 262140, lseek ( tFile.GetFD (), 0, SEEK_CUR ) );
	tWriter.PutByte ( 'b' );
	EXPECT_TRUE ( tWriter.CloseFile ( true ) );
	// Nothing of the old text remains behind the new byte: the file has 262141 bytes, not 262154.
	EXPECT_EQ ( std::string ( 262140, 'a' ) + "b", tFolder.ReadText ( "shared" ) );
}

TEST ( CVexWriter, ReportsAFullDiskAtAnyByte )
{
	TestFolder_c tFolder;
	// By default this signal kills the process at the limit. Ignored, it lets the write fail with
	// an error, as on a full disk.
	signal ( SIGXFSZ, SIG_IGN );
	rlimit tOld;
	getrlimit ( RLIMIT_FSIZE, &tOld );
	// Nothing fits, one byte fits, exactly 256 KiB fit, and all but the last of the 300000 bytes
	// fit.
	for ( rlim_t uLimit : { 0, 1, 262144, 299999 } )
	{
		// The hard limit stays, since a process without privileges couldn't raise it again.
		rlimit tLimit = { uLimit, tOld.rlim_max };
		setrlimit ( RLIMIT_FSIZE, &tLimit );
		CVexString sError;
		CVexWriter tWriter;
		bool bOpened = tWriter.OpenFile ( tFolder.Path ( "full" ), sError );
		std::string sData ( 300000, 'a' );
		tWriter.PutBytes ( sData.data (), 300000 );
		const bool bClosed = tWriter.CloseFile ();
		// Lifted before the checks, since the limit would also hold for a log file that their
		// messages go to.
		setrlimit ( RLIMIT_FSIZE, &tOld );
		EXPECT_TRUE ( bOpened && !bClosed ) << uLimit;
		EXPECT_TRUE ( strstr ( sError.scstr (), "full: write error: " ) ) << sError.scstr ();
	}
}

TEST ( CVexWriter, KeepsWithinItsBufferWhenTheDescriptorCannotMove )
{
	TestFolder_c tFolder;
	CVexString sPipe = tFolder.Path ( "pipe" );
	ASSERT_EQ ( 0, mkfifo ( sPipe.cstr (), 0600 ) );
	CVexString sError;
	// Opening for reading and writing doesn't wait for a partner at the other end of the pipe.
	CVexAutofile tFile ( sPipe, O_RDWR, sError );
	// The writer starts at 0, so it has to move the descriptor first, which a pipe refuses.
	int64_t iCell = 1;
	CVexWriter tWriter;
	tWriter.SetFile ( tFile, &iCell, sError );
	std::string sData ( 1000000, 'a' );
	tWriter.PutBytes ( sData.data (), int64_t ( sData.size () ) );
	// The position counts on after the failure, although the bytes can't be written.
	EXPECT_EQ ( 1000000, tWriter.GetPos () );
	EXPECT_FALSE ( tWriter.CloseFile () );
	EXPECT_TRUE ( strstr ( sError.scstr (), "pipe: write error: Illegal seek" ) ) << sError.scstr ();
}

TEST ( CVexReader, DoesNotTrustALength )
{
	TestFolder_c tFolder;
	// Only eight bytes follow the length: 9 is one too many, and the largest value would be -1 if
	// taken as signed.
	for ( uint32_t uLength : { 9u, 0x7FFFFFFFu, 0xFFFFFFFFu } )
	{
		tFolder.Write ( "bad", std::string ( reinterpret_cast<char *> ( &uLength ), 4 ) + "12345678" );
		CVexString sError;
		CVexAutoreader tReader;
		ASSERT_TRUE ( tReader.Open ( tFolder.Path ( "bad" ), sError ) );
		EXPECT_EQ ( nullptr, tReader.GetString ().cstr () );
		EXPECT_TRUE ( tReader.IsError () && tReader.IsEof () );
	}
}

TEST ( CVexReader, ReadsLinesAndTags )
{
	TestFolder_c tFolder;
	tFolder.Write ( "lines", "abcdef\r\nxy\n\nlast" );
	CVexString sError;
	CVexAutoreader tReader;
	ASSERT_TRUE ( tReader.Open ( tFolder.Path ( "lines" ), sError ) );
	// Room for three characters and the closing zero. The rest of a longer line is dropped, so
	// "abcdef" gives "abc" and the next call starts at "xy".
	char sLine[4];
	std::string sAll;
	while ( tReader.GetLine ( sLine, sizeof ( sLine ) ) >= 0 )
		sAll += std::string ( sLine ) + "|";
	EXPECT_EQ ( "abc|xy||las|", sAll );

	tReader.SeekTo ( 0, 0 );
	EXPECT_TRUE ( tReader.Tag ( "abc" ) );
	// The next bytes are "def".
	EXPECT_FALSE ( tReader.Tag ( "xyz" ) );
	EXPECT_STREQ ( "expected tag xyz was not found", tReader.GetErrorMessage ().cstr () );
	EXPECT_FALSE ( CVexAutoreader ().Open ( tFolder.Path ( "missing" ), sError ) );
	EXPECT_TRUE ( sError.Ends ( "missing: No such file or directory" ) );
}

TEST ( CVexAutofile, DeletesTemporaryFilesAndLocksOutOthers )
{
	TestFolder_c tFolder;
	CVexString sError;
	{
		CVexAutofile tFile ( tFolder.Path ( "temp" ), O_CREAT | O_RDWR, sError, true );
		ASSERT_TRUE ( vexLockEx ( tFile.GetFD (), false ) );
		// Another process is needed, since a lock may well not hold against its own owner.
		pid_t iChild = fork ();
		if ( !iChild )
		{
			int iFD = ::open ( tFolder.Path ( "temp" ).scstr (), O_RDWR );
			// _exit() skips the destructors, which would delete the file of the parent. 0 means
			// that the lock was refused, as it should be.
			_exit ( vexLockEx ( iFD, false ) ? 1 : 0 );
		}
		// Begins with a value that isn't success, in case waitpid() fails.
		int iStatus = -1;
		waitpid ( iChild, &iStatus, 0 );
		EXPECT_EQ ( 0, iStatus );
	}
	// The end of the block has closed the file and deleted it.
	EXPECT_FALSE ( vexIsReadable ( tFolder.Path ( "temp" ), &sError ) );
}

TEST ( Leftovers, LoseTheirLockLast )
{
	TestFolder_c tFolder;
	tFolder.Shell ( "mkdir files && touch files/x && ln -s files a.vxl" );
	// can't be reached any more once the lock is gone
	const CVexString dNames[] = { tFolder.Path ( "a.vxl" ), tFolder.Path ( "a.vxl/x" ) };
	// The lock comes first in the list, so deleting in the order of adding would cut off the way
	// to x, which is reached through the link.
	for ( const CVexString & sName : dNames )
		vexAddLeftover ( sName );
	vexDeleteLeftovers ();
	for ( const CVexString & sName : dNames )
		vexForgetLeftover ( sName );
	EXPECT_FALSE ( std::filesystem::exists ( tFolder.Folder () + "/files/x" ) );
	EXPECT_FALSE ( std::filesystem::exists ( tFolder.Folder () + "/a.vxl" ) );
}

TEST ( IOThrottle, SpacesAndCountsOperations )
{
	TestFolder_c tFolder;
	CVexString sError;
	CVexAutofile tFile ( tFolder.Path ( "data" ), O_CREAT | O_RDWR, sError );
	std::string sData ( 10000, 'a' );
	vexInitIOStats ();
	CVexIOStats tStats;
	tStats.Start ();
	// At 100 operations a second each takes its turn 10 ms after the one before. With at most 4096
	// bytes in each, 10000 bytes need three: 4096, 4096 and 1808.
	vexSetThrottling ( 100, 4096 );
	const int64_t iStart = vexMicroTimer ();
	EXPECT_TRUE ( vexWriteThrottled ( tFile.GetFD (), sData.data (), 10000, "data", sError ) );
	lseek ( tFile.GetFD (), 0, SEEK_SET );
	EXPECT_EQ ( 10000, vexReadThrottled ( tFile.GetFD (), sData.data (), 10000 ) );
	const int64_t iTime = vexMicroTimer () - iStart;
	// Off again before the checks, so that a failure can't slow down later tests.
	vexSetThrottling ( 0, 0 );
	tStats.Stop ();
	vexDoneIOStats ();
	// six operations have five pauses between them
	EXPECT_GE ( iTime, 50000 );
	EXPECT_EQ ( 3u, tStats.m_iWriteOps );
	EXPECT_EQ ( 10000, tStats.m_iWriteBytes );
	EXPECT_EQ ( 3u, tStats.m_iReadOps );
	EXPECT_EQ ( 10000, tStats.m_iReadBytes );
}

TEST ( IOThrottle, WaitsNoLongerThanAnInterval )
{
	TestFolder_c tFolder;
	CVexString sError;
	CVexAutofile tFile ( tFolder.Path ( "data" ), O_CREAT | O_RDWR, sError );
	std::string sData ( 5 * 4096, 'a' );
	// 2000 operations a second are 500 us apart. Five blocks have four pauses, 2000 us in all, and
	// the limit of 3000 us leaves room for the writes.
	vexSetThrottling ( 2000, 4096 );
	// a busy machine may delay some tries, not all
	int64_t iBest = INT64_MAX;
	// Stops at the first try that is fast enough, since one proves that the pauses aren't too
	// long.
	for ( int i = 0; i < 200 && iBest >= 3000; i++ )
	{
		const int64_t iStart = vexMicroTimer ();
		EXPECT_TRUE ( vexWriteThrottled ( tFile.GetFD (), sData.data (), int64_t ( sData.size () ), "data", sError ) );
		iBest = std::min ( iBest, vexMicroTimer () - iStart );
	}
	vexSetThrottling ( 0, 0 );
	EXPECT_LT ( iBest, 3000 ) << "four pauses of 500 us";
}

TEST ( MappedMemory, MapsFilesPrivately )
{
	TestFolder_c tFolder;
	tFolder.Write ( "ten", "0123456789" );
	tFolder.Write ( "empty", "" );
	CVexString sError;
	CVexMappedBuffer<uint32_t> tMapped;
	// The last argument asks for a mapping that may be written to.
	ASSERT_TRUE ( tMapped.Setup ( tFolder.Path ( "ten" ), sError, true ) );
	// Ten bytes hold two whole values of four; the two bytes left over don't count.
	EXPECT_EQ ( 2, tMapped.GetLength () );
	tMapped[0] = 0;
	EXPECT_EQ ( "0123456789", tFolder.ReadText ( "ten" ) );
	// The same buffer is set up again, so the new mapping has to replace the old one.
	ASSERT_TRUE ( tMapped.Setup ( tFolder.Path ( "empty" ), sError ) );
	EXPECT_TRUE ( tMapped.IsEmpty () );
	EXPECT_FALSE ( tMapped.Setup ( tFolder.Path ( "missing" ), sError ) );

	CVexLargeBuffer<uint8_t> tLarge;
	// 2^60 bytes exceed what a process can address, so this has to fail with a message on any
	// machine.
	EXPECT_FALSE ( tLarge.Alloc ( int64_t ( 1 ) << 60, sError ) );
	EXPECT_TRUE ( strstr ( sError.scstr (), "vm.max_map_count is reached (length=1152921504606846976 is over 2GB" ) );
}

TEST ( MappedMemory, TellsItsFileFromOthersWithoutKeepingItOpen )
{
	TestFolder_c tFolder;
	// open() hands out the lowest free number, so a descriptor that stayed open would raise the
	// result.
	auto fnLowestFree = []
	{
		const int iFD = ::open ( "/dev/null", O_RDONLY );
		::close ( iFD );
		return iFD;
	};
	const int iFree = fnLowestFree ();
	// An empty file has nothing to map but must be recognized all the same.
	for ( const std::string sText : { "text", "" } )
	{
		tFolder.Write ( "file", sText );
		CVexString sError;
		CVexMappedBuffer<uint8_t> tMapped;
		// Before Setup() no file is known, and none may match, not even one that exists.
		EXPECT_FALSE ( tMapped.GetFile ().IsKnown () || tMapped.GetFile ().IsAt ( tFolder.Path ( "file" ).cstr () ) );
		ASSERT_TRUE ( tMapped.Setup ( tFolder.Path ( "file" ), sError ) );
		EXPECT_EQ ( iFree, fnLowestFree () );
		EXPECT_TRUE ( tMapped.GetFile ().IsAt ( tFolder.Path ( "file" ).cstr () ) );
		// the new file may get the numbers of the old one as soon as these are free
		std::filesystem::remove ( tFolder.Path ( "file" ).cstr () );
		// A path where nothing lies any more doesn't match.
		EXPECT_FALSE ( tMapped.GetFile ().IsAt ( tFolder.Path ( "file" ).cstr () ) );
		tFolder.Write ( "file", "other" );
		EXPECT_FALSE ( tMapped.GetFile ().IsAt ( tFolder.Path ( "file" ).cstr () ) );
		std::filesystem::remove ( tFolder.Path ( "file" ).cstr () );
	}
}
