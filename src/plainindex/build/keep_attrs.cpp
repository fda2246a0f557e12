/*
 * Takes attribute values from an older index into a new build. Load() opens that index, lets
 * SelectAttrs() settle which attributes of the new schema are kept, and then prepares the
 * conversion of rows. Values outside the rows are fetched by offset with GetMva() and GetString(),
 * which need a loaded index; offsets that lead nowhere are counted, and Reset() reports the count
 * and lets the index go.
 */
#include "plainindex/build/keep_attrs.h"

#include "base/file.h"
#include "plainindex/pool_attrs.h"
#include "plainindex/update_arena.h"

namespace
{
/// Attributes of one kind are kept or not by a rule of their own.
enum Kind_e
{
	KIND_MVA,
	KIND_STRING,
	KIND_PLAIN,
	KIND_TOTAL
};
// JSON counts as a string: naming one string attribute also drops the JSON attributes that are not
// named.
Kind_e KindOf ( EVexAttr eType )
{
	if ( vexIsMvaAttr ( eType ) )
		return KIND_MVA;
	return eType == VEX_ATTR_STRING || eType == VEX_ATTR_JSON ? KIND_STRING : KIND_PLAIN;
}

/// The build is what mends its other files.
class OldIndex_c : public CVexIndex_VLN
{
public:
	explicit OldIndex_c ( const CVexString & sPath ) : CVexIndex_VLN ( "keep-attrs", sPath.scstr () )
	{
		m_bOnlyRows = true;
	}
};
} // namespace

bool KeptAttrs_c::Load ( const CVexString & sPath, const vex::Vector_T<CVexString> & dNames, const CVexSchema & tSchema,
	CVexString & sError )
{
	auto pIndex = std::make_unique<OldIndex_c> ( sPath );
	pIndex->SetMemorySettings ( false, true, true );
	if ( !pIndex->Prealloc ( false ) )
	{
		const CVexString sReason = pIndex->GetLastError ();
		// Only a missing "vex" file means that there is no older index. If that one exists and
		// loading fails, the build stops.
		if ( !IsMissing ( pIndex->GetIndexFileName ( "vex" ) ) )
			return vexFail ( sError,
				"unable to load 'keep-attrs' index (error: '%s'); run without --keep-attrs to build it anew",
				sReason.scstr () );
		vexWarn ( "unable to load 'keep-attrs' index (error: '%s'); ignoring --keep-attrs", sReason.scstr () );
		return true;
	}
	if ( !SelectAttrs ( dNames, tSchema, pIndex->GetMatchSchema () ) )
		return true;
	pIndex->Preread ();
	m_tConversion.emplace ( pIndex->GetMatchSchema (), tSchema );
	// The index is handed over last, so after each earlier return the object still tests as false.
	// Moving the pointer leaves the index and its schema where they are.
	m_pIndex = std::move ( pIndex );
	return true;
}

bool KeptAttrs_c::SelectAttrs (
	const vex::Vector_T<CVexString> & dNames, const CVexSchema & tSchema, const CVexSchema & tOldSchema )
{
	// Any name at all limits plain attributes. If just one MVA attribute is named, other MVA and
	// plain attributes are dropped, while strings and JSON are all kept.
	bool dNamed[KIND_TOTAL] = { false, false, !dNames.IsEmpty () };
	m_tKept.Init ( tSchema.GetAttrsCount () );
	for ( const CVexString & sName : dNames )
	{
		int iAttr = tSchema.GetAttrIndex ( vexLowerColumn ( sName.View () ).scstr () );
		if ( iAttr < 0 )
		{
			vexWarn ( "no attribute found '%s'; ignoring --keep-attrs", sName.scstr () );
			return false;
		}
		m_tKept.SetBit ( iAttr );
		dNamed[KindOf ( tSchema.GetAttr ( iAttr ).m_eAttrType )] = true;
	}

	// This must run before the next loop: until then the bits of m_tKept stand for the names
	// given, even where the older index has no equal attribute.
	for ( int i = 0; i < tOldSchema.GetAttrsCount (); i++ )
	{
		const CVexColumnInfo & tOld = tOldSchema.GetAttr ( i );
		if ( tOld.m_eAttrType == VEX_ATTR_TOKENCOUNT || RowConversion_c::FindSame ( tOld, tSchema ) )
			continue;
		const int iAttr = tSchema.GetAttrIndex ( tOld.m_sName.cstr () );
		// Values are missed if their whole kind was to be kept, or if the attribute was named but
		// has another type or size now. A column left out by the choice of names goes without a
		// warning.
		if ( !dNamed[KindOf ( tOld.m_eAttrType )] || ( iAttr >= 0 && IsKept ( iAttr ) ) )
			vexWarn ( "column '%s' (%s, %d bits) is gone; --keep-attrs drops its values", tOld.m_sName.scstr (),
				vexTypeName ( tOld.m_eAttrType ), tOld.m_tLocator.m_iBitCount );
	}

	m_dPlainAttrs.Reset ();
	for ( int i = 0; i < tSchema.GetAttrsCount (); i++ )
	{
		const CVexColumnInfo & tAttr = tSchema.GetAttr ( i );
		if ( tAttr.m_eAttrType == VEX_ATTR_TOKENCOUNT )
			continue; // the length of a text that may have changed
		const Kind_e eKind = KindOf ( tAttr.m_eAttrType );
		// Without an equal in the older index there is nothing to take, named or not. In a kind
		// with names, the bits set above decide.
		if ( !RowConversion_c::FindSame ( tAttr, tOldSchema ) )
			m_tKept.ClearBit ( i );
		else if ( !dNamed[eKind] )
			m_tKept.SetBit ( i );
		if ( eKind == KIND_PLAIN && IsKept ( i ) )
			m_dPlainAttrs.Add ( i );
	}
	return true;
}

void KeptAttrs_c::Reset ()
{
	// Only values that were asked for are counted, so this comes after the build has used them.
	if ( m_iLost )
		vexWarn ( "'keep-attrs' index is damaged (values lost: %li)", long ( m_iLost ) );
	m_iLost = 0;
	m_pIndex.reset ();
}

VecTraits_T<const uint32_t> KeptAttrs_c::GetMva ( uint64_t uDocid, uint64_t uOffset )
{
	// loading has put the lists that a server changed into the arena
	const bool bUpdated = vexIsArenaList ( uOffset, m_pIndex->IsArenaProhibited () );
	VecTraits_T<const uint32_t> dList;
	// Offset 0 stands for no value and gives an empty list without counting as a loss. The flag
	// only marks lists of the arena and is taken off to get the place there.
	if ( !uOffset || ( bUpdated ? g_tUpdateArena.GetList ( uint32_t ( uOffset & ~MVA_ARENA_FLAG ), uDocid, dList )
								: vexGetPoolList ( m_pIndex->GetMvaPool (), uOffset, dList ) ) )
		return dList;
	m_iLost++;
	return {};
}

VecTraits_T<const uint8_t> KeptAttrs_c::GetString ( uint64_t uOffset )
{
	VecTraits_T<const uint8_t> dValue;
	// As with lists, 0 is an empty value and not a lost one.
	if ( !uOffset || vexGetPoolValue ( m_pIndex->GetStringPool (), uOffset, dValue ) )
		return dValue;
	m_iLost++;
	return {};
}
