/*
 * Computes distances in metres between two points and wraps a chosen distance function into
 * expression nodes. The sphere functions apply the haversine formula directly. The adaptive ones
 * read precomputed tables: a flat approximation where the longitudes are close, and a haversine
 * from table lookups elsewhere. Both nodes evaluate the coordinates for a match, call the function
 * through its pointer and multiply the metres by a factor. The tables are filled during static
 * initialization, so the adaptive functions must not be called from initializers that may run
 * earlier.
 */
#include "query/expr/geo_distance.h"

#include <array>
#include <cmath>
#include <cstring>
#include <numbers>

static constexpr double PI = std::numbers::pi;
// Steps in a full turn, about 0.35 degrees each. It has to divide by 4, because the sine is read a
// quarter turn away in the cosine table.
static constexpr int COS_SIZE = 1024;
// Steps over the argument from 0 to 1, not over an angle.
static constexpr int ASIN_SIZE = 512;
// Steps from the south pole to the north pole, about 0.18 degrees each.
static constexpr int FLAT_SIZE = 1024;

namespace
{
/// Read between two entries, so each table has one more.
struct GeoTables_t
{
	struct Flat_t
	{
		float m_fLat; ///< metres of a degree, squared
		float m_fLon;
	};
	std::array<float, COS_SIZE + 1> m_dCos;
	std::array<float, ASIN_SIZE + 1> m_dAsin;
	std::array<Flat_t, FLAT_SIZE + 1> m_dFlat;

	GeoTables_t ()
	{
		// Entry 256 is the cosine of 90 degrees, entry 512 is -1, and entry 1024 closes the turn
		// at 1 again.
		for ( int i = 0; i <= COS_SIZE; i++ )
			m_dCos[size_t ( i )] = float ( std::cos ( i * 2 * PI / COS_SIZE ) );
		// The square root is part of the table: entry 128 stands for 0.25 and holds asin(0.5),
		// about 0.5236.
		for ( int i = 0; i <= ASIN_SIZE; i++ )
			m_dAsin[size_t ( i )] = float ( std::asin ( std::sqrt ( double ( i ) / ASIN_SIZE ) ) );
		for ( int i = 0; i <= FLAT_SIZE; i++ )
		{
			// Entry 0 is -90 degrees, entry 512 the equator.
			const double fLat = i * PI / FLAT_SIZE - PI / 2;
			// Metres in a degree of latitude, which grow towards the poles: 111132.09 - 566.05 +
			// 1.2 = 110567.24 at the equator, 111699.34 at a pole.
			const double k1 = 111132.09 - 566.05 * std::cos ( 2 * fLat ) + 1.2 * std::cos ( 4 * fLat );
			// Metres in a degree of longitude: about 111320.7 at the equator, shrinking to nothing
			// at the poles.
			const double k2 =
				111415.13 * std::cos ( fLat ) - 94.55 * std::cos ( 3 * fLat ) + 0.12 * std::cos ( 5 * fLat );
			m_dFlat[size_t ( i )] = { float ( k1 * k1 ), float ( k2 * k2 ) };
		}
	}
};
} // namespace

static const GeoTables_t g_tGeo;

/// A position in a table of iSize steps, for any float. No number gives the beginning.
static size_t SplitIndex ( float fPos, int iSize, float & fRest )
{
	// The limit comes before the conversion, since converting a float beyond the range of int is
	// undefined. It also keeps i + 1 within the table. NaN fails the comparison and gives 0.
	const int i = fPos > 0 ? int ( std::min ( fPos, float ( iSize - 1 ) ) ) : 0;
	// At the very end the index stays one short and the rest becomes 1: position 1024 of 1024
	// gives index 1023 and rest 1, which reads the last entry exactly.
	fRest = fPos > 0 ? std::min ( fPos - float ( i ), 1.0f ) : 0.0f;
	return size_t ( i );
}

static float Between ( float a, float b, float fPos )
{
	return a + ( b - a ) * fPos;
}

