// What the nodes of an expression have in common: arguments that commands, new schemas and hashes go on to, and the
// place of the attribute that a leaf reads.

#pragma once

#include "base/checksum.h"
#include "index/expression.h"
#include "index/match.h"
#include "index/schema.h"
#include "query/expr/const_list.h"

#include <vector>

using ExprPtr_t = CVexRefcountedPtr<IVexExpr>;

/// A value in the type that an operation computes in.
template <typename T> T vexEvalAs ( const IVexExpr & tExpr, const CVexMatch & tMatch )
{
	if constexpr ( std::is_same_v<T, float> )
		return tExpr.Eval ( tMatch );
	else if constexpr ( sizeof ( T ) == 8 )
		return tExpr.Int64Eval ( tMatch );
	else
		return tExpr.IntEval ( tMatch );
}

/// The text that an argument gives for one match; freed when it is the caller's.
class ExprText_c
{
public:
	ExprText_c ( const IVexExpr & tExpr, const CVexMatch & tMatch ) : m_bOwned ( tExpr.IsDataPtrAttr () )
	{
		m_iLength = tExpr.StringEval ( tMatch, &m_pStr );
		if ( !m_pStr )
			m_iLength = 0;
	}
	~ExprText_c ()
	{
		if ( m_bOwned )
			delete[] m_pStr;
	}
	ExprText_c ( const ExprText_c & ) = delete;
	ExprText_c & operator= ( const ExprText_c & ) = delete;

	const uint8_t * Begin () const { return m_pStr; }
	int GetLength () const { return m_iLength; }
	std::string_view View () const { return { reinterpret_cast<const char *> ( m_pStr ), size_t ( m_iLength ) }; }

private:
	const uint8_t * m_pStr = nullptr;
	int m_iLength = 0;
	bool m_bOwned;
};

/// A copy that the caller of StringEval() frees; nothing for an empty text.
int vexGiveText ( std::string_view sText, const uint8_t ** ppStr );

class Expr_NoLocator_c : public IVexExpr
{
public:
	void FixupLocator ( const IVexSchema *, const IVexSchema * ) override {}
};

class IVexStringExpr : public IVexExpr
{
public:
	float Eval ( const CVexMatch & ) const override { return 0; }
	int IntEval ( const CVexMatch & ) const override { return 0; }
	int64_t Int64Eval ( const CVexMatch & ) const override { return 0; }
};

class Expr_StrNoLocator_c : public IVexStringExpr
{
public:
	void FixupLocator ( const IVexSchema *, const IVexSchema * ) override {}
};

/// A whole number in every flavour.
template <typename BASE> class Expr_Int_T : public BASE
{
public:
	using BASE::BASE;
	float Eval ( const CVexMatch & tMatch ) const override { return float ( this->IntEval ( tMatch ) ); }
	int64_t Int64Eval ( const CVexMatch & tMatch ) const override { return this->IntEval ( tMatch ); }
	int64_t GetNumber ( const CVexMatch & tMatch, float & fRest ) const override
	{
		return IVexExpr::GetNumber ( tMatch, fRest );
	}
};

/// The attribute that a node reads.
struct ExprLocatorTraits_t
{
	CVexAttrLocator m_tLocator;
	int m_iLocator = -1;				///< its index in the schema
	EVexAttr m_eColumn = VEX_ATTR_NONE; ///< as it is stored in the rows at hand

	ExprLocatorTraits_t ( const CVexAttrLocator & tLocator, int iLocator, EVexAttr eColumn )
		: m_tLocator ( tLocator ), m_iLocator ( iLocator ), m_eColumn ( eColumn )
	{
	}
	void HandleCommand ( EVexExprCommand eCmd, void * pArg ) const;
	uint64_t HashColumn ( const char * sTag, const IVexSchema & tSchema, uint64_t uPrevHash, bool & bDisable ) const
	{
		return vexCalcExprDepHash ( sTag, m_iLocator, m_tLocator, tSchema, uPrevHash, bDisable );
	}
	/// A column that the new schema lacks has the index -1 from then on.
	void FixupLocator ( const IVexSchema * pOldSchema, const IVexSchema * pNewSchema );
};

class Expr_WithLocator_c : public IVexExpr, protected ExprLocatorTraits_t
{
public:
	explicit Expr_WithLocator_c ( const ExprLocatorTraits_t & tAttr ) : ExprLocatorTraits_t ( tAttr ) {}
	void Command ( EVexExprCommand eCmd, void * pArg ) override { HandleCommand ( eCmd, pArg ); }
	void FixupLocator ( const IVexSchema * pOldSchema, const IVexSchema * pNewSchema ) override
	{
		ExprLocatorTraits_t::FixupLocator ( pOldSchema, pNewSchema );
	}
};

