// For tests: judges what the tree finds in a document.

#pragma once

#include "match/test_memory_postings.h"

#include <algorithm>
#include <stdexcept>

/// What a query means for one document, straight from its words and with no thought of speed.
class PlainReader_c
{
public:
	// Places compare by position first, which ReadNear uses to find the earlier of two. m_uPos
	// holds the field as well, but never END_FLAG.
	struct Place_t
	{
		uint32_t m_uPos;
		int m_iLength;
		int m_iQueryPos;
		auto operator<=> ( const Place_t & ) const = default;
	};
	// m_bFound decides. A reading may be found with no places listed when m_bPlaces is false, and
	// one that is not found may still carry places, as after ANDNOT.
	struct Reading_t
	{
		bool m_bFound = false;
		bool m_bPlaces = true; ///< they are all that the engine finds; else it chooses among them
		std::vector<Place_t> m_dPlaces;
	};

	// Holds a reference, so the postings must outlive the reader. They should hold a single
	// document, since GetHits takes the first one of a word.
	explicit PlainReader_c ( const MemoryPostings_c & tDocument ) : m_tDocument ( tDocument ) {}

	/// Throws a domain_error for queries that depend on which of several matches the engine takes.
	Reading_t Read ( const XQNode_t & tNode ) const
	{
		// A node with one word is read as that word, whatever its operator.
		if ( tNode.m_dWords.GetLength () == 1 )
			return Read ( tNode.m_dWords[0] );
		if ( !tNode.m_dWords.IsEmpty () )
			return ReadWords ( tNode );
		// BEFORE and NEAR need to see all operands at once. The operators further down are joined
		// from the left, so (andnot a b c) is a without b, and that without c.
		if ( tNode.GetOp () == VEX_QUERY_BEFORE )
			return ReadOrder ( tNode );
		if ( tNode.GetOp () == VEX_QUERY_NEAR )
			return ReadNear ( tNode );
		Reading_t tLeft = Read ( *tNode.m_dChildren[0] );
		for ( int64_t i = 1; i < tNode.m_dChildren.GetLength (); i++ )
			tLeft = Join ( tNode, tLeft, Read ( *tNode.m_dChildren[i] ) );
		return tLeft;
	}

private:
	const MemoryPostings_c & m_tDocument;

	// An unknown word has no hits, which reads as not found.
	std::vector<uint32_t> GetHits ( const char * sWord ) const
	{
		const auto tWord = m_tDocument.m_hWords.find ( sWord );
		return tWord == m_tDocument.m_hWords.end () ? std::vector<uint32_t> () : tWord->second.begin ()->second;
	}
	// Each hit is a place of length 1. END_FLAG is taken off so that positions can be compared and
	// added; marks such as "^" or "!" play no part.
	Reading_t Read ( const XQKeyword_t & tWord ) const
	{
		Reading_t tReading;
		for ( uint32_t uHit : GetHits ( tWord.m_sWord.cstr () ) )
			tReading.m_dPlaces.push_back ( { uHit & ~HitPos::END_FLAG, 1, tWord.m_iAtomPos } );
		tReading.m_bFound = !tReading.m_dPlaces.empty ();
		return tReading;
	}

