// The places of one document that a query matches, for those who highlight them. Of a text, vexMarkText() tells which
// bytes that are (search/mark_text.h).

#pragma once

#include "base/vector.h"

#include <cstdint>
#include <memory>

class ExtNode_i;
class IVexQwordSetup;
struct XQNode_t;

struct VexHitMark_t
{
	uint32_t m_uPosition; ///< of the first word, from 1
	uint32_t m_uSpan;	  ///< words
};

class CVexHitMarker
{
public:
	/// The set-up knows the document alone, and has a dictionary and limits. Nobody can say where zones lie in the
	/// text, so all of it counts as inside. Null when the query can't be evaluated; without a query nothing is marked.
	static CVexHitMarker * Create ( const XQNode_t * pRoot, const IVexQwordSetup & tSetup );
	~CVexHitMarker ();

	/// Appends.
	void Mark ( vex::Vector_T<VexHitMark_t> & dMarks );

private:
	std::unique_ptr<ExtNode_i> m_pRoot;

	explicit CVexHitMarker ( ExtNode_i * pRoot );
};
