/*
 * Implements the leaves of an expression tree: nodes that read a column, the id or the weight of a
 * match, and nodes that hold a constant. The vexCreate functions choose the node class, and
 * callers see just the common expression interface. String and multi-value nodes pass their work
 * on to column readers, which get their pools through Command() and so need it before rows are
 * evaluated. For hashing, a node mixes its tag with its column or constant, if it has one, into
 * the hash handed to it.
 */
#include "query/expr/attribute_nodes.h"

// The base class sees the command first. The pool pointer is kept without a copy, so the pool has
// to outlive the evaluation, and a new pool has to be announced by another command.
void StringColumn_t::HandleCommand ( EVexExprCommand eCmd, void * pArg )
{
	ExprLocatorTraits_t::HandleCommand ( eCmd, pArg );
	if ( eCmd == VEX_EXPR_SET_STRING_POOL )
		m_pStrings = static_cast<const uint8_t *> ( pArg );
}

int StringColumn_t::GetText ( const CVexMatch & tMatch, const uint8_t ** ppStr ) const
{
	*ppStr = nullptr;
	// The value is either a pointer to a packed copy or an offset into the pool. Zero means no
	// text in both cases and leaves a null pointer with length 0.
	const uint64_t uValue = tMatch.GetAttr ( m_tLocator );
	if ( !uValue )
		return 0;
	// a row that left its index has no stored part
	if ( m_eColumn == VEX_ATTR_STRINGPTR || ( !tMatch.m_pStatic && m_tLocator.m_bDynamic ) )
		return vexUnpackPtrAttr ( reinterpret_cast<const uint8_t *> ( uValue ), ppStr );
	// The lower 32 bits are the offset. As long as no pool was set, a stored text reads as empty.
	return m_pStrings ? vexUnpackStr ( m_pStrings + uint32_t ( uValue ), ppStr ) : 0;
}

void MvaColumn_t::HandleCommand ( EVexExprCommand eCmd, void * pArg )
{
	ExprLocatorTraits_t::HandleCommand ( eCmd, pArg );
	if ( eCmd != VEX_EXPR_SET_MVA_POOL )
		return;
	// The argument is read during the call and not kept, but the pool that it names is.
	const ExprMvaPool_t * pPool = static_cast<const ExprMvaPool_t *> ( pArg );
	m_pPool = pPool->m_pPool;
	m_bArenaProhibit = pPool->m_bArenaProhibit;
}

const uint32_t * MvaColumn_t::GetList ( const CVexMatch & tMatch ) const
{
	// Columns of this kind refer to lists held elsewhere. With neither a pool nor the arena there
	// is nothing to look in, so the answer is no list.
	if ( vexIsMvaAttr ( m_eColumn ) )
		return m_pPool || g_pMvaArena ? tMatch.GetAttrMVA ( m_tLocator, m_pPool, m_bArenaProhibit ) : nullptr;

	const uint8_t * pData;
	int iLength = vexUnpackPtrAttr ( reinterpret_cast<const uint8_t *> ( tMatch.GetAttr ( m_tLocator ) ), &pData );
	if ( !pData || !iLength )
		return nullptr;
	// The packed length counts bytes, while a list starts with its count of 32-bit words. Two
	// 64-bit values take 16 bytes, so the buffer gets 5 words: a 4 and then the values.
	const int iWords = iLength / int ( sizeof ( uint32_t ) );
	// The buffer belongs to the column and is reused, which is why a list ends with the next call.
	// Two evaluations at the same time on one object would overwrite each other's list.
	m_dUnpacked.Resize ( iWords + 1 );
	m_dUnpacked[0] = uint32_t ( iWords );
	memcpy ( m_dUnpacked.Begin () + 1, pData, size_t ( iWords ) * sizeof ( uint32_t ) );
	return m_dUnpacked.Begin ();
}

