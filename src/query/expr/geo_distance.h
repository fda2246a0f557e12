// Distances on the Earth, in metres, between points given by latitude and longitude.

#pragma once

#include "query/expr/node_bases.h"

using Geodist_fn = float ( * ) ( float fLat1, float fLon1, float fLat2, float fLon2 );

// the haversine formula
float GeodistSphereRad ( float fLat1, float fLon1, float fLat2, float fLon2 );
float GeodistSphereDeg ( float fLat1, float fLon1, float fLat2, float fLon2 );
// from tables, flat where the points are near each other
float GeodistAdaptiveRad ( float fLat1, float fLon1, float fLat2, float fLon2 );
float GeodistAdaptiveDeg ( float fLat1, float fLon1, float fLat2, float fLon2 );
float GeodistFlatDeg ( float fLat1, float fLon1, float fLat2, float fLon2 );

/// Metres of a unit, 1 for no name. False for an unknown one.
bool vexGeoDistanceUnit ( const char * sName, float & fMetres );

/// dPoints: latitude and longitude of both points, which are nodes; or of the first one, and the second is constant.
ExprPtr_t vexCreateGeodist ( Geodist_fn fnDistance, float fFactor, std::vector<ExprPtr_t> dPoints );
ExprPtr_t vexCreateGeodistConst (
	Geodist_fn fnDistance, float fFactor, std::vector<ExprPtr_t> dPoint, float fLat, float fLon );
