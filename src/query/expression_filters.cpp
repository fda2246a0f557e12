/*
 * Turns an expression and filter settings into a filter that works out the expression for a match
 * and tests the result. CreateExprFilter() chooses the class by the kind of condition and by the
 * type of the result. CreateJsonFilter() finds the value within the document first, and tests it
 * only when it is there; whole numbers and their ranges take a shorter way. The pools of the index
 * must be set before matches are asked for, since expressions read lists and texts through them.
 * Each evaluation is counted, which later decides whether fetching texts ahead pays.
 */
#include "query/expression_filters.h"

#include "query/collation.h"
#include "query/expr/build_expr.h"
#include "query/expr/json_nodes.h"
#include "query/filter_parts.h"

#include <memory>

namespace
{
// BASE brings the condition and its limits, and gets all constructor arguments behind the
// expression. This class adds the expression, hands it the pools, and counts how often it is
// evaluated.
template <typename BASE = IVexFilter> class ExprFilter_T : public BASE
{
public:
	template <typename... ARGS>
	explicit ExprFilter_T ( IVexExpr * pExpr, ARGS &&... tArgs )
		: BASE ( std::forward<ARGS> ( tArgs )... ), m_pExpr ( CVexRefcountedPtr<IVexExpr>::Share ( pExpr ) )
	{
	}
	void SetMVAStorage ( const uint32_t * pMva, bool bArenaProhibit ) override
	{
		ExprMvaPool_t tPool{ pMva, 0, bArenaProhibit };
		m_pExpr->Command ( VEX_EXPR_SET_MVA_POOL, &tPool );
	}
	void SetStringStorage ( const uint8_t * pStrings ) override
	{
		// Kept here as well as in the expression: the JSON filters need it to read a value, and
		// take a null pool as no value found.
		m_pStrings = pStrings;
		m_pExpr->Command ( VEX_EXPR_SET_STRING_POOL, const_cast<uint8_t *> ( pStrings ) );
	}
	bool ExpectRows ( int64_t iRows ) const override { return m_tAsked.Expect ( iRows ); }
	void PrefetchTexts ( RowList_t dRows ) const override
	{
		// Relies on the counts that GetExpr() makes and on the last ExpectRows(), so that one has
		// to come first for a batch.
		if ( m_tAsked.AreMany () )
			m_pExpr->Command ( VEX_EXPR_PREFETCH, &dRows );
	}

protected:
	const uint8_t * m_pStrings = nullptr;

	/// For one more match.
	const IVexExpr & GetExpr () const
	{
		// Eval() therefore calls GetExpr() once for a match. A second call would count the row
		// twice and make fetching ahead look more useful than it is.
		m_tAsked.Count ();
		return *m_pExpr;
	}

private:
	const CVexRefcountedPtr<IVexExpr> m_pExpr;
	AskedRows_c m_tAsked;
};

// Conditions on a number, which has a rest when it is none of 64 bits (IVexExpr::GetNumber()).
class NumberValues_c : public IFilter_Values
{
protected:
	using IFilter_Values::IFilter_Values;
	// The rest has to be tested too: a value with the whole part 3 and the rest 0.5 must not pass
	// for a list that has 3.
	bool Passes ( int64_t iValue, float fRest ) const { return m_tValues.Has ( iValue ) && fRest == 0.0f; }
};

template <typename TEST> class NumberRange_T : public IFilter_Range
{
protected:
	using IFilter_Range::IFilter_Range;
	// The limits are whole, so the rest matters only when the whole part equals one of them. In an
	// inclusive range from 3 to 5, a whole part of 4 passes whatever its rest. 5 with a rest of
	// 0.5 is compared as the pair (5, 0.5) against (5, 0), where the second parts decide, and
	// fails.
	bool Passes ( int64_t iValue, float fRest ) const
	{
		using Number_t = std::pair<int64_t, float>;
		if ( iValue != m_iMinValue && iValue != m_iMaxValue )
			return TEST::Has ( iValue, m_iMinValue, m_iMaxValue );
		return TEST::Has ( Number_t{ iValue, fRest }, Number_t{ m_iMinValue, 0 }, Number_t{ m_iMaxValue, 0 } );
	}
};

template <typename CONDITION> class ExprFilterNumber_T final : public ExprFilter_T<CONDITION>
{
public:
	using ExprFilter_T<CONDITION>::ExprFilter_T;
	bool Eval ( const CVexMatch & tMatch ) const override
	{
		float fRest;
		// GetExpr() and Passes() need this->, because they come from a base that depends on
		// CONDITION, where plain names are not looked up.
		const int64_t iValue = this->GetExpr ().GetNumber ( tMatch, fRest );
		return this->Passes ( iValue, fRest );
	}
};

class ExprFilterFloatValues_c final : public ExprFilter_T<IFilter_Values>
{
public:
	using ExprFilter_T::ExprFilter_T;
	// The list has whole numbers, so a float passes only if it survives the way to an integer and
	// back. 3.0 becomes 3 and is looked up; 2.5 becomes 2, which is 2.0 again and not 2.5, and
	// fails. NaN equals nothing and fails as well.
	bool Eval ( const CVexMatch & tMatch ) const override
	{
		const float fValue = GetExpr ().Eval ( tMatch );
		const int64_t iWhole = vexFloatToInt64 ( fValue );
		return float ( iWhole ) == fValue && m_tValues.Has ( iWhole );
	}
};

template <typename TEST> class ExprFilterFloatRange_c final : public ExprFilter_T<FilterFloatRange_c>
{
public:
	using ExprFilter_T::ExprFilter_T;
	bool Eval ( const CVexMatch & tMatch ) const override
	{
		return TEST::Has ( GetExpr ().Eval ( tMatch ), m_fMinValue, m_fMaxValue );
	}
};

class ExprFilterString_c final : public ExprFilter_T<>
{
public:
	ExprFilterString_c ( IVexExpr * pExpr, EVexCollation eCollation, const CVexString & sRef, bool bEqual )
		: ExprFilter_T ( pExpr ), m_fnStrCmp ( CmpFn ( eCollation ) ), m_bEqual ( bEqual ), m_sRef ( sRef )
	{
	}
	bool Eval ( const CVexMatch & tMatch ) const override
	{
		// Has to live until the comparison is over, which reads the text through its pointer.
		const ExprText_c tText ( GetExpr (), tMatch );
		const int iRes = m_fnStrCmp ( tText.Begin (), reinterpret_cast<const uint8_t *> ( m_sRef.scstr () ),
			StringSource_e::PLAIN, tText.GetLength (), int ( m_sRef.Length () ) );
		// One class serves both conditions: for "not equal" m_bEqual is false, and a result other
		// than 0 passes.
		return ( iRes == 0 ) == m_bEqual;
	}

private:
	const VexStringCmp_fn m_fnStrCmp;
	const bool m_bEqual;
	const CVexString m_sRef;
};

/// Null is a key that is missing or has the value null.
class ExprFilterNull_c final : public ExprFilter_T<>
{
public:
	ExprFilterNull_c ( IVexExpr * pExpr, bool bIsNull ) : ExprFilter_T ( pExpr ), m_bIsNull ( bIsNull ) {}
	bool Eval ( const CVexMatch & tMatch ) const override
	{
		// Works on the raw result of a JSON expression, not on a converted one: the type of the
		// value stands in bits 32 to 39. For 0x500000010 it is 5, and the lower half plays no
		// part.
		const uint64_t uValue = m_pStrings ? uint64_t ( GetExpr ().Int64Eval ( tMatch ) ) : 0;
		const int iType = int ( uValue >> 32 & 0xFF );
		return ( iType == VEX_JSON_END || iType == VEX_JSON_NULL ) == m_bIsNull;
	}

private:
	const bool m_bIsNull;
};

/// Stands for a value that has been looked up already.
class FoundValue_c final : public Expr_NoLocator_c
{
public:
	// Written by ExprFilterJson_c for each match, just before the condition reads it.
	int64_t m_iValue = 0;

