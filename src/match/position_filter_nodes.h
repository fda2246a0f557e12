// Words and phrases that count only at some places of a document: at the start or end of a field, or in a zone.

#pragma once

#include "match/collecting_node.h"

#include <optional>

struct XQKeyword_t;
struct XQLimitSpec_t;

/// Whether the match begins and ends in one span of the zone, which gets its number.
bool vexIsInSpan ( ZoneChecker_i & tZones, int iZone, const ExtHit_t & tHit, int * pSpan );

/// Where in a document a match counts.
class PlaceLimits_c
{
public:
	PlaceLimits_c ( const XQLimitSpec_t & tSpec, const XQKeyword_t & tWord, const TreeArgs_t & tArgs );
	/// For a match of several words, which lies in one span of a zone.
	PlaceLimits_c ( const vex::Vector_T<int> & dZones, const TreeArgs_t & tArgs );
	static bool IsLimited ( const XQLimitSpec_t & tSpec, const XQKeyword_t & tWord );

	void Reset ( const IVexQwordSetup & tSetup );
	/// The documents must ascend.
	bool Accepts ( const ExtHit_t & tHit );
	/// Tells words with other limits apart.
	uint64_t GetHash () const { return uint64_t ( m_bFieldStart ) | uint64_t ( m_bFieldEnd ) << 1; }

private:
	const int m_iMaxPos = 0; ///< 0 for all
	const bool m_bFieldStart = false;
	const bool m_bFieldEnd = false;
	const vex::Vector_T<int> m_dZones; ///< any of them; empty for all places
	ZoneChecker_i * const m_pZones;	   ///< null when nobody knows where they lie

	/// Marks of sentences, paragraphs and zones have places of their own. A word may be the first or the last one of
	/// its field though some stand beside it.
	std::optional<OperandReader_c> m_tMarks;
	bool m_bMarks = false; ///< there are any
	uint64_t m_uMarkedDoc = 0;
	vex::Vector_T<uint32_t> m_dMarks; ///< of that document

	void ReadMarks ( uint64_t uDocid );
	const uint32_t * FindMark ( uint32_t uPlace ) const;
	// With marks, for words that are not at the edge themselves
	bool IsFirst ( const ExtHit_t & tHit );
	bool IsLast ( const ExtHit_t & tHit );
};

/// Documents that have a match where it counts.
class ExtTermPos_c final : public ExtCollecting_c
{
public:
	/// Takes over the node.
	ExtTermPos_c ( ExtNode_i * pNode, PlaceLimits_c && tLimits, const IVexQwordSetup & tSetup );

	void Reset ( const IVexQwordSetup & tSetup ) override;
	int GetDocsCount () override { return GetOperand ( 0 )->GetDocsCount (); }
	int GetHitsCount () override { return GetOperand ( 0 )->GetHitsCount (); }
	uint64_t GetWordID () const override { return GetOperand ( 0 )->GetWordID () ^ m_tPlaces.GetHash (); }
	void DebugDump ( int iLevel ) override { GetOperand ( 0 )->DebugDump ( iLevel ); }

private:
	PlaceLimits_c m_tPlaces;

	bool FindNext () override;
};

/// Documents that have both operands in one span of a zone.
class ExtAndZonespan_c final : public ExtCollecting_c
{
public:
	/// Takes over both operands.
	ExtAndZonespan_c (
		ExtNode_i * pLeft, ExtNode_i * pRight, const TreeArgs_t & tArgs, const vex::Vector_T<int> & dZones );

	void DebugDump ( int iLevel ) override { DebugDumpT ( "ExtAndZonespan:", iLevel ); }

private:
	ZoneChecker_i * m_pZoneChecker;
	const vex::Vector_T<int> m_dZones;

	bool IsSameZonespan ( const ExtHit_t & tLeft, const ExtHit_t & tRight ) const;
	bool FindNext () override;
};
