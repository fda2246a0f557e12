/*
 * Copies text for callers to own, keeps an attribute's place in step with a changed schema, and
 * passes schema changes, commands and hashes on to each argument of a node.
 */
#include "query/expr/node_bases.h"

int vexGiveText ( std::string_view sText, const uint8_t ** ppStr )
{
	*ppStr = nullptr;
	if ( sText.empty () )
		return 0;
	// The extra byte holds a closing zero that the returned length leaves out.
	uint8_t * pCopy = new uint8_t[sText.size () + 1];
	memcpy ( pCopy, sText.data (), sText.size () );
	pCopy[sText.size ()] = 0;
	*ppStr = pCopy;
	return int ( sText.size () );
}

void ExprLocatorTraits_t::HandleCommand ( EVexExprCommand eCmd, void * pArg ) const
{
	if ( eCmd == VEX_EXPR_GET_DEPENDENT_COLS && m_iLocator != -1 )
		static_cast<vex::Vector_T<int> *> ( pArg )->Add ( m_iLocator );
}

void ExprLocatorTraits_t::FixupLocator ( const IVexSchema * pOldSchema, const IVexSchema * pNewSchema )
{
	if ( !pOldSchema )
		return;
	// Without a valid index there is no name to look up, so only the locator is adjusted.
	if ( m_iLocator < 0 || m_iLocator >= pOldSchema->GetAttrsCount () )
	{
		vexFixupLocator ( m_tLocator, pOldSchema, pNewSchema );
		return;
	}
	m_iLocator = pNewSchema->GetAttrIndex ( pOldSchema->GetAttr ( m_iLocator ).m_sName.cstr () );
	// The locator and column type keep their old values here.
	if ( m_iLocator < 0 )
		return;
	m_tLocator = pNewSchema->GetAttr ( m_iLocator ).m_tLocator;
	m_eColumn = pNewSchema->GetAttr ( m_iLocator ).m_eAttrType;
}

void Expr_Args_c::FixupLocator ( const IVexSchema * pOldSchema, const IVexSchema * pNewSchema )
{
	for ( ExprPtr_t & pArg : m_dArgs )
		pArg->FixupLocator ( pOldSchema, pNewSchema );
}

void Expr_Args_c::Command ( EVexExprCommand eCmd, void * pArg )
{
	for ( ExprPtr_t & pExpr : m_dArgs )
		pExpr->Command ( eCmd, pArg );
}

uint64_t Expr_Args_c::GetHash ( const IVexSchema & tSchema, uint64_t uPrevHash, bool & bDisable )
{
	// Each result seeds the next argument's hash, so swapping arguments changes the outcome.
	for ( ExprPtr_t & pArg : m_dArgs )
		uPrevHash = pArg->GetHash ( tSchema, uPrevHash, bDisable );
	return vexFNV64cont ( m_sTag, uPrevHash );
}