/// The shorter way around.
static float FoldDegreesDelta ( float fDelta )
{
	// The sign goes first, as fmod() would keep it. From 179 to -179 the difference of 358 becomes
	// 2.
	fDelta = std::fmod ( std::fabs ( fDelta ), 360.0f );
	return fDelta > 180.0f ? 360.0f - fDelta : fDelta;
}

static float GeodistFastCos ( float fAngle )
{
	// From radians to table steps: a quarter turn is 256. The sign can be dropped because the
	// cosine is even.
	const float fPos = float ( std::fabs ( fAngle ) * float ( COS_SIZE ) / ( 2 * PI ) );
	float fRest;
	const size_t i = SplitIndex ( std::fmod ( fPos, float ( COS_SIZE ) ), COS_SIZE, fRest );
	return Between ( g_tGeo.m_dCos[i], g_tGeo.m_dCos[i + 1], fRest );
}

// Gives the sine of the angle without its sign. The adaptive distance passes folded differences,
// which are not negative, and squares the result.
static float GeodistFastSin ( float fAngle )
{
	const float fPos = float ( std::fabs ( fAngle ) * float ( COS_SIZE ) / ( 2 * PI ) );
	float fRest;
	size_t i = SplitIndex ( std::fmod ( fPos, float ( COS_SIZE ) ), COS_SIZE, fRest );
	i = ( i + COS_SIZE - COS_SIZE / 4 ) % COS_SIZE; // a quarter turn back
	return Between ( g_tGeo.m_dCos[i], g_tGeo.m_dCos[i + 1], fRest );
}

// Near 0 and near 1 the curve is too steep for straight lines between entries, so the table serves
// the middle range.
static float GeodistFastAsinSqrt ( float fValue )
{
	if ( fValue < 0.122f )
	{
		// Four terms of the arcsine series. As x * x is fValue, each further factor of fValue
		// raises the power by two.
		const float x = std::sqrt ( fValue );
		return x + x * fValue * ( 1.0f / 6 ) + x * fValue * fValue * 0.075f +
			   x * fValue * fValue * fValue * 0.044642858f;
	}
	// Rounding may push the value just above 1, where asin() has no result, hence the limit. NaN
	// is sent here to stay NaN; the table would take it for position 0.
	if ( fValue >= 0.948f || fValue != fValue )
		return std::asin ( std::sqrt ( std::min ( fValue, 1.0f ) ) );
	float fRest;
	const size_t i = SplitIndex ( fValue * ASIN_SIZE, ASIN_SIZE, fRest );
	return Between ( g_tGeo.m_dAsin[i], g_tGeo.m_dAsin[i + 1], fRest );
}

// Takes the sines of half the differences and the product of both cosines. The factor is twice a
// radius of 6384 km, and the limit of 1 covers rounding for points on opposite sides.
static float Haversine ( double fSinLat, double fSinLon, double fCosines )
{
	return float (
		12768000 * std::asin ( std::min ( 1.0, std::sqrt ( fSinLat * fSinLat + fCosines * fSinLon * fSinLon ) ) ) );
}

float GeodistSphereRad ( float fLat1, float fLon1, float fLat2, float fLon2 )
{
	return Haversine ( std::sin ( double ( fLat1 - fLat2 ) / 2 ), std::sin ( double ( fLon1 - fLon2 ) / 2 ),
		std::cos ( fLat1 ) * std::cos ( fLat2 ) );
}

float GeodistSphereDeg ( float fLat1, float fLon1, float fLat2, float fLon2 )
{
	// PI / 360 converts to radians and halves at once. The differences need no folding, because
	// the sines are squared: 350 degrees gives the same as 10.
	return Haversine ( std::sin ( double ( fLat1 - fLat2 ) * PI / 360 ),
		std::sin ( double ( fLon1 - fLon2 ) * PI / 360 ),
		std::cos ( fLat1 * PI / 180 ) * std::cos ( fLat2 * PI / 180 ) );
}

