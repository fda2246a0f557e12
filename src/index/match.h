// One document in flight.

#pragma once

#include "base/attr_types.h"
#include "base/vector.h"

#include <atomic>
#include <bit>
#include <utility>

constexpr uint64_t DOCID_MAX = UINT64_MAX;

/// The base of the arena of updated multi-value lists; null until the first ones come.
extern std::atomic<uint32_t *> g_pMvaArena;
/// How much of it has lists, or had some: all behind can't be read.
extern std::atomic<int64_t> g_iMvaArenaWords;
/// In a row's offset of a list: the rest is its place in the arena.
constexpr uint32_t MVA_ARENA_FLAG = 0x80000000;
/// Every reader of rows asks this. The lists of a very large index need the bit for themselves: bArenaProhibit.
constexpr bool vexIsArenaList ( uint64_t uOffset, bool bArenaProhibit )
{
	return !bArenaProhibit && ( uOffset & MVA_ARENA_FLAG );
}

class CVexMatch
{
public:
	uint64_t m_uDocID = 0;
	const uint32_t * m_pStatic = nullptr; ///< the stored row, which the index owns
	uint32_t * m_pDynamic = nullptr;	  ///< the computed row, owned
	int m_iWeight = 0;
	int m_iTag = 0;

	CVexMatch () = default;
	~CVexMatch () { delete[] m_pDynamic; }
	CVexMatch ( const CVexMatch & ) = delete;
	CVexMatch & operator= ( const CVexMatch & ) = delete;

	/// Clears the id; the first call makes a zeroed dynamic row, later ones leave it as it is.
	void Reset ( int iDynamicWords );
	/// Takes everything from another match; its dynamic row is copied word by word.
	void Combine ( const CVexMatch & tSource, int iDynamicWords );
	void Swap ( CVexMatch & rhs ) noexcept
	{
		std::swap ( m_uDocID, rhs.m_uDocID );
		std::swap ( m_pStatic, rhs.m_pStatic );
		std::swap ( m_pDynamic, rhs.m_pDynamic );
		std::swap ( m_iWeight, rhs.m_iWeight );
		std::swap ( m_iTag, rhs.m_iTag );
	}

	uint64_t GetAttr ( const CVexAttrLocator & tLoc ) const
	{
		if ( tLoc.m_iBitOffset >= 0 )
			return GetRowAttr ( tLoc.m_bDynamic ? m_pDynamic : m_pStatic, tLoc );
		return tLoc.IsDocid () ? m_uDocID : 0;
	}
	float GetAttrFloat ( const CVexAttrLocator & tLoc ) const
	{
		return std::bit_cast<float> ( uint32_t ( GetAttr ( tLoc ) ) );
	}
	/// Into the dynamic row; nothing for the document id.
	void SetAttr ( const CVexAttrLocator & tLoc, uint64_t uValue )
	{
		if ( !tLoc.IsDocid () )
			vexSetRowAttr ( m_pDynamic, tLoc, uValue );
	}
	void SetAttrFloat ( const CVexAttrLocator & tLoc, float fValue )
	{
		SetAttr ( tLoc, std::bit_cast<uint32_t> ( fValue ) );
	}
	/// The list's length word, its values behind it; null for an empty list.
	const uint32_t * GetAttrMVA ( const CVexAttrLocator & tLoc, const uint32_t * pPool, bool bArenaProhibit ) const;
};

/// The stored rows of some matches.
using RowList_t = VecTraits_T<const uint32_t * const>;

/// Gets every match that a finished query keeps, once, and may rewrite it.
class IVexMatchProcessor
{
public:
	virtual ~IVexMatchProcessor () = default;
	virtual void Process ( CVexMatch * pMatch ) = 0;
};
