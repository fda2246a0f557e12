// One attribute of an update, as the schema of an index sees it.

#pragma once

#include "index/attr_update.h"
#include "index/expression.h"
#include "index/schema.h"

#include <set>
#include <utility>

struct UpdatedAttr_t
{
	CVexAttrLocator m_tLocator;
	EVexAttr m_eColumn = VEX_ATTR_NONE; ///< none for an attribute that is passed over
	EVexAttr m_eValue = VEX_ATTR_NONE;
	CVexRefcountedPtr<IVexExpr> m_pJsonPath; ///< to the value within a JSON attribute
};

/// Finds the column of a name or of a path into JSON. Refuses unknown names and types that can't be updated.
[[nodiscard]] bool vexFindUpdatedAttr ( const CVexSchema & tSchema, const CVexString & sName, EVexAttr eValue,
	bool bIgnoreNonexistent, UpdatedAttr_t & tAttr, CVexString & sError );
/// Refuses lists for numbers and the other way round.
[[nodiscard]] bool vexCheckUpdatedType ( const UpdatedAttr_t & tAttr, const CVexString & sName, CVexString & sError );

/// Calls the function with every attribute and its value.
template <typename FN>
void ForEachUpdatedValue ( const vex::Vector_T<UpdatedAttr_t> & dAttrs, const uint32_t * pValue, FN fnDo )
{
	for ( const UpdatedAttr_t & tAttr : dAttrs )
	{
		if ( tAttr.m_eColumn != VEX_ATTR_NONE )
			fnDo ( tAttr, pValue );
		pValue += vexGetUpdateWidth ( tAttr.m_eValue, pValue );
	}
}

/// False when the stored JSON has no place for the value. Without bUpdate it only tells.
bool vexUpdateJsonValue (
	const UpdatedAttr_t & tAttr, const uint32_t * pValue, uint8_t * pPool, const uint32_t * pRow, bool bUpdate );

/// The checks of an update before anything is logged or written, over all parts of an index.
class UpdateCheck_c
{
public:
	const CVexAttrUpdate & m_tUpd;

	explicit UpdateCheck_c ( const CVexAttrUpdate & tUpd ) : m_tUpd ( tUpd ) {}
	/// Looks for the places of a document's JSON values; a strict update needs them all. bAny tells whether the
	/// document gets any value.
	[[nodiscard]] bool FindPlaces ( const vex::Vector_T<UpdatedAttr_t> & dAttrs, int iDoc, uint8_t * pPool,
		const uint32_t * pRow, bool & bAny, CVexString & sError );
	/// Behind the last document: tells of values without a place, and fails when there are no others.
	[[nodiscard]] bool Finish ( CVexString & sError, CVexString & sWarning ) const;
	/// The documents that get a value.
	int GetDocs () const { return m_iDocs; }
	/// Whether this value of the document has no place.
	bool IsRefused ( int iDoc, int iAttr ) const { return m_hRefused.count ( { iDoc, iAttr } ) > 0; }

private:
	int m_iDocs = 0;
	std::set<std::pair<int, int>> m_hRefused;
};
