/*
 * Checks that numbers in a stored JSON blob can be changed in place: which new values are taken or
 * refused, that a reader beside a writer gets whole numbers, and that updates and copies both come
 * to an end while the other side keeps running. A small locator expression finds the number by its
 * key. The tests never give it the string pool themselves, so the update has to do that through
 * Command() before it evaluates. The threaded tests keep to one updating thread at a time.
 */
#include "index/json_update.h"

#include "base/json/bson_reader.h"
#include "base/json/bson_to_text.h"
#include "base/json/test_json_text.h"
#include "index/expression.h"
#include "index/match.h"

#include <atomic>
#include <bit>
#include <cmath>
#include <thread>
#include <vector>

static std::string TextOf ( const uint8_t * pBlob )
{
	JsonEscapedBuilder_c tOut;
	vexJsonFormat ( tOut, pBlob );
	return { tOut.cstr (), size_t ( tOut.GetLength () ) };
}

namespace
{
/// Finds the value of one key in the blob at the start of the pool.
class Locator_c : public IVexExpr
{
public:
	explicit Locator_c ( const char * sKey ) : m_tKey ( sKey, int ( strlen ( sKey ) ) ) {}
	void FixupLocator ( const IVexSchema *, const IVexSchema * ) override {}
	void Command ( EVexExprCommand eCommand, void * pArg ) override
	{
		// The pool has to come this way before Int64Eval() runs, which adds the row's offset to
		// it.
		if ( eCommand == VEX_EXPR_SET_STRING_POOL )
			m_pPool = static_cast<const uint8_t *> ( pArg );
	}
	uint64_t GetHash ( const IVexSchema &, uint64_t uPrevHash, bool & ) override { return uPrevHash; }
	float Eval ( const CVexMatch & ) const override { return 0; }
	int64_t Int64Eval ( const CVexMatch & tMatch ) const override
	{
		// The first word of the row is the offset of the blob in the pool. The find moves p on to
		// the value.
		const uint8_t * p = m_pPool + *tMatch.m_pStatic;
		int64_t iType = vexJsonFindByKey ( VEX_JSON_ROOT, &p, m_tKey.m_sKey.cstr (), m_tKey.m_iLength, m_tKey.m_uMask );
		// The type goes into the upper 32 bits and the value's offset from the start of the pool
		// into the lower ones. 0 means that the key is not there.
		return iType ? iType << 32 | ( p - m_pPool ) : 0;
	}

private:
	const JsonKey_t m_tKey;
	const uint8_t * m_pPool = nullptr;
};
} // namespace

TEST ( JsonUpdate, ChangesNumbersInPlace )
{
	// All calls below change this one blob, so each expected text builds on the updates before it.
	auto dBlob = ParseJson ( "{i:7,b:10000000000,d:1.5,s:'x'}" );
	const uint32_t uRow = 0;
	auto fnUpdate = [&] ( const char * sKey, auto tValue, bool bUpdate = true )
	{
		CVexRefcountedPtr<IVexExpr> pLocator ( new Locator_c ( sKey ) );
		bool bDouble = std::is_same_v<decltype ( tValue ), double>;
		// A double travels as its bits: a plain cast would make 1 of 1.5.
		int64_t iBits = bDouble ? std::bit_cast<int64_t> ( double ( tValue ) ) : int64_t ( tValue );
		bool bDone = vexJsonInplaceUpdate (
			bDouble ? VEX_JSON_DOUBLE : VEX_JSON_INT64, iBits, pLocator.Ptr (), dBlob.Begin (), &uRow, bUpdate );
		return ( bDone ? "" : "refused " ) + TextOf ( dBlob.Begin () );
	};
	const std::string sStart = "{\"i\":7,\"b\":10000000000,\"d\":1.500000,\"s\":\"x\"}";
	// 7 is stored in 32 bits, which end at 2147483647, so 3000000000 is refused, as an integer and
	// as a double alike.
	EXPECT_EQ ( "refused " + sStart, fnUpdate ( "i", int64_t ( 3000000000 ) ) );
	EXPECT_EQ ( "refused " + sStart, fnUpdate ( "i", 3e9 ) );
	// 64 bits end near 9.2e18, so 1e19 does not fit, and NaN has no whole number at all.
	EXPECT_EQ ( "refused " + sStart, fnUpdate ( "b", 1e19 ) );
	EXPECT_EQ ( "refused " + sStart, fnUpdate ( "b", std::nan ( "" ) ) );
	EXPECT_EQ ( "refused " + sStart, fnUpdate ( "s", int64_t ( 1 ) ) );
	EXPECT_EQ ( "refused " + sStart, fnUpdate ( "none", int64_t ( 1 ) ) );
	// Without bUpdate the answer is yes, but the text stays as it was.
	EXPECT_EQ ( sStart, fnUpdate ( "i", int64_t ( 8 ), false ) );
	// The stored type wins: a double loses its fraction towards zero, -8.9 to -8 and 2.5 to 2,
	// while the integer 3 becomes 3.0 in a double's place.
	EXPECT_EQ ( "{\"i\":-8,\"b\":10000000000,\"d\":1.500000,\"s\":\"x\"}", fnUpdate ( "i", -8.9 ) );
	EXPECT_EQ ( "{\"i\":-8,\"b\":2,\"d\":1.500000,\"s\":\"x\"}", fnUpdate ( "b", 2.5 ) );
	EXPECT_EQ ( "{\"i\":-8,\"b\":2,\"d\":3.000000,\"s\":\"x\"}", fnUpdate ( "d", int64_t ( 3 ) ) );
	EXPECT_FALSE ( vexJsonInplaceUpdate ( VEX_JSON_INT64, 1, nullptr, dBlob.Begin (), &uRow, true ) );
}

