/*
 * Turns the names in ranking formulas into expression nodes that read from one shared
 * RankingFactors_c. A name's index in g_dFactors is its id in all calls of the hook. Building a
 * node also tells the factors what to compute, so formulas have to be built before documents are
 * counted. Nodes keep no results: an aggregate moves m_iCurrentField over the matched fields, and
 * the field factors inside it read the field that this points at. The formula's hash is taken from
 * the same nodes, built over a temporary set of factors.
 */
#include "match/ranking_expression.h"

#include "match/ranking_factors.h"
#include "query/expr/const_list.h"
#include "query/expr/node_bases.h"

#include <limits>
#include <memory>
#include <strings.h>
#include <variant>

namespace
{
using Factors_t = RankingFactors_c;

struct Factor_t
{
	const char * m_sName;
	/// Of the field that the sum around it is at, or of the document.
	std::variant<int FieldFactors_t::*, float FieldFactors_t::*, int Factors_t::*, float Factors_t::*,
		FieldMask_t Factors_t::*>
		m_tValue;
	uint32_t m_uNeeds = 0;
	// Without it the name may also stand outside SUM() and TOP(), where a field factor reads the
	// field that m_iCurrentField was left at.
	bool m_bOnlyInAggregate = false;
};

// The first FUNCTIONS rows must follow the order of Function_e, since ids are indexes here and
// lookups split the table at that point. BM25F, SUM and TOP leave the value empty, which makes it
// a null member pointer, so CreateNode() has to return for them before it visits the value.
constexpr Factor_t g_dFactors[] = {
	{ "max_window_hits", &FieldFactors_t::m_iMaxWindowHits, Factors_t::NEED_WINDOW, true },
	{ "bm25a", &Factors_t::m_fBM25A, Factors_t::NEED_COUNTS },
	{ "bm25f", {}, Factors_t::NEED_COUNTS },
	{ "sum", {} },
	{ "top", {} },
	{ "lcs", &FieldFactors_t::m_iLcs, Factors_t::NEED_LCS, true },
	{ "user_weight", &FieldFactors_t::m_iUserWeight, 0, true },
	{ "hit_count", &FieldFactors_t::m_iHitCount, Factors_t::NEED_COUNTS, true },
	{ "word_count", &FieldFactors_t::m_iWordCount, Factors_t::NEED_COUNTS, true },
	{ "tf_idf", &FieldFactors_t::m_fTFIDF, Factors_t::NEED_COUNTS, true },
	{ "min_idf", &FieldFactors_t::m_fMinIDF, Factors_t::NEED_COUNTS, true },
	{ "max_idf", &FieldFactors_t::m_fMaxIDF, Factors_t::NEED_COUNTS, true },
	{ "sum_idf", &FieldFactors_t::m_fSumIDF, Factors_t::NEED_COUNTS, true },
	{ "min_hit_pos", &FieldFactors_t::m_iMinHitPos, 0, true },
	{ "min_best_span_pos", &FieldFactors_t::m_iMinBestSpanPos, Factors_t::NEED_LCS, true },
	{ "exact_hit", &FieldFactors_t::m_bExactHit, Factors_t::NEED_EXACT_HIT, true },
	{ "exact_order", &FieldFactors_t::m_bExactOrder, Factors_t::NEED_EXACT_ORDER },
	{ "min_gaps", &FieldFactors_t::m_iMinGaps, Factors_t::NEED_GAPS },
	{ "lccs", &FieldFactors_t::m_iLccs, Factors_t::NEED_LCCS, true },
	{ "wlccs", &FieldFactors_t::m_fWlccs, Factors_t::NEED_LCCS, true },
	{ "atc", &FieldFactors_t::m_fAtc, Factors_t::NEED_ATC },
	{ "bm25", &Factors_t::m_iBM25 },
	{ "max_lcs", &Factors_t::m_iMaxLcs },
	{ "field_mask", &Factors_t::m_tMatched },
	{ "query_word_count", &Factors_t::m_iQueryWordCount },
	{ "doc_word_count", &Factors_t::m_iDocWordCount, Factors_t::NEED_COUNTS },
};

/// Those with arguments, which come first, by their places.
enum Function_e : int
{
	MAX_WINDOW_HITS,
	BM25A,
	BM25F,
	SUM,
	TOP,
	FUNCTIONS
};

/// What hashes know a factor by: its name and its arguments, which are constants.
struct FactorHash_t
{
	uint64_t m_uHash;
};

template <typename BASE> class Expr_Factor_T : public BASE
{
public:
	explicit Expr_Factor_T ( FactorHash_t tHash ) : m_tHash ( tHash ) {}
	// Chains the factor's own hash onto uPrevHash. The flag is left alone, as a name and constant
	// arguments mean the same every time.
	uint64_t GetHash ( const IVexSchema &, uint64_t uPrevHash, bool & ) override
	{
		return vexFNV64 ( &m_tHash, sizeof ( m_tHash ), uPrevHash );
	}

private:
	const FactorHash_t m_tHash;
};

/// Of the field that the sum around it is at.
template <typename T> class Expr_FieldFactor_c final : public Expr_Factor_T<Expr_NoLocator_c>
{
public:
	Expr_FieldFactor_c ( FactorHash_t tHash, const RankingFactors_c & tFactors, T FieldFactors_t::*pValue )
		: Expr_Factor_T ( tHash ), m_tFactors ( tFactors ), m_pValue ( pValue )
	{
	}
	float Eval ( const CVexMatch & ) const override { return float ( Get () ); }
	// Integers do not go through float, which would round large ones: 16777217 would come back as
	// 16777216.
	int IntEval ( const CVexMatch & ) const override
	{
		if constexpr ( std::is_same_v<T, int> )
			return Get ();
		else
			return vexFloatToInt ( Get () );
	}

private:
	const RankingFactors_c & m_tFactors;
	T FieldFactors_t::*const m_pValue;

	T Get () const { return m_tFactors.m_dFields[m_tFactors.m_iCurrentField].*m_pValue; }
};

class Expr_IntPtr_c final : public Expr_Factor_T<Expr_Int_T<Expr_NoLocator_c>>
{
public:
	Expr_IntPtr_c ( FactorHash_t tHash, const int * pValue ) : Expr_Factor_T ( tHash ), m_pValue ( pValue ) {}
	// Read as unsigned: -1 gives about 4.29e9 here, while IntEval() still gives -1.
	float Eval ( const CVexMatch & ) const override { return float ( uint32_t ( *m_pValue ) ); }
	int IntEval ( const CVexMatch & ) const override { return *m_pValue; }

private:
	const int * m_pValue;
};

class Expr_FloatPtr_c final : public Expr_Factor_T<Expr_NoLocator_c>
{
public:
	Expr_FloatPtr_c ( FactorHash_t tHash, const float * pValue ) : Expr_Factor_T ( tHash ), m_pValue ( pValue ) {}
	float Eval ( const CVexMatch & ) const override { return *m_pValue; }

private:
	const float * m_pValue;
};

class Expr_FieldMask_c final : public Expr_Factor_T<Expr_NoLocator_c>
{
public:
	Expr_FieldMask_c ( FactorHash_t tHash, const FieldMask_t & tMask ) : Expr_Factor_T ( tHash ), m_tMask ( tMask ) {}
	// Only the first word of the mask comes through, so fields whose bits lie in later words do
	// not show.
	float Eval ( const CVexMatch & ) const override { return float ( m_tMask.m_dMask[0] ); }
	int IntEval ( const CVexMatch & ) const override { return int ( m_tMask.m_dMask[0] ); }

private:
	const FieldMask_t & m_tMask;
};

/// Over the matched fields: their sum, or the greatest one.
template <bool TOP> class Expr_Aggregate_T final : public Expr_Factor_T<Expr_NoLocator_c>
{
public:
	Expr_Aggregate_T ( FactorHash_t tHash, RankingFactors_c & tFactors, ExprPtr_t pArg )
		: Expr_Factor_T ( tHash ), m_tFactors ( tFactors ), m_pArg ( std::move ( pArg ) )
	{
	}
	// The argument is hashed on top of the name, so SUM(x) and TOP(x) differ. It may set bDisable,
	// which has to reach the caller.
	uint64_t GetHash ( const IVexSchema & tSchema, uint64_t uPrevHash, bool & bDisable ) override
	{
		return m_pArg->GetHash ( tSchema, Expr_Factor_T::GetHash ( tSchema, uPrevHash, bDisable ), bDisable );
	}
	float Eval ( const CVexMatch & tMatch ) const override { return Aggregate<float> ( tMatch ); }
	int IntEval ( const CVexMatch & tMatch ) const override { return int ( Aggregate<int> ( tMatch ) ); }
	void Command ( EVexExprCommand eCmd, void * pArg ) override { m_pArg->Command ( eCmd, pArg ); }

private:
	RankingFactors_c & m_tFactors;
	ExprPtr_t m_pArg;

	template <typename T> T Aggregate ( const CVexMatch & tMatch ) const
	{
		// This is also the result when no field matched: 0 for a sum, the lowest value of the type
		// for TOP.
		T tResult = TOP ? std::numeric_limits<T>::lowest () : T ();
		m_tFactors.m_iCurrentField = 0;
		m_tFactors.ForEachField (
			[&] ( int iField )
			{
				m_tFactors.m_iCurrentField = iField;
				// Evaluated as T throughout, so integer sums stay exact. They are added as
				// unsigned, since signed overflow is undefined: 2147483647 plus 1 wraps to
				// -2147483648.
				const T tValue = vexEvalAs<T> ( *m_pArg, tMatch );
				if constexpr ( TOP )
					tResult = std::max ( tResult, tValue );
				else if constexpr ( std::is_same_v<T, int> )
					tResult = int ( uint32_t ( tResult ) + uint32_t ( tValue ) );
				else
					tResult += tValue;
				// After fields 0 and 2 this stays at 3 for whatever is evaluated next.
				m_tFactors.m_iCurrentField = iField + 1;
			} );
		return tResult;
	}
};

struct BM25Settings_t
{
	float m_k1;
	float m_b;

