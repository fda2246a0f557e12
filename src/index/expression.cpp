/*
 * Packs an expression's text into a block for the caller, and hashes a column that an expression
 * reads.
 */
#include "index/expression.h"

#include "base/checksum.h"
#include "index/packed_attrs.h"

const uint8_t * IVexExpr::StringEvalPacked ( const CVexMatch & tMatch ) const
{
	const uint8_t * pStr = nullptr;
	int iLength = StringEval ( tMatch, &pStr );
	const uint8_t * pPacked = vexPackPtrAttr ( pStr, iLength );
	// Freed only after packing, which still reads the text.
	if ( IsDataPtrAttr () )
		delete[] pStr;
	return pPacked;
}

uint64_t vexCalcExprDepHash ( const char * sTag, int iColumn, const CVexAttrLocator & tLocator,
	const IVexSchema & tSchema, uint64_t uPrevHash, bool & bDisable )
{
	const uint64_t uHash = vexFNV64cont ( sTag, uPrevHash );
	if ( iColumn < 0 || !tSchema.GetAttr ( iColumn ).m_pExpr )
		return vexCalcLocatorHash ( tLocator, uHash );
	const uint64_t uColumn = tSchema.GetAttr ( iColumn ).m_uExprHash;
	// A computed column with hash 0 disables the whole hash; |= keeps what an earlier column has
	// set.
	bDisable |= !uColumn;
	return vexFNV64 ( &uColumn, sizeof ( uColumn ), uHash );
}
