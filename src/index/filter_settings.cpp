/*
 * Compares and hashes conditions, and checks a filter tree before others follow it. Comparison and
 * hash both branch on the type, so leftovers in the fields of other types don't count. The hash
 * leaves out the column name, so conditions on different columns can share one. The tree check
 * keeps its own list of items to visit instead of recursing, so a deep tree can't exhaust the
 * stack during the check.
 */
#include "index/filter_settings.h"

#include "base/checksum.h"
#include "base/format.h"
#include "base/threads.h"

// Hashes the bytes as they lie in memory, so T must have no padding.
template <typename T> static uint64_t HashOf ( const T & tValue, uint64_t uPrev )
{
	return vexFNV64 ( &tValue, sizeof ( tValue ), uPrev );
}

bool CVexFilterSettings::operator== ( const CVexFilterSettings & rhs ) const
{
	if ( m_sAttrName != rhs.m_sAttrName || m_bExclude != rhs.m_bExclude || m_eType != rhs.m_eType ||
		 m_eMvaFunc != rhs.m_eMvaFunc || GetBounds () != rhs.GetBounds () )
		return false;
	// Lengths are compared first, because std::equal() reads as many items from dB as dA has.
	const auto fnSameList = [] ( const auto & dA, const auto & dB )
	{ return dA.GetLength () == dB.GetLength () && std::equal ( dA.begin (), dA.end (), dB.begin () ); };
	switch ( m_eType )
	{
	case FILTER_INTVALUES: return fnSameList ( m_dValues, rhs.m_dValues );
	case FILTER_INTRANGE: return m_iMinValue == rhs.m_iMinValue && m_iMaxValue == rhs.m_iMaxValue;
	case FILTER_FLOATRANGE: return m_fMinValue == rhs.m_fMinValue && m_fMaxValue == rhs.m_fMaxValue;
	case FILTER_STRING:
	case FILTER_USERVAR:
	case FILTER_STRINGLIST: return fnSameList ( m_dStrings, rhs.m_dStrings );
	default: return false;
	}
}

uint64_t CVexFilterSettings::GetHash () const
{
	uint64_t uHash = HashOf ( m_bExclude, HashOf ( m_eType, VEX_FNV64_SEED ) );
	switch ( m_eType )
	{
	case FILTER_INTVALUES:
		// The count goes in ahead of the values and so marks where they end.
		uHash = HashOf ( int ( GetValues ().GetLength () ), uHash );
		uHash = vexFNV64 ( GetValues ().Begin (), GetValues ().GetLengthBytes (), uHash );
		break;
	case FILTER_INTRANGE: uHash = HashOf ( m_iMaxValue, HashOf ( m_iMinValue, uHash ) ); break;
	case FILTER_FLOATRANGE: uHash = HashOf ( m_fMaxValue, HashOf ( m_fMinValue, uHash ) ); break;
	case FILTER_STRING:
	case FILTER_USERVAR:
	case FILTER_STRINGLIST:
		for ( const CVexString & sString : m_dStrings )
		{
			uHash = vexFNV64cont ( sString.cstr (), uHash );
			// "ab", "c" is not "a", "bc"
			if ( m_dStrings.GetLength () > 1 )
				uHash = HashOf ( sString.Length (), uHash );
		}
		break;
	case FILTER_NULL:
	case FILTER_EXPRESSION: break;
	}
	// MVA_FUNC_NONE adds nothing, and the bound flags below likewise count only when one differs
	// from its default.
	if ( m_eMvaFunc != MVA_FUNC_NONE )
		uHash = HashOf ( m_eMvaFunc, uHash );
	// these select other documents, so a cached answer must not serve for them
	return GetBounds () == CVexFilterSettings ().GetBounds () ? uHash : HashOf ( GetBounds (), uHash );
}

uint64_t FilterTreeItem_t::GetHash () const
{
	return HashOf ( m_bOr, HashOf ( m_iFilterItem, HashOf ( m_iRight, HashOf ( m_iLeft, VEX_FNV64_SEED ) ) ) );
}

bool vexIsFilterTreeSound ( const vex::Vector_T<FilterTreeItem_t> & dTree, int64_t iFilters, CVexString & sError )
{
	static constexpr int64_t STACK_PER_LEVEL = 512;
	struct Step_t
	{
		int m_iNode;
		int m_iDepth;
	};
	vex::Vector_T<Step_t> dWay;
	vex::Vector_T<bool> dReached;
	dReached.Resize ( dTree.GetLength () );
	dReached.Fill ( false );
	// The walk starts at the root, the last item. An empty tree gives -1 here and is refused as
	// malformed.
	dWay.Add ( { int ( dTree.GetLength () ) - 1, 1 } );
	int iDeepest = 0;
	while ( !dWay.IsEmpty () )
	{
		const Step_t tStep = dWay.Pop ();
		// The range tests come first, as the others index with m_iNode. Marking items as reached
		// ends the walk on a cycle: a node that is its own left child comes up again and is
		// refused.
		if ( tStep.m_iNode < 0 || tStep.m_iNode >= dTree.GetLength () ||
			 std::exchange ( dReached[tStep.m_iNode], true ) || dTree[tStep.m_iNode].m_iFilterItem >= iFilters )
			return vexFail ( sError, "malformed filter tree" );
		iDeepest = std::max ( iDeepest, tStep.m_iDepth );
		const FilterTreeItem_t & tNode = dTree[tStep.m_iNode];
		if ( tNode.m_iFilterItem >= 0 )
			continue;
		dWay.Add ( { tNode.m_iLeft, tStep.m_iDepth + 1 } );
		dWay.Add ( { tNode.m_iRight, tStep.m_iDepth + 1 } );
	}
	// What the thread uses now counts too: 100000 bytes in use and a depth of 1000 need 612000,
	// and the message then asks for 598K.
	const int64_t iNeed = vexGetStackUsed () + iDeepest * STACK_PER_LEVEL;
	return iNeed <= g_iThreadStackSize ||
		   vexFail ( sError, "filter tree too deep, not enough stack (thread_stack=%dK or higher required)",
			   int ( iNeed / 1024 + 1 ) );
}