class Expr_Unary_c : public IVexExpr
{
public:
	Expr_Unary_c ( const char * sTag, ExprPtr_t pFirst ) : m_pFirst ( std::move ( pFirst ) ), m_sTag ( sTag ) {}
	void FixupLocator ( const IVexSchema * pOldSchema, const IVexSchema * pNewSchema ) override
	{
		if ( m_pFirst )
			m_pFirst->FixupLocator ( pOldSchema, pNewSchema );
	}
	void Command ( EVexExprCommand eCmd, void * pArg ) override
	{
		if ( m_pFirst )
			m_pFirst->Command ( eCmd, pArg );
	}
	uint64_t GetHash ( const IVexSchema & tSchema, uint64_t uPrevHash, bool & bDisable ) override
	{
		return HashOver ( tSchema, uPrevHash, bDisable );
	}

protected:
	ExprPtr_t m_pFirst;
	const char * m_sTag;

	uint64_t HashOver ( const IVexSchema & tSchema, uint64_t uHash, bool & bDisable )
	{
		if ( m_pFirst )
			uHash = m_pFirst->GetHash ( tSchema, uHash, bDisable );
		return vexFNV64cont ( m_sTag, uHash );
	}
};

class Expr_Binary_c : public IVexExpr
{
public:
	Expr_Binary_c ( const char * sTag, ExprPtr_t pFirst, ExprPtr_t pSecond )
		: m_pFirst ( std::move ( pFirst ) ), m_pSecond ( std::move ( pSecond ) ), m_sTag ( sTag )
	{
	}
	void FixupLocator ( const IVexSchema * pOldSchema, const IVexSchema * pNewSchema ) override
	{
		m_pFirst->FixupLocator ( pOldSchema, pNewSchema );
		m_pSecond->FixupLocator ( pOldSchema, pNewSchema );
	}
	void Command ( EVexExprCommand eCmd, void * pArg ) override
	{
		m_pFirst->Command ( eCmd, pArg );
		m_pSecond->Command ( eCmd, pArg );
	}
	uint64_t GetHash ( const IVexSchema & tSchema, uint64_t uPrevHash, bool & bDisable ) override
	{
		uint64_t uHash = m_pFirst->GetHash ( tSchema, uPrevHash, bDisable );
		uHash = m_pSecond->GetHash ( tSchema, uHash, bDisable );
		return vexFNV64cont ( m_sTag, uHash );
	}

protected:
	ExprPtr_t m_pFirst;
	ExprPtr_t m_pSecond;
	const char * m_sTag;
};

/// Any number of arguments, never null.
class Expr_Args_c : public IVexExpr
{
public:
	Expr_Args_c ( const char * sTag, std::vector<ExprPtr_t> dArgs ) : m_dArgs ( std::move ( dArgs ) ), m_sTag ( sTag )
	{
	}
	void FixupLocator ( const IVexSchema * pOldSchema, const IVexSchema * pNewSchema ) override;
	void Command ( EVexExprCommand eCmd, void * pArg ) override;
	uint64_t GetHash ( const IVexSchema & tSchema, uint64_t uPrevHash, bool & bDisable ) override;

protected:
	std::vector<ExprPtr_t> m_dArgs;
	const char * m_sTag;
};

/// The arguments of a function, as a hook gets them.
class Expr_Arglist_c final : public Expr_Args_c
{
public:
	explicit Expr_Arglist_c ( std::vector<ExprPtr_t> dArgs ) : Expr_Args_c ( "Expr_Arglist_c", std::move ( dArgs ) ) {}
	float Eval ( const CVexMatch & ) const override { return 0; }
	bool IsArglist () const override { return true; }
	IVexExpr * GetArg ( int i ) const override
	{
		return i >= 0 && i < GetNumArgs () ? m_dArgs[size_t ( i )].Ptr () : nullptr;
	}
	int GetNumArgs () const override { return int ( m_dArgs.size () ); }
};

/// Options in braces, as a hook gets them. They have no value of their own.
class Expr_MapArg_c final : public Expr_NoLocator_c
{
public:
	const MapArg_t m_dValues;

	explicit Expr_MapArg_c ( MapArg_t dValues ) : m_dValues ( std::move ( dValues ) ) {}
	float Eval ( const CVexMatch & ) const override { return 0; }
	uint64_t GetHash ( const IVexSchema &, uint64_t uPrevHash, bool & ) override
	{
		for ( const CVexNamedVariant & tValue : m_dValues )
		{
			uPrevHash = vexFNV64cont ( tValue.m_sValue.cstr (), vexFNV64cont ( tValue.m_sKey.cstr (), uPrevHash ) );
			uPrevHash = vexFNV64 ( &tValue.m_iValue, sizeof ( tValue.m_iValue ), uPrevHash );
		}
		return uPrevHash;
	}
};