	Reading_t ReadWords ( const XQNode_t & tNode ) const
	{
		std::vector<Reading_t> dWords;
		for ( const XQKeyword_t & tWord : tNode.m_dWords )
			dWords.push_back ( Read ( tWord ) );
		switch ( tNode.GetOp () )
		{
		case VEX_QUERY_PHRASE: return ReadPhrase ( dWords );
		case VEX_QUERY_PROXIMITY:
			// (proximity/3 a b c) gives a window of 3 - 1 + 3 = 5, so the outermost words may be
			// at most 4 apart. UINT32_MAX and 0 are the neutral start for minimum and maximum. The
			// places are left open because the engine picks among the matches.
			return {
				ReachesAll ( dWords, 0, UINT32_MAX, 0, uint32_t ( dWords.size () ) - 1 + uint32_t ( tNode.m_iOpArg ) ),
				false, {} };
		default: return ReadQuorum ( tNode, dWords );
		}
	}
	static Reading_t ReadPhrase ( const std::vector<Reading_t> & dWords )
	{
		Reading_t tReading;
		uint32_t uFree = 0; // the next match may share a word with the last one
		for ( const Place_t & tFirst : dWords[0].m_dPlaces )
		{
			// With the phrase "a b a" in "a b a b a", the match at 1 sets uFree to 3, so the one
			// at 3 counts too and shares the middle word. With "a a a" in "a a a a", the match at
			// 1 rules out the one at 2.
			bool bFound = tFirst.m_uPos >= uFree;
			for ( uint32_t i = 0; i < dWords.size (); i++ )
				bFound = bFound && std::any_of ( dWords[i].m_dPlaces.begin (), dWords[i].m_dPlaces.end (),
									   [&] ( const Place_t & tPlace ) { return tPlace.m_uPos == tFirst.m_uPos + i; } );
			if ( !bFound )
				continue;
			uFree = tFirst.m_uPos + uint32_t ( dWords.size () ) - 1;
			tReading.m_dPlaces.push_back ( { tFirst.m_uPos, int ( dWords.size () ), tFirst.m_iQueryPos } );
		}
		tReading.m_bFound = !tReading.m_dPlaces.empty ();
		return tReading;
	}
	/// Whether there is a place of each word from iWord on that keeps all within less than uWindow.
	static bool ReachesAll (
		const std::vector<Reading_t> & dWords, size_t uWord, uint32_t uMin, uint32_t uMax, uint32_t uWindow )
	{
		// Tries each place of this word with those chosen so far, and goes back when the rest does
		// not fit. Being past the last word means that all have fitted.
		return uWord == dWords.size () ||
			   std::any_of ( dWords[uWord].m_dPlaces.begin (), dWords[uWord].m_dPlaces.end (),
				   [&] ( const Place_t & tPlace )
				   {
					   const uint32_t uNewMin = std::min ( uMin, tPlace.m_uPos );
					   const uint32_t uNewMax = std::max ( uMax, tPlace.m_uPos );
					   // Further words can only widen the range, so a branch that is already too
					   // wide is given up here.
					   return uNewMax - uNewMin < uWindow &&
							  ReachesAll ( dWords, uWord + 1, uNewMin, uNewMax, uWindow );
				   } );
	}
	static Reading_t ReadQuorum ( const XQNode_t & tNode, const std::vector<Reading_t> & dWords )
	{
		// a word that is repeated must be there as often
		std::map<std::string, std::pair<size_t, size_t>> hCounts; // wanted and found
		// (quorum/2 a a b) wants a twice and b once. The document "a" yields min(2, 1) = 1 and
		// fails; "a a" and "a b" both yield 2 and are found.
		Reading_t tReading;
		for ( size_t i = 0; i < dWords.size (); i++ )
		{
			auto & [uWanted, uFound] = hCounts[tNode.m_dWords[int64_t ( i )].m_sWord.cstr ()];
			// Set rather than added, because each repeat of a word reads the same hits again.
			uFound = dWords[i].m_dPlaces.size ();
			uWanted++;
			// A repeated word lists its places once for each repeat, with that repeat's own query
			// position.
			Append ( tReading.m_dPlaces, dWords[i].m_dPlaces );
		}
		size_t uFound = 0;
		for ( const auto & tWord : hCounts )
			uFound += std::min ( tWord.second.first, tWord.second.second );
		tReading.m_bFound = uFound >= size_t ( tNode.m_iOpArg );
		return tReading;
	}
	/// False when one is not found. Throws when the places of one are unknown.
	bool ReadOperands ( const XQNode_t & tNode, std::vector<Reading_t> & dOperands ) const
	{
		bool bAll = true;
		for ( const XQNode_t * pChild : tNode.m_dChildren )
		{
			dOperands.push_back ( Read ( *pChild ) );
			bAll = bAll && dOperands.back ().m_bFound;
		}
		// If an operand is missing, the answer is no wherever the others stand, so unknown places
		// matter only when all are found.
		if ( bAll )
			for ( const Reading_t & tOperand : dOperands )
				NeedPlaces ( tOperand );
		return bAll;
	}

	// What starts at one position, when operands may share it. The longest of them sets the reach.
	struct NearPlace_t
	{
		std::vector<size_t> m_dOperands; ///< that stand there
		uint32_t m_uReach = 0;			 ///< the first place that is too far away
	};
	using NearPlaces_t = std::map<uint32_t, NearPlace_t>;