float GeodistFlatDeg ( float fLat1, float fLon1, float fLat2, float fLon2 )
{
	// The cosine of the mean latitude. The multiples follow from it without further calls: c2 is
	// the cosine of the double angle and c * (2 * c2 - 1) that of the triple. At 60 degrees c is
	// 0.5, c2 is -0.5 and the triple gives -1.
	const double c = std::cos ( double ( fLat1 + fLat2 ) * PI / 360 );
	const double c2 = 2 * c * c - 1;
	const double k1 = 111132.09 - 566.05 * c2;
	const double k2 = 111415.13 * c - 94.55 * c * ( 2 * c2 - 1 );
	const double fLat = k1 * FoldDegreesDelta ( fLat1 - fLat2 );
	const double fLon = k2 * FoldDegreesDelta ( fLon1 - fLon2 );
	return float ( std::sqrt ( fLat * fLat + fLon * fLon ) );
}

float GeodistAdaptiveDeg ( float fLat1, float fLon1, float fLat2, float fLon2 )
{
	constexpr float TO_RAD = float ( PI / 180 );
	constexpr float TO_RAD2 = float ( PI / 360 );
	const float fLat = FoldDegreesDelta ( fLat1 - fLat2 );
	const float fLon = FoldDegreesDelta ( fLon1 - fLon2 );
	// Just the longitudes decide; points far apart in latitude still take the flat way.
	if ( fLon < 13.0f )
	{
		float fRest;
		// The sum of the latitudes is twice their mean, so 360 spans the table. For 50 and 52
		// degrees the position is 282 * 1024 / 360, about 802.13: entry 802, rest 0.13.
		const size_t i = SplitIndex ( ( fLat1 + fLat2 + 180.0f ) * FLAT_SIZE / 360.0f, FLAT_SIZE, fRest );
		const GeoTables_t::Flat_t & a = g_tGeo.m_dFlat[i];
		const GeoTables_t::Flat_t & b = g_tGeo.m_dFlat[i + 1];
		// The table holds squares, so one root at the end is enough.
		return std::sqrt (
			Between ( a.m_fLat, b.m_fLat, fRest ) * fLat * fLat + Between ( a.m_fLon, b.m_fLon, fRest ) * fLon * fLon );
	}
	// Folding leaves at most 180 degrees, so the half angle lies within a quarter turn.
	const float fSinLat = GeodistFastSin ( fLat * TO_RAD2 );
	const float fSinLon = GeodistFastSin ( fLon * TO_RAD2 );
	return 12742000.0f *
		   GeodistFastAsinSqrt ( fSinLat * fSinLat + GeodistFastCos ( fLat1 * TO_RAD ) *
														 GeodistFastCos ( fLat2 * TO_RAD ) * fSinLon * fSinLon );
}

float GeodistAdaptiveRad ( float fLat1, float fLon1, float fLat2, float fLon2 )
{
	constexpr float TO_DEG = 57.29578f;
	return GeodistAdaptiveDeg ( fLat1 * TO_DEG, fLon1 * TO_DEG, fLat2 * TO_DEG, fLon2 * TO_DEG );
}

// Names are compared with their case, and a null pointer counts as the empty name. fMetres keeps
// its value when the name is unknown.
bool vexGeoDistanceUnit ( const char * sName, float & fMetres )
{
	static const struct
	{
		const char * m_sName;
		float m_fMetres;
	} dUnits[] = { { "", 1 }, { "mi", 1609.34f }, { "miles", 1609.34f }, { "yd", 0.9144f }, { "yards", 0.9144f },
		{ "ft", 0.3048f }, { "feet", 0.3048f }, { "in", 0.0254f }, { "inch", 0.0254f }, { "km", 1000 },
		{ "kilometers", 1000 }, { "m", 1 }, { "meters", 1 }, { "cm", 0.01f }, { "centimeters", 0.01f },
		{ "mm", 0.001f }, { "millimeters", 0.001f }, { "NM", 1852 }, { "nmi", 1852 }, { "nauticalmiles", 1852 } };
	for ( const auto & tUnit : dUnits )
		if ( !strcmp ( tUnit.m_sName, sName ? sName : "" ) )
		{
			fMetres = tUnit.m_fMetres;
			return true;
		}
	return false;
}