	// Both arguments must be constants, as they are evaluated against an empty match. The limits
	// keep the length term from going negative: a k1 of 0 becomes 0.001, and a b of 1.5 becomes 1.
	explicit BM25Settings_t ( const IVexExpr & tArgs )
		: m_k1 ( std::max ( tArgs.GetArg ( 0 )->Eval ( CVexMatch () ), 0.001f ) ),
		  m_b ( std::clamp ( tArgs.GetArg ( 1 )->Eval ( CVexMatch () ), 0.0f, 1.0f ) )
	{
	}
};

/// As if all fields were one, in which each word stands as often as its field weighs.
class Expr_BM25F_c final : public Expr_Factor_T<Expr_NoLocator_c>
{
public:
	// The fields and their lengths must already be set in tFactors, as the weights are sized and
	// the average length is computed here, once.
	Expr_BM25F_c ( FactorHash_t tHash, RankingFactors_c & tFactors, const IVexExpr & tArgs, const IVexSchema & tSchema )
		: Expr_Factor_T ( tHash ), m_tFactors ( tFactors ), m_tSettings ( tArgs ), m_dWeights ( tFactors.m_iFields )
	{
		m_dWeights.Fill ( 1 );
		// Fields that the map leaves out keep a weight of 1. Names that are not fields, and string
		// values, are passed over without an error.
		if ( tArgs.GetNumArgs () > 2 )
			for ( const CVexNamedVariant & tNamed : static_cast<Expr_MapArg_c *> ( tArgs.GetArg ( 2 ) )->m_dValues )
			{
				const int iField = tSchema.GetFieldIndex ( tNamed.m_sKey.cstr () );
				if ( tNamed.m_sValue.IsEmpty () && iField >= 0 && iField < tFactors.m_iFields )
					m_dWeights[iField] = tNamed.m_iValue;
			}
		m_fAverage = tFactors.GetAverageLength ( [this] ( int i ) { return m_dWeights[i]; } );
	}
	float Eval ( const CVexMatch & tMatch ) const override
	{
		const float fLength = m_tFactors.GetDocLength ( tMatch, [this] ( int i ) { return m_dWeights[i]; } );
		const float fNorm = m_tSettings.m_k1 * ( 1 - m_tSettings.m_b + m_tSettings.m_b * fLength / m_fAverage );
		float fScore = 0;
		for ( int iQpos : m_tFactors.m_dCounted )
		{
			// Two hits in a field of weight 3 and one in a field of weight 1 make 7. With k1 at
			// 1.2 and a document of average length, fNorm is 1.2, and the word adds 7 / 8.2, about
			// 0.85, of its IDF.
			float fTf = 0;
			for ( int i = 0; i < m_tFactors.m_iFields; i++ )
				fTf += float ( m_tFactors.GetFieldTf ( i, iQpos ) * m_dWeights[i] );
			if ( fTf != 0 )
				fScore += fTf / ( fTf + fNorm ) * m_tFactors.m_dIDF[iQpos];
		}
		return fScore + 0.5f;
	}

private:
	RankingFactors_c & m_tFactors;
	const BM25Settings_t m_tSettings;
	vex::Vector_T<int> m_dWeights;
	float m_fAverage;
};
} // namespace