TEST ( JsonUpdate, ShowsTheOldNumberOrTheNewOne )
{
#ifdef __SANITIZE_THREAD__
	GTEST_SKIP () << "to the sanitizer these are races, though processors read such numbers at once";
#endif
	constexpr int UPDATES = 30000;
	const uint32_t uRow = 0;
	alignas ( 64 ) uint8_t dPool[192];
	// The first number is stored in 32 bits, the second needs 64, so both widths are tried.
	for ( const char * sText : { "{n:0}", "{n:10000000000}" } )
		for ( int iPlace = 49; iPlace <= 57; iPlace++ ) // around the end of a cache line
		{
			const auto dBlob = ParseJson ( sText );
			// So the number begins at 56 to 64 of the aligned pool. Eight bytes from 56 just fit
			// into the first line, from 57 to 63 they cross into the next, and from 64 they lie
			// wholly in it.
			uint8_t * pBlob = dPool + iPlace; // the number begins 7 bytes behind it
			memcpy ( pBlob, dBlob.Begin (), dBlob.GetLength () );
			CVexRefcountedPtr<IVexExpr> pLocator ( new Locator_c ( "n" ) );
			const auto fnUpdate = [&] ( int64_t iValue )
			{ vexJsonInplaceUpdate ( VEX_JSON_INT64, iValue, pLocator.Ptr (), pBlob, &uRow, true ); };
			const auto fnRead = [] ( const uint8_t * p )
			{
				// The stored type tells how many bytes to load. This needs no locator, so it reads
				// the copy as well.
				const EVexJsonType eType = vexJsonFindByKey ( vexJsonFindFirst ( &p ), &p, "n", 1, 0 );
				return eType == VEX_JSON_INT32 ? vexJsonLoad<int32_t> ( p ) : vexJsonLoad<int64_t> ( p );
			};
			// The number must be 0 before the reader starts, or the 10000000000 from the text
			// would count as a torn one.
			fnUpdate ( 0 );
			std::atomic<int> iUpdates = 0;
			std::thread tUpdates (
				[&]
				{
					// The values 0 and -1 differ in every bit, so a mix of old and new bytes is
					// neither: half of each in 32 bits gives 65535 or -65536.
					for ( ; iUpdates < UPDATES; iUpdates++ )
						fnUpdate ( -( iUpdates & 1 ) );
				} );
			int iHalves = 0;
			while ( iUpdates < UPDATES )
			{
				const int64_t iValue = fnRead ( pBlob );
				iHalves += iValue != 0 && iValue != -1;
				uint8_t dCopy[32];
				vexCopyJson ( dCopy, pBlob, int ( dBlob.GetLength () ) );
				const int64_t iCopied = fnRead ( dCopy );
				iHalves += iCopied != 0 && iCopied != -1;
			}
			// The thread writes into dPool, so it has to end before the next place is filled.
			tUpdates.join ();
			EXPECT_EQ ( 0, iHalves ) << sText << " " << iPlace;
		}
}

/// Does one thing while others do another all the time, but no more than so often.
template <typename OWN, typename OTHER>
static void GetDoneBeside ( size_t uThreads, int64_t iMost, const OTHER & fnOther, const OWN & fnOwn )
{
	std::atomic<bool> bDone = false;
	std::atomic<int64_t> iOther = 0;
	std::vector<std::thread> dThreads ( uThreads );
	for ( std::thread & tThread : dThreads )
		tThread = std::thread (
			[&]
			{
				// The test of the limit and the count are separate steps, so several threads may
				// go slightly beyond iMost.
				for ( ; !bDone && iOther < iMost; iOther++ )
					fnOther ();
			} );
	// Work of our own starts only when the others are surely running. iMost must be at least 10,
	// or this might wait forever.
	while ( iOther < 10 )
		std::this_thread::yield ();
	for ( int i = 0; i < 30; i++ )
		fnOwn ();
	bDone = true;
	for ( std::thread & tThread : dThreads )
		tThread.join ();
	// Had the others used up their limit, our own work would have been held up until they stopped.
	EXPECT_GT ( iMost, iOther );
}

TEST ( JsonUpdate, GetsDoneBesideCopiesAndTheyBesideIt )
{
#ifdef __SANITIZE_THREAD__
	GTEST_SKIP () << "to the sanitizer these are races, though processors read such numbers at once";
#endif
	// a copy takes as long as a thousand updates
	auto dBlob = ParseJson ( ( "{n:0,s:'" + std::string ( 1000000, 'x' ) + "'}" ).c_str () );
	const CVexRefcountedPtr<IVexExpr> pLocator ( new Locator_c ( "n" ) );
	const auto fnUpdate = [&]
	{
		const uint32_t uRow = 0;
		vexJsonInplaceUpdate ( VEX_JSON_INT64, 1, pLocator.Ptr (), dBlob.Begin (), &uRow, true );
	};
	const auto fnCopy = [&]
	{
		// Each copying thread has a buffer of its own, made once, so copies don't write over each
		// other and don't allocate each time.
		static thread_local std::vector<uint8_t> dCopy ( size_t ( dBlob.GetLength () ) );
		vexCopyJson ( dCopy.data (), dBlob.Begin (), int ( dBlob.GetLength () ) );
	};
	// First four threads copy while this one updates, then one thread updates while this one
	// copies.
	GetDoneBeside ( 4, 20000, fnCopy, fnUpdate );
	GetDoneBeside ( 1, 20000000, fnUpdate, fnCopy );
}