namespace
{
class Expr_GetInt_c final : public Expr_WithLocator_c
{
public:
	Expr_GetInt_c ( const ExprLocatorTraits_t & tAttr, const char * sTag )
		: Expr_WithLocator_c ( tAttr ), m_sTag ( sTag )
	{
	}
	float Eval ( const CVexMatch & tMatch ) const override
	{
		// By way of int64_t, so that the sign agrees with Int64Eval(): a value with all 64 bits
		// set becomes -1 and not about 1.8e19.
		return float ( int64_t ( tMatch.GetAttr ( m_tLocator ) ) );
	}
	int IntEval ( const CVexMatch & tMatch ) const override { return int ( tMatch.GetAttr ( m_tLocator ) ); }
	int64_t Int64Eval ( const CVexMatch & tMatch ) const override { return int64_t ( tMatch.GetAttr ( m_tLocator ) ); }
	uint64_t GetHash ( const IVexSchema & tSchema, uint64_t uPrevHash, bool & bDisable ) override
	{
		return HashColumn ( m_sTag, tSchema, uPrevHash, bDisable );
	}

private:
	// Kept as a pointer, so it has to be a literal or something else that outlives the node. It
	// affects nothing but the hash.
	const char * m_sTag;
};

class Expr_GetSint_c final : public Expr_Int_T<Expr_WithLocator_c>
{
public:
	using Expr_Int_T::Expr_Int_T;
	// The cut to int brings back the sign: 0xFFFFFFFF reads as -1, where Expr_GetInt_c would give
	// 4294967295 in 64 bits.
	int IntEval ( const CVexMatch & tMatch ) const override { return int ( tMatch.GetAttr ( m_tLocator ) ); }
	uint64_t GetHash ( const IVexSchema & tSchema, uint64_t uPrevHash, bool & bDisable ) override
	{
		return HashColumn ( "Expr_GetSint_c", tSchema, uPrevHash, bDisable );
	}
};

class Expr_GetFloat_c final : public Expr_WithLocator_c
{
public:
	using Expr_WithLocator_c::Expr_WithLocator_c;
	float Eval ( const CVexMatch & tMatch ) const override { return tMatch.GetAttrFloat ( m_tLocator ); }
	uint64_t GetHash ( const IVexSchema & tSchema, uint64_t uPrevHash, bool & bDisable ) override
	{
		return HashColumn ( "Expr_GetFloat_c", tSchema, uPrevHash, bDisable );
	}
};

class Expr_GetString_c final : public IVexStringExpr
{
public:
	explicit Expr_GetString_c ( const ExprLocatorTraits_t & tAttr ) : m_tColumn ( tAttr ) {}
	int StringEval ( const CVexMatch & tMatch, const uint8_t ** ppStr ) const override
	{
		return m_tColumn.GetText ( tMatch, ppStr );
	}
	void Command ( EVexExprCommand eCmd, void * pArg ) override { m_tColumn.HandleCommand ( eCmd, pArg ); }
	void FixupLocator ( const IVexSchema * pOldSchema, const IVexSchema * pNewSchema ) override
	{
		m_tColumn.FixupLocator ( pOldSchema, pNewSchema );
	}
	uint64_t GetHash ( const IVexSchema & tSchema, uint64_t uPrevHash, bool & bDisable ) override
	{
		return m_tColumn.HashColumn ( "Expr_GetString_c", tSchema, uPrevHash, bDisable );
	}

private:
	StringColumn_t m_tColumn;
};

class Expr_GetMva_c final : public IVexStringExpr
{
public:
	explicit Expr_GetMva_c ( const ExprLocatorTraits_t & tAttr ) : m_tColumn ( tAttr ) {}
	int IntEval ( const CVexMatch & tMatch ) const override { return int ( tMatch.GetAttr ( m_tColumn.m_tLocator ) ); }
	const uint32_t * MvaEval ( const CVexMatch & tMatch ) const override { return m_tColumn.GetList ( tMatch ); }
	void Command ( EVexExprCommand eCmd, void * pArg ) override { m_tColumn.HandleCommand ( eCmd, pArg ); }
	void FixupLocator ( const IVexSchema * pOldSchema, const IVexSchema * pNewSchema ) override
	{
		m_tColumn.FixupLocator ( pOldSchema, pNewSchema );
	}
	uint64_t GetHash ( const IVexSchema & tSchema, uint64_t uPrevHash, bool & bDisable ) override
	{
		// The arena flag takes part in the hash because GetList() passes it on when it looks up a
		// list. The hash therefore depends on the pool command that came before.
		return m_tColumn.HashColumn ( "Expr_GetMva_c", tSchema, m_tColumn.HashFlag ( uPrevHash ), bDisable );
	}

private:
	MvaColumn_t m_tColumn;
};

// Hands out the stored factors without copying them. FactorEvalPacked() returns them with their
// length prefix, FactorEval() steps over it, so both results point into the memory that the
// attribute refers to.
class Expr_GetFactorsAttr_c final : public Expr_WithLocator_c
{
public:
	using Expr_WithLocator_c::Expr_WithLocator_c;
	float Eval ( const CVexMatch & ) const override { return 0; }
	const uint32_t * FactorEval ( const CVexMatch & tMatch ) const override
	{
		const uint8_t * pData;
		vexUnpackPtrAttr ( FactorEvalPacked ( tMatch ), &pData );
		return reinterpret_cast<const uint32_t *> ( pData );
	}
	const uint8_t * FactorEvalPacked ( const CVexMatch & tMatch ) const override
	{
		return reinterpret_cast<const uint8_t *> ( tMatch.GetAttr ( m_tLocator ) );
	}
	uint64_t GetHash ( const IVexSchema & tSchema, uint64_t uPrevHash, bool & bDisable ) override
	{
		return HashColumn ( "Expr_GetFactorsAttr_c", tSchema, uPrevHash, bDisable );
	}
};

class Expr_GetId_c final : public Expr_NoLocator_c
{
public:
	float Eval ( const CVexMatch & tMatch ) const override { return float ( tMatch.m_uDocID ); }
	// An id beyond the range of int is cut here; Int64Eval() is the one to ask for large ids.
	int IntEval ( const CVexMatch & tMatch ) const override { return int ( tMatch.m_uDocID ); }
	int64_t Int64Eval ( const CVexMatch & tMatch ) const override { return int64_t ( tMatch.m_uDocID ); }
	uint64_t GetHash ( const IVexSchema &, uint64_t uPrevHash, bool & ) override
	{
		return vexFNV64cont ( "Expr_GetId_c", uPrevHash );
	}
};

class Expr_GetWeight_c final : public Expr_Int_T<Expr_NoLocator_c>
{
public:
	int IntEval ( const CVexMatch & tMatch ) const override { return tMatch.m_iWeight; }
	uint64_t GetHash ( const IVexSchema &, uint64_t uPrevHash, bool & ) override
	{
		return vexFNV64cont ( "Expr_GetWeight_c", uPrevHash );
	}
};

// One class for int, int64_t and float constants. The tag goes into the hash together with the
// bytes of the value, because those alone are ambiguous: the int 0 and the float 0.0 are both four
// zero bytes.
template <typename T> class Expr_Const_T final : public Expr_NoLocator_c
{
public:
	Expr_Const_T ( T tValue, const char * sTag ) : m_tValue ( tValue ), m_sTag ( sTag ) {}
	float Eval ( const CVexMatch & ) const override { return float ( m_tValue ); }
	int IntEval ( const CVexMatch & ) const override
	{
		if constexpr ( std::is_same_v<T, float> )
			return vexFloatToInt ( m_tValue );
		else
			return int ( m_tValue );
	}
	int64_t Int64Eval ( const CVexMatch & ) const override
	{
		if constexpr ( std::is_same_v<T, float> )
			return vexFloatToInt64 ( m_tValue );
		else
			return m_tValue;
	}
	uint64_t GetHash ( const IVexSchema &, uint64_t uPrevHash, bool & ) override
	{
		return vexFNV64cont ( m_sTag, vexFNV64 ( &m_tValue, sizeof ( m_tValue ), uPrevHash ) );
	}

private:
	T m_tValue;
	const char * m_sTag;
};

// The text that StringEval() returns lies in the node's own string and must not be used after the
// node is gone.
class Expr_GetStrConst_c final : public Expr_StrNoLocator_c
{
public:
	explicit Expr_GetStrConst_c ( const CVexString & sText ) : m_sText ( sText ), m_iLength ( sText.Length () ) {}
	int StringEval ( const CVexMatch &, const uint8_t ** ppStr ) const override
	{
		*ppStr = reinterpret_cast<const uint8_t *> ( m_sText.scstr () );
		return m_iLength;
	}
	uint64_t GetHash ( const IVexSchema &, uint64_t uPrevHash, bool & ) override
	{
		return vexFNV64cont ( "Expr_GetStrConst_c", vexFNV64 ( m_sText.scstr (), m_iLength, uPrevHash ) );
	}

private:
	CVexString m_sText;
	int m_iLength;
};
} // namespace

