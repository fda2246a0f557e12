#include "index/json_update.h"

#include "base/json/bson_reader.h"
#include "base/json/bson_writer.h"
#include "index/expression.h"
#include "index/match.h"

#include <bit>
#include <mutex>

static std::shared_mutex g_tUpdates;

bool vexJsonInplaceUpdate (
	EVexJsonType eValue, int64_t iValue, IVexExpr * pLocator, uint8_t * pPool, const uint32_t * pRow, bool bUpdate )
{
	if ( !pLocator || !pPool )
		return false;
	CVexMatch tMatch;
	tMatch.m_pStatic = pRow;
	pLocator->Command ( VEX_EXPR_SET_STRING_POOL, pPool );
	uint64_t uFound = uint64_t ( pLocator->Int64Eval ( tMatch ) );
	uint8_t * pFound = pPool + uint32_t ( uFound );
	EVexJsonType eFound = EVexJsonType ( uFound >> 32 & 0xFF );

	bool bDouble = eValue == VEX_JSON_DOUBLE;
	double fValue = bDouble ? std::bit_cast<double> ( iValue ) : double ( iValue );
	if ( eFound == VEX_JSON_DOUBLE )
		iValue = std::bit_cast<int64_t> ( fValue );
	else if ( eFound != VEX_JSON_INT32 && eFound != VEX_JSON_INT64 )
		return false;
	else if ( bDouble )
	{
		// also false for no number
		if ( !( fValue >= -0x1p63 && fValue < 0x1p63 ) )
			return false;
		iValue = int64_t ( fValue );
	}
	if ( eFound == VEX_JSON_INT32 && !vexJsonFitsInt32 ( iValue ) )
		return false;
	if ( !bUpdate )
		return true;
	const std::lock_guard tLock ( g_tUpdates );
	if ( eFound == VEX_JSON_INT32 )
		vexUpdateValue ( pFound, int32_t ( iValue ) );
	else
		vexUpdateValue ( pFound, iValue );
	return true;
}

std::shared_lock<std::shared_mutex> vexHoldJsonUpdates ()
{
	return std::shared_lock ( g_tUpdates );
}
