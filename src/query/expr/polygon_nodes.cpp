/*
 * Decides for each match whether a point lies within a polygon, with one node class for each
 * source of the polygon: constants, one expression for each coordinate, or a text. All three end
 * in vexPolygonContains. The constant node computes a bounding box once; the other two refill a
 * mutable buffer for each match, so two threads must not evaluate one node at once. Long geo edges
 * are bent by DensifyGeoPolygon before the test: the text node calls it itself, while a constant
 * polygon is taken as it comes.
 */
#include "query/expr/polygon_nodes.h"

#include "query/expr/geo_distance.h"
#include "query/expr/string_functions.h"

#include <cmath>

// Counts the edges that cross the height of the point to its right; an odd count means inside. An
// empty polygon contains nothing, and a last number without a partner is ignored.
bool vexPolygonContains ( float x, float y, const Polygon_t & p )
{
	bool bInside = false;
	for ( size_t i = 0; i + 1 < p.size (); i += 2 )
	{
		// With 6 numbers and i = 4, 7 < 6 fails, so the edge leads back to the first point.
		const size_t iNext = i + 3 < p.size () ? i + 2 : 0;
		const float x1 = p[i];
		const float y1 = p[i + 1];
		const float y2 = p[iNext + 1];
		const float dx = x - x1;
		const float dy = y - y1;
		const float ex = p[iNext] - x1;
		const float ey = y2 - y1;
		const float c1 = dx * ey;
		const float c2 = dy * ex;
		// Equal products put the point on the line through the edge. An edge of length 0 must be
		// left out: both products are 0 for every point, and t = 0 would then report a hit
		// anywhere.
		if ( c1 == c2 && ( ex != 0 || ey != 0 ) )
		{
			// Runs from 0 at the start of the edge to its squared length at the end.
			const float t = dx * ex + dy * ey;
			if ( t >= 0 && ex * ex + ey * ey >= t )
				return true;
		}
		// Passes if the ends are on different sides of y, so horizontal edges never count.
		// Comparing y1 with y2 allows for the direction. In the square 0,0 4,0 4,4 0,4 the point
		// 1,2 meets the edge at x = 4 with c1 = -12 and c2 = 0, which toggles; the edge at x = 0
		// runs down with c1 = -4 and c2 = 0, which does not.
		if ( ( y1 > y ) != ( y2 > y ) )
			bInside ^= ( c2 > c1 ) != ( y1 > y2 );
	}
	return bInside;
}

void DensifyGeoPolygon ( Polygon_t & dPolygon )
{
	constexpr float TOO_LONG = 500000;
	constexpr float TO_RAD = 0.017453292f;
	/// metres of a minute of longitude, every 5 degrees of latitude
	static const float dMinutes[18] = { 1855.32f, 1848.31f, 1827.32f, 1792.51f, 1744.12f, 1682.5f, 1608.1f, 1521.47f,
		1423.23f, 1314.11f, 1194.93f, 1066.57f, 930.0f, 786.26f, 636.44f, 481.7f, 323.22f, 162.24f };

	Polygon_t dResult;
	for ( size_t i = 0; i + 1 < dPolygon.size (); i += 2 )
	{
		const size_t iNext = i + 3 < dPolygon.size () ? i + 2 : 0;
		float a1 = dPolygon[i];
		float b1 = dPolygon[i + 1];
		float a2 = dPolygon[iNext];
		float b2 = dPolygon[iNext + 1];
		// Original points stay as they are, in degrees. The end of this edge is added as the start
		// of the next.
		dResult.push_back ( a1 );
		dResult.push_back ( b1 );

		// Latitude 90 would give row 18, one past the table.
		const int iRow = std::min ( vexFloatToInt ( std::fabs ( std::min ( a1, a2 ) ) / 5 ), 17 );
		// A cheap filter before the trigonometry, in metres: 10 degrees of longitude at the
		// equator give 10 * 1855.32 * 60 = 1113192.
		const float fEstimate = ( std::fabs ( b1 - b2 ) * dMinutes[iRow] + std::fabs ( a1 - a2 ) * 1861.57f ) * 60;
		if ( !( fEstimate > TOO_LONG ) )
			continue;
		a1 *= TO_RAD;
		b1 *= TO_RAD;
		a2 *= TO_RAD;
		b2 *= TO_RAD;
		const float fDistance = GeodistSphereRad ( a1, b1, a2, b2 );
		if ( !( fDistance > TOO_LONG ) )
			continue;

		// 1113 km give ceil ( 2.2 ) = 3 parts and so 2 new points.
		const int iParts = int ( std::ceil ( fDistance / TOO_LONG ) );
		const float fAngle =
			std::acos ( std::cos ( b1 - b2 ) * std::cos ( a2 ) * std::cos ( a1 ) + std::sin ( a2 ) * std::sin ( a1 ) );
		for ( int j = 1; j < iParts; j++ )
		{
			const float t = float ( j ) / float ( iParts );
			// Weights of both ends for a step along the great circle. They mix the unit vectors of
			// the ends into x, y, z, which is then turned back into latitude and longitude.
			const float fA = std::sin ( ( 1 - t ) * fAngle ) / std::sin ( fAngle );
			const float fB = std::sin ( t * fAngle ) / std::sin ( fAngle );
			const float x = fA * std::cos ( a1 ) * std::cos ( b1 ) + fB * std::cos ( a2 ) * std::cos ( b2 );
			const float y = fA * std::cos ( a1 ) * std::sin ( b1 ) + fB * std::cos ( a2 ) * std::sin ( b2 );
			const float z = fA * std::sin ( a1 ) + fB * std::sin ( a2 );
			dResult.push_back ( float ( std::atan2 ( z, std::sqrt ( x * x + y * y ) ) * 57.29577951308232 ) );
			dResult.push_back ( float ( std::atan2 ( y, x ) * 57.29577951308232 ) );
		}
	}
	dPolygon = std::move ( dResult );
}