ExprPtr_t vexCreateAttrNode ( const ExprLocatorTraits_t & tAttr, bool bSigned )
{
	switch ( tAttr.m_eColumn )
	{
	case VEX_ATTR_FLOAT: return ExprPtr_t ( new Expr_GetFloat_c ( tAttr ) );
	case VEX_ATTR_STRING:
	case VEX_ATTR_STRINGPTR: return ExprPtr_t ( new Expr_GetString_c ( tAttr ) );
	case VEX_ATTR_UINT32SET:
	case VEX_ATTR_INT64SET:
	case VEX_ATTR_UINT32SET_PTR:
	case VEX_ATTR_INT64SET_PTR: return ExprPtr_t ( new Expr_GetMva_c ( tAttr ) );
	case VEX_ATTR_FACTORS:
	case VEX_ATTR_FACTORS_JSON: return ExprPtr_t ( new Expr_GetFactorsAttr_c ( tAttr ) );
	default: break;
	}
	// Columns that left through the switch never get here, so bSigned has no effect on floats,
	// texts, lists and factors.
	if ( bSigned )
		return ExprPtr_t ( new Expr_GetSint_c ( tAttr ) );
	// Bits are a field that starts off a 32-bit boundary or is narrower than 32 bits. Offset 64
	// with 32 bits gives 64 & 31 = 0, a plain integer; offset 37 with 3 bits gives 5. Both are
	// read by the same class, and just the tag in the hash differs.
	const bool bBits = ( tAttr.m_tLocator.m_iBitOffset & 31 ) || tAttr.m_tLocator.m_iBitCount < 32;
	return ExprPtr_t ( new Expr_GetInt_c ( tAttr, bBits ? "Expr_GetBits_c" : "Expr_GetInt_c" ) );
}

