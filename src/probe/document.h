// Documents of requests, for live indexes and for stored queries.

#pragma once

#include "index/match.h"
#include "probe/request.h"
#include "rt/live_index.h"

#include <memory>

/// A document of a request as an index takes it.
class Document_c
{
public:
	CVexMatch m_tMatch;
	RtValues_t m_tValues;
	vex::Vector_T<VecTraits_T<const char>> m_dFields;

	/// Borrows the texts of the object. It must have an id, unless it gets a number.
	[[nodiscard]] bool Fill ( const cJSON * pDoc, const CVexIndex & tIndex, CVexString & sError, int64_t iNumber = 0 );

private:
	vex::Vector_T<uint32_t> m_dRow;
	vex::Vector_T<std::unique_ptr<vex::Vector_T<uint8_t>>> m_dBlobs;

	bool SetValue ( const CVexColumnInfo & tAttr, const cJSON * pValue );
	bool AddList ( const CVexColumnInfo & tAttr, const cJSON * pValue );
};