namespace
{
class Expr_Geodist_c final : public Expr_Args_c
{
public:
	Expr_Geodist_c ( Geodist_fn fnDistance, float fFactor, std::vector<ExprPtr_t> dPoints )
		: Expr_Args_c ( "Expr_Geodist_c", std::move ( dPoints ) ), m_fnDistance ( fnDistance ), m_fFactor ( fFactor )
	{
	}
	// The locals fix the order of evaluation from the last argument to the first; as arguments of
	// one call they could run in any order.
	float Eval ( const CVexMatch & tMatch ) const override
	{
		const float fLon2 = m_dArgs[3]->Eval ( tMatch );
		const float fLat2 = m_dArgs[2]->Eval ( tMatch );
		const float fLon1 = m_dArgs[1]->Eval ( tMatch );
		return m_fnDistance ( m_dArgs[0]->Eval ( tMatch ), fLon1, fLat2, fLon2 ) * m_fFactor;
	}
	// Nodes with the same arguments but another unit or method must differ. The function enters by
	// its address, which may change between runs, so the hash is good within one process.
	uint64_t GetHash ( const IVexSchema & tSchema, uint64_t uPrevHash, bool & bDisable ) override
	{
		uPrevHash = vexFNV64 ( &m_fFactor, sizeof ( m_fFactor ), uPrevHash );
		uPrevHash = vexFNV64 ( &m_fnDistance, sizeof ( m_fnDistance ), uPrevHash );
		return Expr_Args_c::GetHash ( tSchema, uPrevHash, bDisable );
	}

private:
	Geodist_fn m_fnDistance;
	float m_fFactor;
};

// Evaluates the first point for each match while the second is fixed.
class Expr_GeodistConst_c final : public Expr_Binary_c
{
public:
	Expr_GeodistConst_c ( Geodist_fn fnDistance, float fFactor, ExprPtr_t pLat, ExprPtr_t pLon, float fLat, float fLon )
		: Expr_Binary_c ( "Expr_GeodistConst_c", std::move ( pLat ), std::move ( pLon ) ), m_fnDistance ( fnDistance ),
		  m_fFactor ( fFactor ), m_fLat ( fLat ), m_fLon ( fLon )
	{
	}
	float Eval ( const CVexMatch & tMatch ) const override
	{
		const float fLon = m_pSecond->Eval ( tMatch );
		return m_fnDistance ( m_pFirst->Eval ( tMatch ), fLon, m_fLat, m_fLon ) * m_fFactor;
	}
	uint64_t GetHash ( const IVexSchema & tSchema, uint64_t uPrevHash, bool & bDisable ) override
	{
		// The fixed point is no argument node, so without this two different centres would hash
		// alike.
		for ( float fValue : { m_fLat, m_fLon, m_fFactor } )
			uPrevHash = vexFNV64 ( &fValue, sizeof ( fValue ), uPrevHash );
		uPrevHash = vexFNV64 ( &m_fnDistance, sizeof ( m_fnDistance ), uPrevHash );
		return Expr_Binary_c::GetHash ( tSchema, uPrevHash, bDisable );
	}

private:
	Geodist_fn m_fnDistance;
	float m_fFactor;
	float m_fLat;
	float m_fLon;
};
} // namespace

// Needs four nodes, which Eval() indexes unchecked. The factor multiplies metres: a result in
// kilometres takes 0.001, the inverse of what vexGeoDistanceUnit() gives.
ExprPtr_t vexCreateGeodist ( Geodist_fn fnDistance, float fFactor, std::vector<ExprPtr_t> dPoints )
{
	return ExprPtr_t ( new Expr_Geodist_c ( fnDistance, fFactor, std::move ( dPoints ) ) );
}

// Needs two nodes, latitude before longitude.
ExprPtr_t vexCreateGeodistConst (
	Geodist_fn fnDistance, float fFactor, std::vector<ExprPtr_t> dPoint, float fLat, float fLon )
{
	return ExprPtr_t (
		new Expr_GeodistConst_c ( fnDistance, fFactor, std::move ( dPoint[0] ), std::move ( dPoint[1] ), fLat, fLon ) );
}