static int FindFactor ( const char * sName, int iFirst, int iEnd )
{
	for ( int i = iFirst; i < iEnd; i++ )
		if ( !strcasecmp ( sName, g_dFactors[i].m_sName ) )
			return i;
	return -1;
}

int ExprRankerHook_c::IsKnownIdent ( const char * sIdent )
{
	return FindFactor ( sIdent, FUNCTIONS, int ( std::size ( g_dFactors ) ) );
}

int ExprRankerHook_c::IsKnownFunc ( const char * sFunc )
{
	return FindFactor ( sFunc, 0, FUNCTIONS );
}

EVexAttr ExprRankerHook_c::GetIdentType ( int iId )
{
	return std::holds_alternative<float FieldFactors_t::*> ( g_dFactors[iId].m_tValue ) ? VEX_ATTR_FLOAT
																						: VEX_ATTR_INTEGER;
}

/// The signature has a letter for each argument: an integer, a scalar or a hash. Others take anything.
static bool CheckArgtypes ( const vex::Vector_T<EVexAttr> & dArgs, const char * sFunc, std::string_view sArgs,
	bool bNeedConst, bool bAllConst, CVexString & sError )
{
	const auto fnFail = [&sError] ( CVexString sText )
	{
		sError = std::move ( sText );
		return false;
	};
	if ( bNeedConst && !bAllConst )
		return fnFail ( vexFormat ( "%s() requires constant arguments", sFunc ) );
	const int iArgs = int ( sArgs.size () );
	if ( iArgs != dArgs.GetLength () )
		return fnFail (
			vexFormat ( "%s() requires %d argument(s), not %d", sFunc, iArgs, int ( dArgs.GetLength () ) ) );
	for ( int i = 0; i < iArgs; i++ )
	{
		const EVexAttr eArg = dArgs[i];
		switch ( sArgs[size_t ( i )] )
		{
		case 'i':
			if ( eArg != VEX_ATTR_INTEGER )
				return fnFail ( vexFormat ( "argument %d to %s() must be integer", i, sFunc ) );
			break;
		case 's':
			if ( eArg != VEX_ATTR_INTEGER && eArg != VEX_ATTR_FLOAT )
				return fnFail ( vexFormat ( "argument %d to %s() must be scalar (integer or float)", i, sFunc ) );
			break;
		case 'h':
			if ( eArg != VEX_ATTR_MAPARG )
				return fnFail ( vexFormat ( "argument %d to %s() must be a map of constants", i, sFunc ) );
			break;
		default: break;
		}
	}
	sError = "";
	return true;
}