	float Eval ( const CVexMatch & ) const override { return 0; }
	int64_t Int64Eval ( const CVexMatch & ) const override { return m_iValue; }
	bool IsJson ( bool & bConverted ) const override
	{
		// Makes CreateExprFilter() put a conversion around this object, so that the condition sees
		// the number or text and not the raw result.
		bConverted = false;
		return true;
	}
	uint64_t GetHash ( const IVexSchema &, uint64_t, bool & ) override { return 0; }
};

/// Walks to the value once, to see whether it is there and to test it.
class ExprFilterJson_c final : public ExprFilter_T<>
{
public:
	// Takes over the condition, which was built upon pFound. Both hold a reference to that object,
	// as the value passes from one to the other through it.
	ExprFilterJson_c (
		IVexExpr * pExpr, CVexRefcountedPtr<FoundValue_c> pFound, IVexFilter * pCondition, bool bExclude )
		: ExprFilter_T ( pExpr ), m_pFound ( std::move ( pFound ) ), m_pCondition ( pCondition ),
		  m_bExclude ( bExclude )
	{
	}
	void SetStringStorage ( const uint8_t * pStrings ) override
	{
		// Both need the pool: the expression to find the value, the condition to read it.
		ExprFilter_T::SetStringStorage ( pStrings );
		m_pCondition->SetStringStorage ( pStrings );
	}
	bool Eval ( const CVexMatch & tMatch ) const override
	{
		// The value must be stored before the condition is asked, or that would test the value of
		// the match before. As it is kept in a shared object, two threads can't use one filter at
		// the same time.
		m_pFound->m_iValue = m_pStrings ? GetExpr ().Int64Eval ( tMatch ) : 0;
		// The test for 0 comes before the exclusion, so a document without the key fails either
		// way.
		return m_pFound->m_iValue && m_pCondition->Eval ( tMatch ) != m_bExclude;
	}

private:
	const CVexRefcountedPtr<FoundValue_c> m_pFound;
	const std::unique_ptr<IVexFilter> m_pCondition;
	const bool m_bExclude;
};

/// The same for numbers, without the calls between expressions that take most of the time.
template <typename CONDITION> class JsonFilterNumber_T final : public ExprFilter_T<CONDITION>
{
public:
	JsonFilterNumber_T ( IVexExpr * pExpr, const CVexFilterSettings & tSettings )
		: ExprFilter_T<CONDITION> ( pExpr, tSettings ), m_bExclude ( tSettings.m_bExclude )
	{
	}
	bool Eval ( const CVexMatch & tMatch ) const override
	{
		// For an excluded list with only 5 in it, a value of 5 gives true != true and fails, 6
		// gives false != true and passes, and a missing key has left before that.
		const int64_t iFound = this->m_pStrings ? this->GetExpr ().Int64Eval ( tMatch ) : 0;
		if ( !iFound )
			return false;
		float fRest;
		const int64_t iValue = vexJsonNumber ( vexJsonDeref ( iFound, this->m_pStrings ), fRest );
		return this->Passes ( iValue, fRest ) != m_bExclude;
	}

private:
	const bool m_bExclude;
};

/// Numbers are never null.
class Filter_Const_c final : public IVexFilter
{
public:
	explicit Filter_Const_c ( bool bPass ) : m_bPass ( bPass ) { m_bUsesAttrs = false; }
	bool Eval ( const CVexMatch & ) const override { return m_bPass; }

private:
	const bool m_bPass;
};

class Filter_JsonNull_c final : public IFilter_Attr<>
{
public:
	Filter_JsonNull_c ( const CVexAttrLocator & tLocator, bool bIsNull )
		: IFilter_Attr ( tLocator ), m_bIsNull ( bIsNull )
	{
	}
	// An attribute of 0 means that the document has no JSON at all.
	bool Eval ( const CVexMatch & tMatch ) const override { return !tMatch.GetAttr ( m_tLocator ) == m_bIsNull; }

private:
	const bool m_bIsNull;
};

/// A condition by itself: the value is above 0, or the list has one.
class ExprFilterProxy_c final : public ExprFilter_T<>
{
public:
	ExprFilterProxy_c ( IVexExpr * pExpr, EVexAttr eType ) : ExprFilter_T ( pExpr ), m_eType ( eType ) {}
	bool Eval ( const CVexMatch & tMatch ) const override
	{
		// Each type is read by the call that suits it. CreateExprFilter() lets only a few types
		// come here, so the default case is left with floats.
		switch ( m_eType )
		{
		case VEX_ATTR_INTEGER: return GetExpr ().IntEval ( tMatch ) > 0;
		case VEX_ATTR_UINT32SET:
		case VEX_ATTR_INT64SET:
		{
			const uint32_t * pList = GetExpr ().MvaEval ( tMatch );
			// The list starts with its length, so a null pointer and a leading 0 both mean that it
			// is empty.
			return pList && *pList;
		}
		case VEX_ATTR_BIGINT:
		// The expression of a JSON field is a converted one here, and gives the number itself.
		case VEX_ATTR_JSON_FIELD: return GetExpr ().Int64Eval ( tMatch ) > 0;
		default: return GetExpr ().Eval ( tMatch ) > 0.0f;
		}
	}

private:
	const EVexAttr m_eType;
};

/// Lists, texts and ranking factors have no number to compare.
bool IsNumber ( EVexAttr eType )
{
	return vexIsNumberAttr ( eType ) || eType == VEX_ATTR_JSON_FIELD;
}

IVexFilter * CreateNullFilter ( IVexExpr * pExpr, bool bIsNull, EVexAttr eType )
{
	bool bConverted = false;
	// Once converted, the result no longer carries its JSON type, so it is treated by its own type
	// below.
	if ( pExpr->IsJson ( bConverted ) && !bConverted )
		return new ExprFilterNull_c ( pExpr, bIsNull );
	if ( eType == VEX_ATTR_STRING || eType == VEX_ATTR_STRINGPTR )
		return new ExprFilterString_c ( pExpr, VEX_COLLATION_BINARY, "", bIsNull );
	return new Filter_Const_c ( !bIsNull );
}
} // namespace

