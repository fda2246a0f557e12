// PHRASE, PROXIMITY and NEAR: documents that have all operands, at places that a matcher accepts.

#pragma once

#include "match/and_words_node.h"
#include "match/collecting_node.h"
#include "match/position_matchers.h"

class ExtNWayT : public ExtCollecting_c
{
public:
	/// Takes over the operands, in the order of the query.
	ExtNWayT ( const ExtOperands_t & dOperands, const TreeArgs_t & tArgs );

protected:
	/// Joins the operands, when they are plain words; else null.
	ExtAndWords_c * m_pWords = nullptr;

	/// AND over the operands, the rarest first.
	OperandReader_c & Chain () { return m_dOperands[0]; }
	/// The next part of the current document, as matchers need it.
	VecTraits_T<const ExtHit_t> ReadHits ();

private:
	vex::Vector_T<ExtHit_t> m_dHitsRead;
};

template <typename FSM> class ExtNWay_c final : public ExtNWayT, private FSM
{
public:
	ExtNWay_c ( const ExtOperands_t & dOperands, const XQNode_t & tNode, const TreeArgs_t & tArgs )
		: ExtNWayT ( dOperands, tArgs ), FSM ( dOperands, tNode, tArgs )
	{
		if constexpr ( PHRASE )
			if ( !FSM::HasOwnPlaces () )
				m_pWords = nullptr;
	}

	void DebugDump ( int iLevel ) override { DebugDumpT ( FSM::NAME, iLevel ); }

private:
	static constexpr bool PHRASE = std::is_same_v<FSM, FSMphrase>;

	/// Leads to the next document of the chunk that has the phrase. Null for none.
	const ExtDoc_t * FindPhrase ( const ExtDoc_t * pDoc )
	{
		for ( ; pDoc && !m_tLimits.IsOverdue (); pDoc = Chain ().NextDocOfChunk () )
			if ( const auto dEnds = m_pWords->FindPhrases ( *pDoc, FSM::GetLastPlace () ); !dEnds.IsEmpty () )
			{
				FSM::TakeEnds ( pDoc->m_uDocid, dEnds, m_dFound );
				return pDoc;
			}
		return nullptr;
	}
	void FindMatches ()
	{
		FSM::Start ();
		VecTraits_T<const ExtHit_t> dHits;
		do
		{
			dHits = ReadHits ();
			FSM::TakeHits ( dHits, m_tLimits, m_dFound );
		} while ( dHits.GetLength () >= m_iMaxChunk );
	}
	bool FindNext () override
	{
		const ExtDoc_t * pDoc = Chain ().GetDoc ();
		if ( !pDoc || m_tLimits.IsOverdue () )
			return false;
		const int64_t iBefore = m_dFound.GetLength ();
		if constexpr ( PHRASE )
			if ( m_pWords && !( pDoc = FindPhrase ( pDoc ) ) )
				return true;
		if ( !PHRASE || !m_pWords )
			FindMatches ();
		if ( m_dFound.GetLength () > iBefore )
		{
			ExtDoc_t & tDoc = AddDoc ( *pDoc );
			tDoc.m_uHitlistOffset = UINT64_MAX;
			tDoc.m_uDocFields = 1u << ( HitPos::GetField ( m_dFound[iBefore].m_uHitpos ) & 31 );
		}
		Chain ().NextDoc ();
		return true;
	}
};