EVexAttr ExprRankerHook_c::GetReturnType (
	int iId, const vex::Vector_T<EVexAttr> & dArgs, bool bAllConst, CVexString & sError )
{
	const auto fnCheck = [&] ( const char * sFunc, const char * sArgs, bool bNeedConst )
	{ return CheckArgtypes ( dArgs, sFunc, sArgs, bNeedConst, bAllConst, sError ); };
	switch ( iId )
	{
	case MAX_WINDOW_HITS: return fnCheck ( "MAX_WINDOW_HITS", "i", true ) ? VEX_ATTR_INTEGER : VEX_ATTR_NONE;
	case BM25A: return fnCheck ( "BM25A", "ss", true ) ? VEX_ATTR_FLOAT : VEX_ATTR_NONE;
	case BM25F:
		// Three arguments fail the first form and set an error, which the second form clears if it
		// fits. If neither fits, the message of the three-argument form stays.
		return fnCheck ( "BM25F", "ss", true ) || fnCheck ( "BM25F", "ssh", true ) ? VEX_ATTR_FLOAT : VEX_ATTR_NONE;
	// dArgs[0] is read only after the check has found exactly one argument, whose type the
	// aggregate takes on.
	case SUM: return fnCheck ( "SUM", "?", false ) ? dArgs[0] : VEX_ATTR_NONE;
	case TOP: return fnCheck ( "TOP", "?", false ) ? dArgs[0] : VEX_ATTR_NONE;
	default: sError = vexFormat ( "internal error: unknown hook function (id=%d)", iId ); return VEX_ATTR_NONE;
	}
}

