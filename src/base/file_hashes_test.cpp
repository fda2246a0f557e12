/*
 * Checks the digests against known values, against hashing byte by byte and against sha1sum, then
 * the text form of tagged digests in both directions. The file test writes through the hashing
 * writer and compares its entry with what the tool and CalcSHA1() make of the finished file.
 */
#include "base/file_hashes.h"
#include "base/test_folder.h"

#include <gtest/gtest.h>

// The published vectors of SHA-1, and every length around a block against one byte at a time.
TEST ( SHA1, GivesThePublishedDigests )
{
	const struct
	{
		std::string sText;
		const char * sDigest;
	} dCases[] = { { "", "da39a3ee5e6b4b0d3255bfef95601890afd80709" },
		{ "abc", "a9993e364706816aba3e25717850c26c9cd0d89d" },
		{ "abcdbcdecdefdefgefghfghighijhijkijkljklmklmnlmnomnopnopq", "84983e441c3bd26ebaae4aa1f95129e5e54670f1" },
		{ std::string ( 1000000, 'a' ), "34aa973cd4c4daa4f61eeb2bdbad27316534016f" } };
	for ( const auto & tCase : dCases )
		EXPECT_STREQ ( tCase.sDigest, CalcSHA1 ( tCase.sText.data (), int64_t ( tCase.sText.size () ) ).cstr () );

	std::string sText;
	// The text grows in the loop's last expression, so its length equals iLength in the body. Up
	// to 199 bytes pass three blocks of 64 and the lengths from 56 on, where the padding needs one
	// more block.
	for ( int iLength = 0; iLength < 200; iLength++, sText += char ( iLength ) )
	{
		SHA1_c tHasher;
		for ( char c : sText )
			tHasher.Update ( &c, 1 );
		uint8_t dDigest[SHA1_c::DIGEST_SIZE];
		tHasher.Final ( dDigest );
		EXPECT_STREQ ( BinToHex ( { dDigest, 20 } ).cstr (), CalcSHA1 ( sText.data (), iLength ).cstr () ) << iLength;
	}
}

TEST ( FileHashes, AgreeWithTheSystemsTool )
{
	TestFolder_c tFolder;
	CVexString sError, sHex;
	HashCollection_c dHashes;
	WriterWithHash_c tWriter ( "data", &dHashes );
	ASSERT_TRUE ( tWriter.OpenFile ( tFolder.Path ( "data" ), sError ) );
	// The product wraps at 32 bits and so spreads over the whole range. At one byte or more each,
	// 300000 numbers also exceed the 262144 bytes that CalcSHA1() reads at once.
	for ( uint32_t i = 0; i < 300000; i++ )
		tWriter.ZipInt ( i * 2654435761u );
	EXPECT_TRUE ( tWriter.CloseFile () );
	// A repeated close gives the same result and must not add a second entry, which the length
	// below shows.
	EXPECT_TRUE ( tWriter.CloseFile () );
	ASSERT_EQ ( 1, dHashes.GetLength () );

	// With -b the tool puts an asterisk before the name, as ToFIPS() does, so whole lines can be
	// compared.
	ASSERT_EQ ( 0, tFolder.Shell ( "sha1sum -b data > sum" ) );
	EXPECT_EQ ( tFolder.ReadText ( "sum" ), dHashes[0].ToFIPS ().cstr () );
	ASSERT_TRUE ( CalcSHA1 ( tFolder.Path ( "data" ), sHex, sError ) );
	EXPECT_EQ ( tFolder.ReadText ( "sum" ).substr ( 0, 40 ), sHex.cstr () );
	EXPECT_FALSE ( CalcSHA1 ( tFolder.Path ( "missing" ), sHex, sError ) );
	EXPECT_TRUE ( sError.Begins ( "failed to open " ) ) << sError.cstr ();

	// Nothing is written, so the entry must hold the digest of the empty text.
	HashCollection_c dNothing;
	WriterWithHash_c tEmpty ( "empty", &dNothing );
	ASSERT_TRUE ( tEmpty.OpenFile ( tFolder.Path ( "empty" ), sError ) );
	EXPECT_TRUE ( tEmpty.CloseFile () );
	EXPECT_STREQ ( "da39a3ee5e6b4b0d3255bfef95601890afd80709 *empty\n", dNothing[0].ToFIPS ().cstr () );
}

TEST ( TaggedHash, ReadsItsTextAndNoOther )
{
	const std::string sDigest = "00ff0123456789abcdef0123456789abcdef0123";
	// The result counts the line feed: "a.vxa" gives 5 + 1 = 6, and an empty tag 1. The digest
	// with a blank and a line feed has just the 42 characters required, but nothing is left for
	// the tag.
	const struct
	{
		std::string sText;
		int iResult;
		const char * sTag;
	} dCases[] = { { sDigest + " *a.vxa\n", 6, "a.vxa" }, { sDigest + " *a.vxa", -1, "old" },
		{ sDigest + " *\n", 1, "" }, { sDigest + " \n", -1, "old" }, { sDigest + " *", -1, "old" },
		{ sDigest, -1, "old" }, { "", -1, "old" } };
	for ( const auto & tCase : dCases )
	{
		TaggedHash20_t tHash ( "old" );
		// Without a digest the hash is all zeros, which prints as nothing.
		EXPECT_STREQ ( "", tHash.ToFIPS ().cstr () );
		EXPECT_EQ ( tCase.iResult, tHash.FromFIPS ( tCase.sText.c_str () ) ) << tCase.sText;
		EXPECT_STREQ ( tCase.sTag, tHash.m_sTagName.cstr () ) << tCase.sText;
		if ( tCase.iResult >= 0 )
			EXPECT_EQ ( tCase.sText, tHash.ToFIPS ().cstr () );
	}
}
