// The ids of the only documents that can match, when a query lists them.

#pragma once

#include "base/vector.h"

class CVexQuery;
class RowTable_c;
struct CVexFilterSettings;
struct CVexMultiQueryArgs;

class WantedIds_c
{
public:
	/// Both outlive the object. A tree of conditions is sound.
	WantedIds_c ( const CVexQuery & tQuery, const CVexMultiQueryArgs & tArgs );

	/// To look all of them up in the chunks of a live index is quicker than to search these. False without ids.
	bool AreFew () const;
	/// Whether a scan takes longer than to look the documents up, or finds them in another order. False without ids.
	bool AreBetterFound ( const RowTable_c & tRows ) const;
	/// Each once, in the order in which the documents come: that of a scan. But who asks for ids and nothing else gets
	/// them as he lists them, which a search shows that ends early.
	const vex::Vector_T<uint64_t> & Get ();

private:
	const CVexFilterSettings * m_pIds = nullptr; ///< the shortest list that all documents must be in
	const bool m_bReverse;
	const bool m_bAsListed;
	vex::Vector_T<uint64_t> m_dIds;

	void AddRequired ( const CVexQuery & tQuery, int iNode );
	void Add ( const CVexFilterSettings & tFilter );
	void DropRepeated ();
};
