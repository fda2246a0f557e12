/*
 * Lets the sorters of one search take a column's value from a context that has computed it before.
 * Share files each column under its hash and type; where a later context has the same pair, its
 * expression gives way to one that reads the stored value through the match pointer.
 */
#include "query/known_values.h"

namespace
{
class KnownValue_c final : public IVexExpr
{
public:
	KnownValue_c ( const CVexMatch * const & pMatch, const CVexAttrLocator & tLocator )
		: m_pMatch ( pMatch ), m_tLocator ( tLocator )
	{
	}
	float Eval ( const CVexMatch & ) const override { return m_pMatch->GetAttrFloat ( m_tLocator ); }
	int IntEval ( const CVexMatch & ) const override { return int ( m_pMatch->GetAttr ( m_tLocator ) ); }
	int64_t Int64Eval ( const CVexMatch & ) const override { return int64_t ( m_pMatch->GetAttr ( m_tLocator ) ); }
	void FixupLocator ( const IVexSchema *, const IVexSchema * ) override {}
	uint64_t GetHash ( const IVexSchema &, uint64_t uPrevHash, bool & ) override { return uPrevHash; }

private:
	const CVexMatch * const & m_pMatch;
	const CVexAttrLocator m_tLocator;
};
} // namespace

void KnownValues_c::Share ( CVexQueryContext & tCtx, const CVexMatch * const & pMatch )
{
	for ( auto * pItems : { &tCtx.m_dCalcFilter, &tCtx.m_dCalcSort } )
		for ( CVexQueryContext::CalcItem_t & tItem : *pItems )
		{
			// Aggregates and data behind pointers have the hash 0: each context makes its own.
			if ( !tItem.m_uHash )
				continue;
			CVexRefcountedPtr<IVexExpr> & pKnown = m_hKnown[{ tItem.m_uHash, tItem.m_eType }];
			if ( !pKnown )
				pKnown = new KnownValue_c ( pMatch, tItem.m_tLoc );
			else if ( !m_bFirst )
				tItem.m_pExpr = pKnown;
		}
	m_bFirst = false;
}