IVexFilter * CreateExprFilter ( IVexExpr * pExpr, const CVexFilterSettings & tSettings, CVexString & sError,
	EVexCollation eCollation, EVexAttr eType )
{
	// Comes before the conversion, because ExprFilterNull_c needs the raw result with its type.
	if ( tSettings.m_eType == FILTER_NULL )
		return CreateNullFilter ( pExpr, tSettings.m_bIsNull, eType );

	// Keeps the expression or its conversion alive until a filter holds a reference of its own.
	// When none is made, a new conversion goes away with this pointer.
	CVexRefcountedPtr<IVexExpr> pValue = CVexRefcountedPtr<IVexExpr>::Share ( pExpr );
	bool bConverted = false;
	if ( pExpr->IsJson ( bConverted ) && !bConverted )
		pValue = vexJsonFieldConv ( pExpr );
	IVexExpr * pArg = pValue.Ptr ();

	const bool bFloat = eType == VEX_ATTR_FLOAT;
	const bool bSingle = tSettings.GetValues ().GetLength () == 1;
	const auto fnFloatRange = [&] ( auto tTest ) -> IVexFilter *
	{ return new ExprFilterFloatRange_c<decltype ( tTest )> ( pArg, tSettings ); };
	switch ( tSettings.m_eType )
	{
	case FILTER_INTVALUES:
		if ( !IsNumber ( eType ) )
			break;
		// A single value is tested as a range, without a look-up in a list.
		if ( bFloat && bSingle )
			return vexWithRange ( tSettings, fnFloatRange );
		if ( bFloat )
			return new ExprFilterFloatValues_c ( pArg, tSettings );
		return new ExprFilterNumber_T<NumberValues_c> ( pArg, tSettings );
	case FILTER_INTRANGE:
		if ( !IsNumber ( eType ) )
			break;
		if ( bFloat )
			return vexWithRange ( tSettings, fnFloatRange );
		return vexWithRange ( tSettings,
			[&] ( auto tTest ) -> IVexFilter *
			{ return new ExprFilterNumber_T<NumberRange_T<decltype ( tTest )>> ( pArg, tSettings ); } );
	case FILTER_FLOATRANGE:
		if ( !IsNumber ( eType ) )
			break;
		return vexWithRange ( tSettings, fnFloatRange );
	case FILTER_STRING:
		// Either flag asks for equal texts; with neither set, texts that differ pass.
		return new ExprFilterString_c ( pArg, eCollation,
			tSettings.m_dStrings.IsEmpty () ? CVexString () : tSettings.m_dStrings[0],
			tSettings.m_bHasEqualMin || tSettings.m_bHasEqualMax );
	case FILTER_EXPRESSION:
		if ( eType == VEX_ATTR_INTEGER || eType == VEX_ATTR_FLOAT || eType == VEX_ATTR_BIGINT ||
			 eType == VEX_ATTR_JSON_FIELD || vexIsMvaAttr ( eType ) )
			return new ExprFilterProxy_c ( pArg, eType );
		sError = "filter expression must evaluate to integer or float";
		return nullptr;
	default: break;
	}
	sError = "this filter type on expressions is not implemented yet";
	return nullptr;
}

