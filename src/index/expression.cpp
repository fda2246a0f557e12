#include "index/expression.h"

#include "base/checksum.h"
#include "index/packed_attrs.h"

const uint8_t * IVexExpr::StringEvalPacked ( const CVexMatch & tMatch ) const
{
	const uint8_t * pStr = nullptr;
	int iLength = StringEval ( tMatch, &pStr );
	const uint8_t * pPacked = vexPackPtrAttr ( pStr, iLength );
	if ( IsDataPtrAttr () )
		delete[] pStr;
	return pPacked;
}

uint64_t vexCalcExprDepHash (
	const char * sTag, IVexExpr * pExpr, const IVexSchema & tSchema, uint64_t uPrevHash, bool & bDisable )
{
	uint64_t uHash = vexFNV64cont ( sTag, uPrevHash );
	vex::Vector_T<int> dCols;
	pExpr->Command ( VEX_EXPR_GET_DEPENDENT_COLS, &dCols );
	for ( int iCol : dCols )
	{
		const CVexColumnInfo & tCol = tSchema.GetAttr ( iCol );
		if ( tCol.m_pExpr )
		{
			uHash = tCol.m_pExpr->GetHash ( tSchema, uHash, bDisable );
			if ( bDisable )
				return 0;
		}
		else
			uHash = vexCalcLocatorHash ( tCol.m_tLocator, uHash );
	}
	return uHash;
}
