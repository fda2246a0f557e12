// Where the zones of a query lie in its documents. Spans are read from the index's markers when somebody asks for them,
// and kept until the ranker is done with the document: the parts of a query run ahead of each other.

#pragma once

#include "match/operand_reader.h"

class ZoneSpans_c
{
public:
	/// The readers find the marker words of each zone in the index.
	void Init ( const vex::Vector_T<CVexString> & dZones, const IVexQwordSetup & tSetup );
	void Reset ( const IVexQwordSetup & tSetup );
	/// Nobody will ask for documents up to this one.
	void Forget ( uint64_t uDocid );
	ZoneChecker_i::Answer_e Find ( int iZone, const ExtHit_t & tHit, int * pSpan );

private:
	struct Span_t
	{
		uint32_t m_uStart;
		uint32_t m_uEnd; ///< inclusive
	};
	struct Doc_t
	{
		uint64_t m_uDocid;
		vex::Vector_T<Span_t> m_dSpans; ///< ascending
	};
	struct Zone_t
	{
		OperandReader_c m_tStarts;
		OperandReader_c m_tEnds;
		uint64_t m_uExamined = 0; ///< the last document that is known
		std::vector<Doc_t> m_dDocs;

		Zone_t ( ExtNode_i * pStarts, ExtNode_i * pEnds ) : m_tStarts ( pStarts ), m_tEnds ( pEnds ) {}
		void Read ( uint64_t uDocid );
	};
	std::vector<Zone_t> m_dZones;

	static void PairMarkers (
		VecTraits_T<const uint32_t> dStarts, VecTraits_T<const uint32_t> dEnds, vex::Vector_T<Span_t> & dSpans );
};