	Reading_t ReadNear ( const XQNode_t & tNode ) const
	{
		std::vector<Reading_t> dOperands;
		Reading_t tReading = { false, false, {} };
		if ( !ReadOperands ( tNode, dOperands ) )
			return tReading;
		NearPlaces_t hPlaces;
		for ( size_t i = 0; i < dOperands.size (); i++ )
			for ( const Place_t & tPlace : dOperands[i].m_dPlaces )
			{
				// For near/2, a single word at 5 reaches to 5 + 1 + 2 = 8, so the next place may
				// be 7 at most.
				NearPlace_t & tThere = hPlaces[tPlace.m_uPos];
				tThere.m_dOperands.push_back ( i );
				tThere.m_uReach =
					std::max ( tThere.m_uReach, tPlace.m_uPos + uint32_t ( tPlace.m_iLength + tNode.m_iOpArg ) );
			}
		// Two operands are compared pair by pair: they must start at different positions, and the
		// later one within reach of the earlier one. A phrase of two words at 3 with near/2 lets
		// the other start up to 6.
		if ( dOperands.size () == 2 )
		{
			for ( const Place_t & a : dOperands[0].m_dPlaces )
				for ( const Place_t & b : dOperands[1].m_dPlaces )
				{
					const Place_t & tFirst = std::min ( a, b );
					const uint32_t uLast = std::max ( a.m_uPos, b.m_uPos );
					tReading.m_bFound |=
						a.m_uPos != b.m_uPos && uLast < tFirst.m_uPos + uint32_t ( tFirst.m_iLength + tNode.m_iOpArg );
				}
			return tReading;
		}
		// each run without too wide a gap
		for ( auto tFirst = hPlaces.begin (); tFirst != hPlaces.end () && !tReading.m_bFound; )
		{
			uint32_t uReach = 0;
			auto tEnd = tFirst;
			// With near/2 and words at 1, 3, 5 and 9 the reach grows to 4, 6 and 8, so the run
			// ends before 9, which begins the next one. A reach of 0 lets the first place in, so
			// each round moves on.
			while ( tEnd != hPlaces.end () && ( !uReach || tEnd->first < uReach ) )
				uReach = std::max ( uReach, ( tEnd++ )->second.m_uReach );
			// Three operands give 8 sets, and the last one, 7, has them all. The table doubles
			// with each operand, so there must be few.
			tReading.m_bFound = HavePlaces ( tFirst, tEnd, uint64_t ( 1 ) << dOperands.size () );
			tFirst = tEnd;
		}
		return tReading;
	}
	/// Whether each operand can have a place of its own. The sets of operands that have one are bits of a mask.
	static bool HavePlaces ( NearPlaces_t::iterator tFirst, NearPlaces_t::iterator tEnd, uint64_t uSets )
	{
		// dReached tells which sets of operands can be served by the places seen so far; it starts
		// with the empty set.
		std::vector<bool> dReached ( uSets );
		dReached[0] = true;
		for ( ; tFirst != tEnd; ++tFirst )
			for ( size_t uSet = uSets; uSet-- > 0; )
				for ( size_t uOperand : tFirst->second.m_dOperands )
					if ( dReached[uSet] )
						dReached[uSet | size_t ( 1 ) << uOperand] = true;
		return dReached[uSets - 1];
	}

	Reading_t ReadOrder ( const XQNode_t & tNode ) const
	{
		std::vector<Reading_t> dOperands;
		Reading_t tReading = { false, false, {} };
		if ( !ReadOperands ( tNode, dOperands ) )
			return tReading;
		// All operands must stand in the same field, and fields 0 to 7 are tried.
		for ( int iField = 0; iField < 8; iField++ )
			tReading.m_bFound = tReading.m_bFound || StandsInOrder ( dOperands, iField );
		return tReading;
	}
	/// Takes of each operand the place that ends first behind the one before.
	static bool StandsInOrder ( const std::vector<Reading_t> & dOperands, int iField )
	{
		// The earliest end leaves the most room for the operands that follow, so if this choice
		// fails, no other works. With a at 4 and b at 2 and 6, (before a b) goes on from 5 after
		// a, passes over 2 and takes 6.
		uint32_t uFrom = HitPos::Create ( iField, 0 );
		for ( const Reading_t & tOperand : dOperands )
		{
			// Still UINT32_MAX after the loop when no place of this operand fits.
			uint32_t uEnd = UINT32_MAX;
			for ( const Place_t & tPlace : tOperand.m_dPlaces )
				if ( tPlace.m_uPos >= uFrom && HitPos::GetField ( tPlace.m_uPos ) == iField )
					uEnd = std::min ( uEnd, tPlace.m_uPos + uint32_t ( tPlace.m_iLength ) );
			if ( uEnd == UINT32_MAX )
				return false;
			uFrom = uEnd;
		}
		return true;
	}

