// What keeps the matches of a query: the best ones in order, groups of them, or just their ids. A search pushes every
// match that passes its filters; then Finalize() and Flatten() give them back.

#pragma once

#include "base/json/bson_reader.h"
#include "base/refcount.h"
#include "index/match.h"
#include "index/schema.h"

class IVexExpr;

enum EVexSortKeyPart : int
{
	VEX_KEYPART_ID = 0,
	VEX_KEYPART_WEIGHT = 1,
	VEX_KEYPART_INT = 2,
	VEX_KEYPART_FLOAT = 3,
	VEX_KEYPART_STRING = 4,	   ///< the address of a string in the index's pool
	VEX_KEYPART_STRINGPTR = 5, ///< a packed string of the match's own
	VEX_KEYPART_NONE = 6	   ///< all matches are equal
};

/// What the texts given to a collation are.
enum class StringSource_e : int
{
	STATIC = 0, ///< strings of the index's pool
	PACKED = 1, ///< packed strings of matches
	PLAIN = 2	///< the lengths are given
};
/// Negative, zero or positive, like strcmp().
using VexStringCmp_fn = int ( * ) (
	const uint8_t * pStr1, const uint8_t * pStr2, StringSource_e eSource, int iLen1, int iLen2 );

/// The keys of an order of matches.
struct CVexMatchComparatorState
{
	static constexpr int MAX_ATTRS = 5;

	EVexSortKeyPart m_eKeypart[MAX_ATTRS] = {};
	CVexAttrLocator m_tLocator[MAX_ATTRS];
	JsonKey_t m_tSubKeys[MAX_ATTRS];
	CVexRefcountedPtr<IVexExpr> m_tSubExpr[MAX_ATTRS];
	EVexAttr m_tSubType[MAX_ATTRS] = {};
	bool m_dIsExpr[MAX_ATTRS] = {}; ///< the sub-key is the text of an expression, not a path in a JSON attribute
	int m_dAttrs[MAX_ATTRS] = { -1, -1, -1, -1, -1 };
	uint32_t m_uAttrDesc = 0; ///< bit i: key i is descending
	uint32_t m_iNow = 0;	  ///< seconds, for time segments
	VexStringCmp_fn m_fnStrCmp = nullptr;

	/// Where a key begins in its row, worked out once, since every comparison reads it.
	struct KeyPlace_t
	{
		int m_iWord = -1; ///< negative: ask the locator
		bool m_bWide = false;
		bool m_bDynamic = false;
	};
	KeyPlace_t m_dPlaces[MAX_ATTRS];

	CVexMatchComparatorState ();
	CVexMatchComparatorState ( const CVexMatchComparatorState & rhs );
	CVexMatchComparatorState & operator= ( const CVexMatchComparatorState & rhs );
	~CVexMatchComparatorState ();

	/// After the locators are set. Without it keys are read more slowly.
	void PlaceKeys ();
	[[gnu::always_inline]] uint64_t GetKey ( const CVexMatch & tMatch, int iKey ) const
	{
		const KeyPlace_t & tPlace = m_dPlaces[iKey];
		if ( tPlace.m_iWord < 0 ) [[unlikely]]
			return tMatch.GetAttr ( m_tLocator[iKey] );
		const uint32_t * pWord = GetWord ( tMatch, tPlace );
		return tPlace.m_bWide ? GetRowAttrBits ( pWord, 0, 64 ) : *pWord;
	}
	float GetFloatKey ( const CVexMatch & tMatch, int iKey ) const
	{
		const KeyPlace_t & tPlace = m_dPlaces[iKey];
		return std::bit_cast<float> (
			tPlace.m_iWord < 0 ? uint32_t ( GetKey ( tMatch, iKey ) ) : *GetWord ( tMatch, tPlace ) );
	}
	/// A text counts as the whole number that it begins with, 0 without one.
	int64_t GetWholeKey ( const CVexMatch & tMatch, int iKey ) const
	{
		return m_eKeypart[iKey] == VEX_KEYPART_INT ? int64_t ( GetKey ( tMatch, iKey ) ) : ConvertKey ( tMatch, iKey );
	}