// Relies on CheckEnter() and CheckExit() being called in nesting order. In sum(lcs) + lcs the
// first lcs passes, leaving SUM clears the flag, and the second lcs is an error. The first error
// is kept, and after it both calls do nothing.
void ExprRankerHook_c::CheckEnter ( int iId )
{
	if ( m_sCheckError )
		return;
	if ( iId == SUM || iId == TOP )
	{
		if ( m_bInAggregate )
			m_sCheckError = "field aggregates can not be nested in ranking expression";
		m_bInAggregate = true;
	}
	else if ( g_dFactors[iId].m_bOnlyInAggregate && !m_bInAggregate )
		m_sCheckError = "field factors must only occur within field aggregation functions in ranking expression";
}

// A plain flag is enough in place of a depth, since nested aggregates are refused.
void ExprRankerHook_c::CheckExit ( int iId )
{
	if ( !m_sCheckError && ( iId == SUM || iId == TOP ) )
		m_bInAggregate = false;
}

// Returns null for an id outside the table. For functions pLeft holds the arguments, which
// GetReturnType() must have accepted, as they are used unchecked here.
IVexExpr * ExprRankerHook_c::CreateNode ( int iId, IVexExpr * pLeft, EVexEvalStage *, CVexString & )
{
	if ( iId < 0 || iId >= int ( std::size ( g_dFactors ) ) )
		return nullptr;
	const Factor_t & tFactor = g_dFactors[iId];
	m_tFactors.m_uNeeds |= tFactor.m_uNeeds;
	const bool bAggregate = iId == SUM || iId == TOP; // they ask their argument themselves
	FactorHash_t tHash = { vexFNV64 ( tFactor.m_sName ) };
	bool bDisable = false;
	// Arguments go into the hash, so bm25a(1.2,0.7) and bm25a(2,0.7) differ.
	if ( pLeft && !bAggregate )
		tHash.m_uHash = pLeft->GetHash ( m_tSchema, tHash.m_uHash, bDisable );
	switch ( iId )
	{
	// The window size and the BM25A settings are kept once, in the factors, so the node built last
	// sets them for the whole formula. BM25F keeps its settings in its own node.
	case MAX_WINDOW_HITS: m_tFactors.m_iWindowSize = pLeft->GetArg ( 0 )->IntEval ( CVexMatch () ); break;
	case BM25A:
	{
		const BM25Settings_t tSettings ( *pLeft );
		m_tFactors.m_k1 = tSettings.m_k1;
		m_tFactors.m_b = tSettings.m_b;
		break;
	}
	case BM25F: return new Expr_BM25F_c ( tHash, m_tFactors, *pLeft, m_tSchema );
	case SUM: return new Expr_Aggregate_T<false> ( tHash, m_tFactors, ExprPtr_t::Share ( pLeft->GetArg ( 0 ) ) );
	case TOP: return new Expr_Aggregate_T<true> ( tHash, m_tFactors, ExprPtr_t::Share ( pLeft->GetArg ( 0 ) ) );
	default: break;
	}
	// The owner and type of the member pointer choose the node. Members of the factors are bound
	// by address, so the factors must not move; field members are looked up at evaluation.
	const auto fnCreate = [&]<typename T, typename OWNER> ( T OWNER::*pValue ) -> IVexExpr *
	{
		if constexpr ( std::is_same_v<OWNER, FieldFactors_t> )
			return new Expr_FieldFactor_c<T> ( tHash, m_tFactors, pValue );
		else if constexpr ( std::is_same_v<T, int> )
			return new Expr_IntPtr_c ( tHash, &( m_tFactors.*pValue ) );
		else if constexpr ( std::is_same_v<T, float> )
			return new Expr_FloatPtr_c ( tHash, &( m_tFactors.*pValue ) );
		else
			return new Expr_FieldMask_c ( tHash, m_tFactors.*pValue );
	};
	return std::visit ( fnCreate, tFactor.m_tValue );
}

uint64_t vexHashRankingFormula ( const CVexString & sFormula, const IVexSchema & tSchema )
{
	// nobody will compute it
	const auto pFactors = std::make_unique<RankingFactors_c> ();
	// The factors are declared before pExpr, so the nodes that refer to them are destroyed first.
	ExprRankerHook_c tHook ( *pFactors, tSchema );
	CVexString sError;
	const ExprPtr_t pExpr (
		vexExprParse ( sFormula.scstr (), tSchema, nullptr, nullptr, sError, nullptr, VEX_COLLATION_LIBC_CI, &tHook ) );
	if ( !pExpr )
		return 0;
	bool bChanges = false;
	const uint64_t uHash = pExpr->GetHash ( tSchema, VEX_FNV64_SEED, bChanges );
	return bChanges ? 0 : uHash;
}
