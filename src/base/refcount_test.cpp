/*
 * Checks that an object shared by two counted pointers is freed once, when the last of them lets
 * go, with either refcount base, and that a bit vector sets, clears, counts and copies bits at
 * several sizes.
 */
#include "base/bitvec.h"
#include "base/refcount.h"

#include <gtest/gtest.h>

namespace
{
template <typename BASE> struct Counted_T : BASE
{
	int & m_iFreed;
	explicit Counted_T ( int & iFreed ) : m_iFreed ( iFreed ) {}
	~Counted_T () override { m_iFreed++; }
};

template <typename BASE> void CheckOwnership ()
{
	int iFreed = 0;
	{
		CVexRefcountedPtr<Counted_T<BASE>> pFirst;
		pFirst = new Counted_T<BASE> ( iFreed );
		CVexRefcountedPtr<Counted_T<BASE>> pSecond = pFirst;
		EXPECT_EQ ( 2, pFirst->GetRefcount () );
		auto & pSelf = pSecond;
		// Assigning a pointer to itself must neither free the object nor change its count.
		pSecond = pSelf;
		EXPECT_EQ ( 2, pFirst->GetRefcount () );
		pFirst = nullptr;
		EXPECT_EQ ( 0, iFreed );
	}
	EXPECT_EQ ( 1, iFreed );
}
} // namespace

TEST ( CVexRefcountedPtr, FreesOnce )
{
	CheckOwnership<IVexRefcounted> ();
	CheckOwnership<IVexRefcountedMT> ();
}

TEST ( CVexBitvec, HoldsBitsInlineAndOnTheHeap )
{
	for ( int iBits : { 1, 128, 129, 1000 } )
	{
		CVexBitvec tBits ( iBits );
		EXPECT_EQ ( 0, tBits.BitCount () );
		tBits.SetBit ( iBits - 1 );
		// The copy needs bits of its own: clearing the source below must not reach it.
		CVexBitvec tCopy = tBits;
		tBits.ClearBit ( iBits - 1 );
		EXPECT_EQ ( 0, tBits.BitCount () );
		EXPECT_TRUE ( tCopy.TestBit ( iBits - 1 ) );
		EXPECT_EQ ( 1, tCopy.BitCount () );
	}
}
