/*
 * Computes the great-circle distance between the query's anchor and a match by the haversine
 * formula. Setup finds both attributes by name and stores their locators and the anchor, which is
 * all that Eval uses. FixupLocator carries locators and indexes over to another schema, and
 * Command and GetHash depend on those indexes.
 */
#include "sort/geodist_key.h"

#include "base/checksum.h"

#include <algorithm>
#include <cmath>

bool ExprGeodist_t::Setup ( const CVexQuery & tQuery, const IVexSchema & tSchema, CVexString & sError )
{
	if ( !tQuery.m_bGeoAnchor )
		return vexFail ( sError, "INTERNAL ERROR: no geoanchor, can not create geodist evaluator" );
	auto fnFind = [&] ( Coordinate_t & tCoordinate, const CVexString & sAttr, float fAnchor, const char * sWhat )
	{
		tCoordinate.m_iAttr = tSchema.GetAttrIndex ( sAttr.cstr () );
		if ( tCoordinate.m_iAttr < 0 )
			return vexFail ( sError, "unknown %s attribute '%s'", sWhat, sAttr.scstr () );
		tCoordinate.m_tLocator = tSchema.GetAttr ( tCoordinate.m_iAttr ).m_tLocator;
		tCoordinate.m_fAnchor = fAnchor;
		return true;
	};
	return fnFind ( m_tLat, tQuery.m_sGeoLatAttr, tQuery.m_fGeoLatitude, "latitude" ) &&
		   fnFind ( m_tLon, tQuery.m_sGeoLongAttr, tQuery.m_fGeoLongitude, "longitude" );
}

float ExprGeodist_t::Eval ( const CVexMatch & tMatch ) const
{
	const float fLat = tMatch.GetAttrFloat ( m_tLat.m_tLocator );
	const float fLon = tMatch.GetAttrFloat ( m_tLon.m_tLocator );
	const double fSinLat = sin ( double ( fLat - m_tLat.m_fAnchor ) * 0.5 );
	const double fSinLon = sin ( double ( fLon - m_tLon.m_fAnchor ) * 0.5 );
	const float fCos = cosf ( fLat ) * cosf ( m_tLat.m_fAnchor );
	// The root is the sine of half the angle between the points. Rounding may lift it above 1,
	// where asin gives NaN, hence the cap below. Points 90 degrees apart get 2 * asin(0.7071) *
	// 6384000, about 10028 km.
	const double fHalf = sqrt ( fSinLat * fSinLat + double ( fCos ) * fSinLon * fSinLon );
	return float ( 2.0 * asin ( std::min ( 1.0, fHalf ) ) * 6384000.0 );
}

void ExprGeodist_t::FixupLocator ( const IVexSchema * pOldSchema, const IVexSchema * pNewSchema )
{
	for ( Coordinate_t * pCoordinate : { &m_tLat, &m_tLon } )
	{
		vexFixupLocator ( pCoordinate->m_tLocator, pOldSchema, pNewSchema );
		// An index holds for one schema only, so the attribute is looked up again by name. A
		// negative result makes Command skip it.
		if ( pOldSchema && pCoordinate->m_iAttr >= 0 )
			pCoordinate->m_iAttr =
				pNewSchema->GetAttrIndex ( pOldSchema->GetAttr ( pCoordinate->m_iAttr ).m_sName.cstr () );
	}
}

void ExprGeodist_t::Command ( EVexExprCommand eCommand, void * pArg )
{
	if ( eCommand != VEX_EXPR_GET_DEPENDENT_COLS )
		return;
	for ( int iAttr : { m_tLat.m_iAttr, m_tLon.m_iAttr } )
		if ( iAttr >= 0 )
			static_cast<vex::Vector_T<int> *> ( pArg )->Add ( iAttr );
}

uint64_t ExprGeodist_t::GetHash ( const IVexSchema & tSchema, uint64_t uPrevHash, bool & bDisable )
{
	for ( const Coordinate_t & tCoordinate : { m_tLat, m_tLon } )
	{
		// The anchor is hashed by value, since the same columns give other distances from another
		// point.
		uPrevHash = vexFNV64 ( &tCoordinate.m_fAnchor, sizeof ( float ), uPrevHash );
		uPrevHash = vexCalcExprDepHash (
			"ExprGeodist_t", tCoordinate.m_iAttr, tCoordinate.m_tLocator, tSchema, uPrevHash, bDisable );
	}
	return uPrevHash;
}
