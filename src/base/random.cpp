/*
 * Draws numbers from one static state, so a seed fixes all that follow it.
 */
#include "base/random.h"

#include <sys/time.h>
#include <unistd.h>

/// A multiply-with-carry generator: the last four numbers and the carry.
static uint32_t g_dState[5] = { 0x95d3474b, 0x035cf1f7, 0xfd43995f, 0x5dfc55fb, 0x334a9229 };

uint32_t vexRand ()
{
	uint32_t * x = g_dState;
	// The factors add up to 2111119494, below 2^31, so the products and the carry fit into 64
	// bits.
	uint64_t uSum = 2111111111ull * x[3] + 1492ull * x[2] + 1776ull * x[1] + 5115ull * x[0] + x[4];
	x[3] = x[2];
	x[2] = x[1];
	x[1] = x[0];
	x[0] = uint32_t ( uSum );
	x[4] = uint32_t ( uSum >> 32 );
	return x[0];
}

void vexSrand ( uint32_t uSeed )
{
	for ( uint32_t & uWord : g_dState )
		uWord = uSeed = uSeed * 29943829 - 1;
	// Steps the state past its first numbers, which still resemble the seed.
	for ( int i = 0; i < 19; i++ )
		vexRand ();
}

void vexAutoSrand ()
{
	timeval tNow;
	gettimeofday ( &tNow, nullptr );
	vexSrand ( vexRand () ^ uint32_t ( tNow.tv_sec ) ^ uint32_t ( getpid () + tNow.tv_usec ) );
}