// Appends, so a caller that reuses dPolygon has to clear it first.
void ParsePoly ( std::string_view sText, Polygon_t & dPolygon )
{
	// a text of a document has no end of its own
	const std::string sCopy ( sText );
	const char * p = sCopy.c_str ();
	const char * pEnd = vexFindLastNumeric ( sCopy );
	auto fnDigit = [] ( char c ) { return c >= '0' && c <= '9'; };
	while ( p < pEnd )
	{
		// A minus counts only right before a digit; elsewhere it is skipped like a separator.
		if ( !fnDigit ( *p ) && !( *p == '-' && fnDigit ( p[1] ) ) )
		{
			p++;
			continue;
		}
		char * pNext;
		dPolygon.push_back ( float ( strtod ( p, &pNext ) ) );
		p = pNext;
	}
	if ( *pEnd )
		dPolygon.push_back ( float ( strtod ( pEnd, nullptr ) ) );
}

namespace
{
class Expr_ContainsConstvec_c final : public Expr_Int_T<Expr_Binary_c>
{
public:
	// Needs at least one pair to start the box from. m_dPolygon must stay declared before the
	// limits, as members are initialized in the order of their declaration and the limits read it.
	Expr_ContainsConstvec_c ( ExprPtr_t pX, ExprPtr_t pY, Polygon_t dPolygon )
		: Expr_Int_T ( "Expr_ContainsConstvec_c", std::move ( pX ), std::move ( pY ) ),
		  m_dPolygon ( std::move ( dPolygon ) ), m_fMinX ( m_dPolygon[0] ), m_fMaxX ( m_dPolygon[0] ),
		  m_fMinY ( m_dPolygon[1] ), m_fMaxY ( m_dPolygon[1] )
	{
		for ( size_t i = 0; i + 1 < m_dPolygon.size (); i += 2 )
		{
			m_fMinX = std::min ( m_fMinX, m_dPolygon[i] );
			m_fMaxX = std::max ( m_fMaxX, m_dPolygon[i] );
			m_fMinY = std::min ( m_fMinY, m_dPolygon[i + 1] );
			m_fMaxY = std::max ( m_fMaxY, m_dPolygon[i + 1] );
		}
	}
	int IntEval ( const CVexMatch & tMatch ) const override
	{
		const float x = m_pFirst->Eval ( tMatch );
		// Outside the box in x, the node for y is not evaluated. The limits themselves pass, as
		// points on edges count.
		if ( x < m_fMinX || x > m_fMaxX )
			return 0;
		const float y = m_pSecond->Eval ( tMatch );
		return y >= m_fMinY && y <= m_fMaxY && vexPolygonContains ( x, y, m_dPolygon );
	}
	uint64_t GetHash ( const IVexSchema & tSchema, uint64_t uPrevHash, bool & bDisable ) override
	{
		// The coordinates are not child nodes; without this, different polygons tested with the
		// same point would share a hash.
		uPrevHash = vexFNV64 ( m_dPolygon.data (), int64_t ( m_dPolygon.size () * sizeof ( float ) ), uPrevHash );
		return Expr_Binary_c::GetHash ( tSchema, uPrevHash, bDisable );
	}

private:
	Polygon_t m_dPolygon;
	float m_fMinX, m_fMaxX, m_fMinY, m_fMaxY;
};

/// The point, then one node for each coordinate.
class Expr_ContainsExprvec_c final : public Expr_Int_T<Expr_Args_c>
{
public:
	// The size comes from m_dArgs, as dArgs has been moved from. The two nodes of the point must
	// be there.
	explicit Expr_ContainsExprvec_c ( std::vector<ExprPtr_t> dArgs )
		: Expr_Int_T ( "Expr_ContainsExprvec_c", std::move ( dArgs ) ), m_dPolygon ( m_dArgs.size () - 2 )
	{
	}
	int IntEval ( const CVexMatch & tMatch ) const override
	{
		for ( size_t i = 0; i < m_dPolygon.size (); i++ )
			m_dPolygon[i] = m_dArgs[i + 2]->Eval ( tMatch );
		const float y = m_dArgs[1]->Eval ( tMatch );
		return vexPolygonContains ( m_dArgs[0]->Eval ( tMatch ), y, m_dPolygon );
	}

private:
	mutable Polygon_t m_dPolygon;
};

/// The point, then the text.
class Expr_ContainsStrattr_c final : public Expr_Int_T<Expr_Args_c>
{
public:
	Expr_ContainsStrattr_c ( std::vector<ExprPtr_t> dArgs, bool bGeo )
		: Expr_Int_T ( bGeo ? "Expr_ContainsStrattr_c.geo" : "Expr_ContainsStrattr_c", std::move ( dArgs ) ),
		  m_bGeo ( bGeo )
	{
	}
	int IntEval ( const CVexMatch & tMatch ) const override
	{
		m_dPolygon.clear ();
		ParsePoly ( ExprText_c ( *m_dArgs[2], tMatch ).View (), m_dPolygon );
		// Three points in full pairs are the least; any other text contains no point.
		if ( m_dPolygon.size () < 6 || m_dPolygon.size () % 2 )
			return 0;
		if ( m_bGeo )
			DensifyGeoPolygon ( m_dPolygon );
		const float y = m_dArgs[1]->Eval ( tMatch );
		return vexPolygonContains ( m_dArgs[0]->Eval ( tMatch ), y, m_dPolygon );
	}

private:
	bool m_bGeo;
	mutable Polygon_t m_dPolygon;
};
} // namespace

ExprPtr_t vexCreateContainsConst ( ExprPtr_t pX, ExprPtr_t pY, Polygon_t dPolygon )
{
	return ExprPtr_t ( new Expr_ContainsConstvec_c ( std::move ( pX ), std::move ( pY ), std::move ( dPolygon ) ) );
}

ExprPtr_t vexCreateContains ( ExprPtr_t pX, ExprPtr_t pY, std::vector<ExprPtr_t> dPolygon )
{
	std::vector<ExprPtr_t> dArgs{ std::move ( pX ), std::move ( pY ) };
	for ( ExprPtr_t & pCoordinate : dPolygon )
		dArgs.push_back ( std::move ( pCoordinate ) );
	return ExprPtr_t ( new Expr_ContainsExprvec_c ( std::move ( dArgs ) ) );
}

ExprPtr_t vexCreateContainsText ( ExprPtr_t pX, ExprPtr_t pY, ExprPtr_t pText, bool bGeo )
{
	return ExprPtr_t (
		new Expr_ContainsStrattr_c ( { std::move ( pX ), std::move ( pY ), std::move ( pText ) }, bGeo ) );
}