IVexFilter * CreateJsonFilter ( IVexExpr * pExpr, const CVexFilterSettings & tSettings, CVexString & sError,
	EVexCollation eCollation, EVexAttr eType )
{
	// ExprFilterJson_c would refuse documents without the key, which are the very ones that a test
	// for null has to pass.
	if ( tSettings.m_eType == FILTER_NULL )
		return CreateExprFilter ( pExpr, tSettings, sError, eCollation, eType );
	if ( eType == VEX_ATTR_JSON_FIELD && tSettings.m_eType == FILTER_INTVALUES )
		return new JsonFilterNumber_T<NumberValues_c> ( pExpr, tSettings );
	if ( eType == VEX_ATTR_JSON_FIELD && tSettings.m_eType == FILTER_INTRANGE )
		return vexWithRange ( tSettings,
			[&] ( auto tTest ) -> IVexFilter *
			{ return new JsonFilterNumber_T<NumberRange_T<decltype ( tTest )>> ( pExpr, tSettings ); } );
	const CVexRefcountedPtr<FoundValue_c> pFound ( new FoundValue_c );
	// CreateExprFilter() ignores m_bExclude, so the outer filter applies it. After a failure the
	// error is set already, and pFound frees its object.
	IVexFilter * pCondition = CreateExprFilter ( pFound.Ptr (), tSettings, sError, eCollation, eType );
	return pCondition ? new ExprFilterJson_c ( pExpr, pFound, pCondition, tSettings.m_bExclude ) : nullptr;
}

IVexFilter * vexCreateJsonNullFilter ( const CVexAttrLocator & tLocator, bool bIsNull )
{
	return new Filter_JsonNull_c ( tLocator, bIsNull );
}
