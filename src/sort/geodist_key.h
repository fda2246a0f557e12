// The distance of a document from the point that a query names, for its column "@geodist".

#pragma once

#include "index/expression.h"
#include "index/query.h"
#include "index/schema.h"

class ExprGeodist_t : public IVexExpr
{
public:
	/// Before anything else.
	[[nodiscard]] bool Setup ( const CVexQuery & tQuery, const IVexSchema & tSchema, CVexString & sError );
	/// In metres, over a sphere.
	float Eval ( const CVexMatch & tMatch ) const override;
	void FixupLocator ( const IVexSchema * pOldSchema, const IVexSchema * pNewSchema ) override;
	void Command ( EVexExprCommand eCommand, void * pArg ) override;
	uint64_t GetHash ( const IVexSchema & tSchema, uint64_t uPrevHash, bool & bDisable ) override;

private:
	struct Coordinate_t
	{
		CVexAttrLocator m_tLocator;
		int m_iAttr = -1;
		float m_fAnchor = 0.0f; ///< radians
	};
	Coordinate_t m_tLat;
	Coordinate_t m_tLon;
};