	static void Append ( std::vector<Place_t> & dPlaces, const std::vector<Place_t> & dMore )
	{
		dPlaces.insert ( dPlaces.end (), dMore.begin (), dMore.end () );
	}
	// An operand that is not found passes, as it has no places to choose from.
	static void NeedPlaces ( const Reading_t & tReading )
	{
		if ( tReading.m_bFound && !tReading.m_bPlaces )
			throw std::domain_error ( "the engine chooses the places" );
	}
	// tLeft is a copy that most cases change and return. It is the result of the operands so far.
	Reading_t Join ( const XQNode_t & tNode, Reading_t tLeft, const Reading_t & tRight ) const
	{
		const XQOperator_e eOp = tNode.GetOp ();
		const bool bBoth = tLeft.m_bFound && tRight.m_bFound;
		switch ( eOp )
		{
		// Only whether the right side is found matters, so its places may be unknown.
		case VEX_QUERY_ANDNOT: tLeft.m_bFound = tLeft.m_bFound && !tRight.m_bFound; return tLeft;
		case VEX_QUERY_NOTNEAR:
			if ( !bBoth )
				return tLeft;
			NeedPlaces ( tLeft );
			NeedPlaces ( tRight );
			std::erase_if ( tLeft.m_dPlaces,
				[&] ( const Place_t & tPlace )
				{
					// For notnear/2, a word at 5 is dropped by one of the right side at 5, 6 or 7,
					// but not by one at 4 or 8.
					const uint32_t uEnd = tPlace.m_uPos + uint32_t ( tPlace.m_iLength + tNode.m_iOpArg );
					return std::any_of ( tRight.m_dPlaces.begin (), tRight.m_dPlaces.end (),
						[&] ( const Place_t & tOther )
						{ return tOther.m_uPos >= tPlace.m_uPos && tOther.m_uPos < uEnd; } );
				} );
			tLeft.m_bFound = !tLeft.m_dPlaces.empty ();
			return tLeft;
		case VEX_QUERY_SENTENCE:
		{
			if ( !bBoth )
				return {};
			NeedPlaces ( tLeft );
			NeedPlaces ( tRight );
			const std::vector<uint32_t> dBorders = GetHits ( "\3sentence" );
			// Names a sentence by its field and the number of marks before the place: with a mark
			// at 3, places 1 and 2 are in sentence 0 and place 4 is in 1. The field is needed
			// because that number stays the same across fields without a mark in between. The
			// binary search relies on AddDoc storing marks in order.
			const auto fnSentence = [&] ( const Place_t & tPlace )
			{
				return std::make_pair ( HitPos::GetField ( tPlace.m_uPos ),
					std::lower_bound ( dBorders.begin (), dBorders.end (), tPlace.m_uPos ) - dBorders.begin () );
			};
			Reading_t tReading;
			const auto fnAdd = [&] ( const std::vector<Place_t> & dPlaces, const std::vector<Place_t> & dOthers )
			{
				for ( const Place_t & tPlace : dPlaces )
					if ( std::any_of ( dOthers.begin (), dOthers.end (),
							 [&] ( const Place_t & tOther )
							 { return fnSentence ( tOther ) == fnSentence ( tPlace ); } ) )
						tReading.m_dPlaces.push_back ( tPlace );
			};
			// Both sides keep the places that have a partner in their sentence. The list is
			// therefore not sorted by position.
			fnAdd ( tLeft.m_dPlaces, tRight.m_dPlaces );
			fnAdd ( tRight.m_dPlaces, tLeft.m_dPlaces );
			tReading.m_bFound = !tReading.m_dPlaces.empty ();
			return tReading;
		}
		default:
			if ( eOp == VEX_QUERY_AND && !bBoth )
				return {};
			if ( eOp == VEX_QUERY_MAYBE && !tLeft.m_bFound )
				return {};
			// With AND both are found by now, so a missing side can only concern the operators
			// that do without it.
			if ( !tRight.m_bFound )
				return tLeft;
			if ( !tLeft.m_bFound )
				return tRight;
			Append ( tLeft.m_dPlaces, tRight.m_dPlaces );
			// If one side's places are unknown, the joined list is incomplete as well.
			tLeft.m_bPlaces = tLeft.m_bPlaces && tRight.m_bPlaces;
			return tLeft;
		}
	}
};
