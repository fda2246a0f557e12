// The block index behind the rows of an attribute file: for each 128 rows two rows with the least and the greatest
// value of every number, and at the end two more for the whole file. Searches pass a block that cannot match.
//
//   Prepare (), Collect () for each row in the order of ids, FinishCollect ()

#pragma once

#include "index/minmax_blocks.h"
#include "index/schema.h"

class AttrIndexBuilder_t
{
public:
	explicit AttrIndexBuilder_t ( const CVexSchema & tSchema );

	/// The words that the index of so many rows takes at most.
	int64_t GetMaxWords ( int64_t iRows ) const
	{
		return ( ( iRows + VEX_MINMAX_BLOCK - 1 ) / VEX_MINMAX_BLOCK + 1 ) * 2 * m_iStride;
	}
	/// The output must be zeroed.
	void Prepare ( uint32_t * pOut );
	/// The row begins with its document id. False when one of its lists does not lie in the pool; with bCheckID its
	/// first list must have the same id before it.
	[[nodiscard]] bool Collect (
		const uint32_t * pRow, VecTraits_T<const uint32_t> dPool, CVexString & sError, bool bCheckID );
	void FinishCollect ();
	/// The words that were written.
	int64_t GetWords () const { return m_pOut - m_pOutStart; }

private:
	template <typename T> struct Range_T
	{
		CVexAttrLocator m_tLocator;
		T m_tStartMin; ///< of an empty block
		T m_tStartMax;
		T m_tMin;
		T m_tMax;
		T m_tTotalMin;
		T m_tTotalMax;

		Range_T () = default;
		Range_T ( const CVexAttrLocator & tLocator, T tMin, T tMax )
			: m_tLocator ( tLocator ), m_tStartMin ( tMin ), m_tStartMax ( tMax )
		{
		}
		void Add ( T tValue )
		{
			m_tMin = std::min ( m_tMin, tValue );
			m_tMax = std::max ( m_tMax, tValue );
		}
	};

	const int m_iStride;
	vex::Vector_T<Range_T<uint32_t>> m_dWords; ///< numbers that fill a word: most attributes
	vex::Vector_T<Range_T<int64_t>> m_dInts;
	vex::Vector_T<Range_T<float>> m_dFloats;
	vex::Vector_T<Range_T<int64_t>> m_dMvas; ///< lists of 32-bit values first
	int m_iNarrowMvas = 0;

	uint32_t * m_pOutStart = nullptr;
	uint32_t * m_pOut = nullptr;
	int m_iRows = 0; ///< in the block
	uint64_t m_uFirstID = 0;
	uint64_t m_uLastID = 0;
	uint64_t m_uTotalFirstID = 0;

	template <typename FN> void ForEachKind ( FN fnKind );
	void CollectNumbers ( const uint32_t * pRow );
	void FlushBlock ();
	void WritePair ( uint64_t uFirstID, uint64_t uLastID );
};