ExprPtr_t vexCreateIdNode ()
{
	return ExprPtr_t ( new Expr_GetId_c );
}

ExprPtr_t vexCreateWeightNode ()
{
	return ExprPtr_t ( new Expr_GetWeight_c );
}

// The class is local to this file, so other code has to ask here. The cast gives null, and thus
// false, for any other node.
bool vexIsWeightNode ( const IVexExpr & tExpr )
{
	return dynamic_cast<const Expr_GetWeight_c *> ( &tExpr );
}

ExprPtr_t vexCreateConst ( EVexAttr eType, int64_t iValue )
{
	// Holds for values that survive the cut: 3000000000 would turn into -1294967296, so it goes on
	// to the 64-bit constant although its type is integer.
	if ( eType == VEX_ATTR_INTEGER && iValue == int ( iValue ) )
		return ExprPtr_t ( new Expr_Const_T<int> ( int ( iValue ), "Expr_GetIntConst_c" ) );
	// a product of small constants can be large: it is cut only where 32 bits are asked for, as if computed there
	if ( eType == VEX_ATTR_INTEGER || eType == VEX_ATTR_BIGINT )
		return ExprPtr_t ( new Expr_Const_T<int64_t> ( iValue, "Expr_GetInt64Const_c" ) );
	// Calls the overload for float. Whole numbers above 2^24 can lose low digits on the way:
	// 16777217 becomes 16777216.
	return vexCreateConst ( float ( iValue ) );
}

ExprPtr_t vexCreateConst ( float fValue )
{
	return ExprPtr_t ( new Expr_Const_T<float> ( fValue, "Expr_GetConst_c" ) );
}

ExprPtr_t vexCreateConst ( const CVexString & sText )
{
	return ExprPtr_t ( new Expr_GetStrConst_c ( sText ) );
}

CVexString SqlUnescape ( std::string_view sQuoted )
{
	CVexString sResult;
	// Too short to have both quotes.
	if ( sQuoted.size () < 2 )
		return sResult;
	// An escape turns two characters into one and the quotes are dropped, so the result always
	// fits into the length of the input.
	char * pOut = sResult.Reserve ( int ( sQuoted.size () ) );
	const char * p = sQuoted.data () + 1;
	const char * pEnd = sQuoted.data () + sQuoted.size () - 1;
	while ( p < pEnd )
	{
		if ( *p != '\\' )
		{
			*pOut++ = *p++;
			continue;
		}
		// the closing quote can be the escaped character
		switch ( char c = p[1] )
		{
		// This escape becomes a space, not a zero byte, which would end the text early for code
		// that reads it as a C string.
		case '0': *pOut++ = ' '; break;
		case 'b': *pOut++ = '\b'; break;
		case 'n': *pOut++ = '\n'; break;
		case 'r': *pOut++ = '\r'; break;
		case 't': *pOut++ = '\t'; break;
		// Any other character stands for itself, which covers escaped quotes and the backslash.
		default: *pOut++ = c;
		}
		// If the last character before the closing quote is a backslash, this steps one past pEnd.
		// The loop therefore has to test for less and not for unequal.
		p += 2;
	}
	return sResult;
}
