// CONTAINS: is a point within a polygon? Points on its edges are.

#pragma once

#include "query/expr/node_bases.h"

/// Pairs of coordinates; the last point is joined with the first one.
using Polygon_t = std::vector<float>;

bool vexPolygonContains ( float x, float y, const Polygon_t & dPolygon );
/// Adds points to long edges between latitudes and longitudes, so that they follow the Earth.
void DensifyGeoPolygon ( Polygon_t & dPolygon );
/// All numbers of a text.
void ParsePoly ( std::string_view sText, Polygon_t & dPolygon );

ExprPtr_t vexCreateContainsConst ( ExprPtr_t pX, ExprPtr_t pY, Polygon_t dPolygon );
/// One node for each coordinate.
ExprPtr_t vexCreateContains ( ExprPtr_t pX, ExprPtr_t pY, std::vector<ExprPtr_t> dPolygon );
ExprPtr_t vexCreateContainsText ( ExprPtr_t pX, ExprPtr_t pY, ExprPtr_t pText, bool bGeo );