	/// An empty string comes first.
	int CmpStrings ( const CVexMatch & a, const CVexMatch & b, int iKey ) const;
	/// After a change of schema; with bRemapKeyparts strings are packed ones from now on.
	void FixupLocators ( const IVexSchema * pOldSchema, const IVexSchema * pNewSchema, bool bRemapKeyparts );
	bool UsesStringKeys () const;

private:
	static const uint32_t * GetWord ( const CVexMatch & tMatch, const KeyPlace_t & tPlace )
	{
		return ( tPlace.m_bDynamic ? tMatch.m_pDynamic : tMatch.m_pStatic ) + tPlace.m_iWord;
	}
	int64_t ConvertKey ( const CVexMatch & tMatch, int iKey ) const;
};

class IVexMatchComparator : public IVexRefcounted
{
public:
	/// True when a ranks after b.
	virtual bool VirtualIsLess (
		const CVexMatch & a, const CVexMatch & b, const CVexMatchComparatorState & tState ) const = 0;
	/// The best of a match and of others.
	virtual const CVexMatch & VirtualBest ( const CVexMatch & tFirst, VecTraits_T<const CVexMatch> dOthers,
		const CVexMatchComparatorState & tState ) const = 0;
};

class IVexMatchSorter
{
public:
	/// Matches read their texts in the index until its search is over. So one plain index may be searched into a
	/// sorter, and behind it one live index, which knows of the other.
	enum class Next_e
	{
		ANY,
		LIVE,
		NONE
	};

	bool m_bRandomize = false;
	Next_e m_eNext = Next_e::ANY;
	int64_t m_iTotal = 0;
	// side data of matches is kept by whoever searches; it follows what the last push kept and dropped
	uint64_t m_iJustPushed = 0;
	int m_iMatchCapacity = 0;
	vex::Vector_T<uint64_t> m_dJustPopped;

	virtual ~IVexMatchSorter ();

	virtual bool UsesAttrs () const = 0;
	/// It needs no columns but those of its select list.
	virtual bool CanMulti () const = 0;
	virtual bool IsGroupby () const = 0;
	virtual void SetState ( const CVexMatchComparatorState & tState );
	const CVexMatchComparatorState & GetState () const { return m_tState; }
	virtual void SetGroupState ( const CVexMatchComparatorState & ) {}
	virtual void SetMVAPool ( const uint32_t * /* pPool */, bool /* bArenaProhibit */ ) {}
	virtual void SetStringPool ( const uint8_t * ) {}
	/// The sorter owns its schema. What it keeps must follow the new one already.
	virtual void SetSchema ( IVexSchema * pSchema, bool bRemapCmp );
	const IVexSchema * GetSchema () const { return m_pSchema; }

	/// False when the match adds nothing new.
	virtual bool Push ( const CVexMatch & tEntry ) = 0;
	/// For a caller who doesn't ask what became of each match.
	virtual void PushAll ( VecTraits_T<CVexMatch> dMatches )
	{
		for ( const CVexMatch & tMatch : dMatches )
			Push ( tMatch );
	}
	/// PushAll() takes less time than as many calls of Push(), also when somebody has to collect the matches for it.
	virtual bool LikesBatches () const { return false; }
	virtual bool PushGrouped ( const CVexMatch & tEntry, bool bNewSet ) = 0;
	virtual int GetLength () const = 0;
	virtual int GetDataLength () const = 0;
	/// All that matched, and groups also where the condition on groups leaves them out.
	int64_t GetTotalCount () const { return m_iTotal; }
	virtual void Finalize ( IVexMatchProcessor & tProcessor, bool bCallProcessInResultSetOrder ) = 0;
	/// Moves what is kept to pTo, the best first, and returns the number.
	virtual int Flatten ( CVexMatch * pTo, int iTag ) = 0;
	/// Where the sorter has the address of its worst match from now on, behind each Push() and PushAll().
	virtual const CVexMatch * const * GetWorst () { return nullptr; }
	/// The row decides before the weight does. RefusesBetween() goes by its id and numbers, not by texts.
	virtual bool BeginsWithRow () const { return false; }
	/// Lighter matches with greater ids than this one would only be counted.
	virtual int GetLeastWeight ( uint64_t /* uDocid */ ) { return INT_MIN; }
	/// True when the order puts a match behind another one.
	virtual bool IsBehind ( const CVexMatch &, const CVexMatch & ) const { return false; }
	/// True when matches whose keys all lie between those of two would only be counted.
	virtual bool RefusesBetween ( const CVexMatch &, const CVexMatch & ) { return false; }

protected:
	IVexSchema * m_pSchema = nullptr;
	CVexMatchComparatorState m_tState;
};
