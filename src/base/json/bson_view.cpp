/*
 * Reads binary JSON in place: a node is a type and a pointer into a blob, and the code decodes,
 * searches or walks from there without building a tree. Free functions convert single nodes,
 * Bson_c looks up further nodes and gathers messages in m_sError, and BsonIterator_c moves a
 * cursor over children, on which ForSome() and ForEach() are built. BsonContainer_c parses a text
 * into a blob of its own, so its nodes are valid only while that blob lives. A failed lookup gives
 * a node with a null m_pValue.
 */
#include "base/json/bson_view.h"

#include "base/json/bson_reader.h"
#include "base/json/bson_to_text.h"
#include "base/json/bson_writer.h"
#include "base/json/json_parser.h"
#include "base/utilities.h"

#include <cstdarg>
#include <cstdlib>

namespace bson
{
std::pair<const uint8_t *, int> RawBlob ( const BsonNode_t & tNode )
{
	if ( !IsPODBlob ( tNode ) )
		return { nullptr, 0 };
	const uint8_t * p = tNode.m_pValue;
	// Bytes for a text, but elements for a numeric vector: [1,2] gives 2, though eight bytes
	// follow.
	int iLength = int ( vexJsonUnpackInt ( &p ) );
	return { p, iLength };
}

static bool StringToNumber ( const BsonNode_t & tNode, EVexJsonType & eType, int64_t & iValue, double & fValue )
{
	auto [pText, iLength] = RawBlob ( tNode );
	return vexJsonStringToNumber ( reinterpret_cast<const char *> ( pText ), iLength, eType, iValue, fValue );
}

int64_t Int ( const BsonNode_t & tNode )
{
	EVexJsonType eType;
	int64_t iValue;
	double fValue;
	switch ( tNode.m_eType )
	{
	case VEX_JSON_INT32: return vexJsonLoad<int32_t> ( tNode.m_pValue );
	case VEX_JSON_INT64: return vexJsonLoad<int64_t> ( tNode.m_pValue );
	// Drops the fraction and stays within the range: -1.9 gives -1, and 1e30 gives INT64_MAX.
	case VEX_JSON_DOUBLE: return vexJsonDoubleToInt ( vexJsonLoad<double> ( tNode.m_pValue ) );
	case VEX_JSON_TRUE: return 1;
	case VEX_JSON_STRING:
		if ( !StringToNumber ( tNode, eType, iValue, fValue ) )
			return 0;
		return eType == VEX_JSON_DOUBLE ? vexJsonDoubleToInt ( fValue ) : iValue;
	default: return 0;
	}
}

double Double ( const BsonNode_t & tNode )
{
	EVexJsonType eType;
	int64_t iValue;
	double fValue;
	if ( IsDouble ( tNode ) )
		return vexJsonLoad<double> ( tNode.m_pValue );
	// A text with a whole number falls through to Int(), which parses it again: '12' becomes 12
	// and then 12.0.
	if ( IsString ( tNode ) && StringToNumber ( tNode, eType, iValue, fValue ) && eType == VEX_JSON_DOUBLE )
		return fValue;
	return double ( Int ( tNode ) );
}

bool Bool ( const BsonNode_t & tNode )
{
	// Asks the double itself, as Int() would cut 0.5 down to 0 and make it false.
	if ( IsDouble ( tNode ) )
		return Double ( tNode ) != 0.0;
	return !IsString ( tNode ) && Int ( tNode ) != 0;
}

CVexString String ( const BsonNode_t & tNode )
{
	CVexString sResult ( "" );
	if ( IsString ( tNode ) )
	{
		auto [pText, iLength] = RawBlob ( tNode );
		sResult.SetBinary ( reinterpret_cast<const char *> ( pText ), iLength );
	}
	return sResult;
}

void ForSome ( const BsonNode_t & tNode, CondNamedAction_fn && fnAction )
{
	// The iterator would offer a number or a literal as its own child, so what is no container has
	// to be turned away here.
	if ( !IsAssoc ( tNode ) && ( !IsArray ( tNode ) || IsNumericVector ( tNode ) ) )
		return;
	BsonIterator_c tChild ( tNode );
	while ( tChild.GetNode ().m_pValue && fnAction ( tChild.GetName (), tChild.GetNode () ) )
		tChild.Next ();
}

void ForSome ( const BsonNode_t & tNode, CondAction_fn && fnAction )
{
	ForSome ( tNode, [&] ( const CVexString &, BsonNode_t tChild ) { return fnAction ( tChild ); } );
}

void ForEach ( const BsonNode_t & tNode, NamedAction_fn && fnAction )
{
	ForSome ( tNode,
		[&] ( const CVexString & sName, BsonNode_t tChild )
		{
			fnAction ( sName, tChild );
			return true;
		} );
}

void ForEach ( const BsonNode_t & tNode, Action_fn && fnAction )
{
	ForEach ( tNode, [&] ( const CVexString &, BsonNode_t tChild ) { fnAction ( tChild ); } );
}

static BsonNode_t FindFirst ( const uint8_t * pBlob )
{
	EVexJsonType eType = vexJsonFindFirst ( &pBlob );
	return { pBlob, eType };
}

Bson_c::Bson_c ( const VecTraits_T<uint8_t> & dBlob )
{
	// The node points into dBlob, whose bytes must outlive it.
	if ( !dBlob.IsEmpty () )
		m_tNode = FindFirst ( dBlob.Begin () );
}

/// The mask of an object's keys; its entries follow.
static const uint8_t * GetMask ( const BsonNode_t & tNode )
{
	const uint8_t * p = tNode.m_pValue;
	// A nested object has its packed size in front of the mask; the top one starts with the mask.
	if ( tNode.m_eType == VEX_JSON_OBJECT )
		vexJsonUnpackInt ( &p );
	return p;
}

bool Bson_c::IsEmpty () const
{
	// Behind the four mask bytes comes the type of the first entry, or the zero of the end mark if
	// there is none.
	if ( IsAssoc ( m_tNode ) )
		return !GetMask ( m_tNode )[4];
	return IsString ( m_tNode ) ? !RawBlob ( m_tNode ).second : !IsArray ( m_tNode ) || !CountValues ();
}

int Bson_c::CountValues () const
{
	return vexJsonFieldLength ( m_tNode.m_eType, m_tNode.m_pValue );
}

int Bson_c::StandaloneSize () const
{
	int iSize = vexJsonNodeSize ( m_tNode.m_eType, m_tNode.m_pValue );
	// Four zero bytes and a type go in front. For [1,2] as 32-bit integers, the count takes 1 byte
	// and the elements 8, so 9 + 5 = 14.
	if ( m_tNode.m_eType == VEX_JSON_END || IsArray ( m_tNode ) )
		return iSize + 5;
	// The packed size of a nested object is not copied, so it is taken off.
	if ( IsAssoc ( m_tNode ) )
		return iSize - int ( GetMask ( m_tNode ) - m_tNode.m_pValue );
	return -1;
}

// pOut must have room for StandaloneSize() bytes.
bool Bson_c::BsonToBson ( uint8_t * pOut ) const
{
	int iSize = StandaloneSize ();
	if ( iSize < 0 )
		return false;
	if ( IsAssoc ( m_tNode ) )
	{
		const uint8_t * pMask = GetMask ( m_tNode );
		// At the top, a zero mask means that a type byte follows, as written below for arrays. An
		// object with entries therefore needs a mask other than zero, whatever its keys give.
		uint32_t uMask = vexJsonRootMask ( vexJsonLoadFixed<uint32_t> ( pMask ), !IsEmpty () );
		memcpy ( pOut, pMask, iSize );
		memcpy ( pOut, &uMask, sizeof ( uMask ) );
		return true;
	}
	memset ( pOut, 0, 4 );
	pOut[4] = m_tNode.m_eType;
	if ( iSize > 5 )
		memcpy ( pOut + 5, m_tNode.m_pValue, iSize - 5 );
	return true;
}

bool Bson_c::BsonToBson ( vex::Vector_T<uint8_t> & dOut ) const
{
	int iSize = StandaloneSize ();
	if ( iSize < 0 )
		return false;
	dOut.Resize ( iSize );
	return BsonToBson ( dOut.Begin () );
}

bool Bson_c::BsonToJson ( CVexString & sOut ) const
{
	if ( !m_tNode.m_pValue )
		return false;
	JsonEscapedBuilder_c tOut;
	if ( m_tNode.m_eType == VEX_JSON_END )
		tOut += "{}";
	else
		vexJsonFieldFormat ( tOut, m_tNode.m_pValue, m_tNode.m_eType );
	tOut.MoveTo ( sOut );
	return true;
}

bool Bson_c::StrEq ( const char * sText ) const
{
	if ( !IsString ( m_tNode ) )
		return false;
	auto [pText, iLength] = RawBlob ( m_tNode );
	return std::string_view ( reinterpret_cast<const char *> ( pText ), iLength ) == sText;
}

BsonNode_t Bson_c::ChildByName ( const char * sName )
{
	if ( !IsAssoc ( m_tNode ) )
		return {};
	int iName = int ( strlen ( sName ) );
	uint32_t uMask = vexJsonKeyMask ( sName, iName );
	// The mask joins the bits of the keys, so one missing bit proves that the name is absent. The
	// bits can also be there by chance, so the entries are still searched.
	if ( ( vexJsonLoadFixed<uint32_t> ( GetMask ( m_tNode ) ) & uMask ) != uMask )
	{
		m_sError.Appendf ( "No such member %s", sName );
		return {};
	}
	BsonNode_t tChild = m_tNode;
	tChild.m_eType = vexJsonFindByKey ( m_tNode.m_eType, &tChild.m_pValue, sName, iName, uMask );
	return tChild.m_eType ? tChild : BsonNode_t ();
}

BsonNode_t Bson_c::ChildByIndex ( int iIndex )
{
	if ( !IsArray ( m_tNode ) || iIndex < 0 )
		return {};
	int iCount = CountValues ();
	if ( iIndex >= iCount )
	{
		const char * sKind = m_tNode.m_eType == VEX_JSON_STRING_VECTOR ? "string"
							 : IsNumericVector ( m_tNode )			   ? "POD"
																	   : "mixed";
		m_sError.Appendf ( "In %s vector index %d is ouf of bound (%d)", sKind, iIndex, iCount );
		return {};
	}
	BsonNode_t tChild = m_tNode;
	tChild.m_eType = vexJsonFindByIndex ( m_tNode.m_eType, &tChild.m_pValue, iIndex );
	return tChild;
}

BsonNode_t Bson_c::ChildByPath ( const char * sPath )
{
	vex::Vector_T<CVexString> dPieces;
	vexSplit ( dPieces, sPath, "." );
	// An empty path has no pieces, and the loop would otherwise leave the start node as the
	// result.
	BsonNode_t tNode = dPieces.IsEmpty () ? BsonNode_t () : m_tNode;
	for ( const CVexString & sPiece : dPieces )
	{
		vex::Vector_T<CVexString> dParts;
		vexSplit ( dParts, sPiece.scstr (), "[" );
		if ( dParts.IsEmpty () )
		{
			m_sError.Appendf ( "something wrong in parsing %s member of %s", sPiece.scstr (), sPath );
			return {};
		}
		// In "[0]" nothing precedes the bracket, and the index applies to the current node.
		// Lookups run on a temporary Bson_c, whose messages vanish with it, so m_sError gets just
		// the errors in the path's form.
		if ( !dParts[0].IsEmpty () )
			tNode = Bson_c ( tNode ).ChildByName ( dParts[0].cstr () );
		for ( int i = 1; i < dParts.GetLength () && tNode.m_pValue; i++ )
		{
			CVexString & sIndex = dParts[i];
			sIndex.Trim ();
			if ( sIndex.Begins ( "]" ) )
			{
				m_sError.Appendf ( "Can't look by empty index! %s", sIndex.scstr () );
				return {};
			}
			char * pEnd = nullptr;
			long iIndex = strtol ( sIndex.scstr (), &pEnd, 10 );
			// The split took the "[" away: of "b[2]" the part "2]" is left, and the number must
			// end right at the bracket.
			if ( *pEnd != ']' )
			{
				m_sError.Appendf ( "Can't convert index from string! %s", sIndex.scstr () );
				return {};
			}
			// A plain cast could turn a huge index into a valid one, such as 4294967296 into 0.
			// Clamped, it becomes INT_MAX, and a negative one -1; ChildByIndex() refuses both.
			tNode = Bson_c ( tNode ).ChildByIndex ( int ( std::clamp<long> ( iIndex, -1, INT_MAX ) ) );
		}
		if ( !tNode.m_pValue )
			return {};
	}
	return tNode;
}

bool Bson_c::HasAnyOf ( int iCount, ... ) const
{
	if ( !IsAssoc ( m_tNode ) )
		return false;
	bool bFound = false;
	va_list tArgs;
	va_start ( tArgs, iCount );
	for ( ; iCount > 0 && !bFound; iCount-- )
	{
		const char * sKey = va_arg ( tArgs, const char * );
		int iKey = int ( strlen ( sKey ) );
		// The search moves the pointer, so each key needs a fresh copy.
		const uint8_t * pValue = m_tNode.m_pValue;
		bFound =
			vexJsonFindByKey ( m_tNode.m_eType, &pValue, sKey, iKey, vexJsonKeyMask ( sKey, iKey ) ) != VEX_JSON_END;
	}
	va_end ( tArgs );
	return bFound;
}

double Bson_c::Double ()
{
	EVexJsonType eType;
	int64_t iValue;
	double fValue;
	// The messages don't change the result: such a text still gives 0.
	if ( IsString ( m_tNode ) && IsEmpty () )
		m_sError += "empty string passed to float conversion";
	else if ( IsString ( m_tNode ) && !StringToNumber ( m_tNode, eType, iValue, fValue ) )
		m_sError.Appendf ( "Error in conversion %s to double", String ().scstr () );
	return bson::Double ( m_tNode );
}

BsonIterator_c::BsonIterator_c ( const BsonNode_t & tContainer )
	: m_pNext ( tContainer.m_pValue ), m_eContainer ( tContainer.m_eType )
{
	// With 0 left, ReadChild() finishes before it reads through a null pointer. Objects keep their
	// -1, as they store no count and end at the end mark.
	if ( !m_pNext || !m_eContainer )
		m_iLeft = 0;
	else if ( IsAssoc ( tContainer ) )
		m_pNext = GetMask ( tContainer ) + 4;
	else if ( IsArray ( tContainer ) )
	{
		if ( !IsNumericVector ( tContainer ) )
			vexJsonUnpackInt ( &m_pNext );
		m_iLeft = int ( vexJsonUnpackInt ( &m_pNext ) );
	}
	else
		m_iLeft = 1;
	ReadChild ();
}

/// Makes the value at the cursor the current child.
bool BsonIterator_c::ReadChild ()
{
	if ( !m_iLeft )
		return Finish ();
	EVexJsonType eType = m_eContainer;
	switch ( m_eContainer )
	{
	case VEX_JSON_STRING_VECTOR: eType = VEX_JSON_STRING; break;
	case VEX_JSON_INT32_VECTOR: eType = VEX_JSON_INT32; break;
	case VEX_JSON_INT64_VECTOR: eType = VEX_JSON_INT64; break;
	case VEX_JSON_DOUBLE_VECTOR: eType = VEX_JSON_DOUBLE; break;
	case VEX_JSON_MIXED_VECTOR: eType = EVexJsonType ( *m_pNext++ ); break;
	case VEX_JSON_OBJECT:
	case VEX_JSON_ROOT:
	{
		eType = EVexJsonType ( *m_pNext++ );
		if ( !eType )
			return Finish ();
		int iKey = int ( vexJsonUnpackInt ( &m_pNext ) );
		m_sName.SetBinary ( reinterpret_cast<const char *> ( m_pNext ), iKey );
		m_pNext += iKey;
		break;
	}
	default: break;
	}
	// The cursor stays at the start of the value, where Next() needs it to skip the value by its
	// type.
	m_tNode = { m_pNext, eType };
	return true;
}

bool BsonIterator_c::Next ()
{
	if ( !m_tNode.m_pValue )
		return false;
	vexJsonSkipNode ( m_tNode.m_eType, &m_pNext );
	if ( m_iLeft > 0 )
		m_iLeft--;
	return ReadChild ();
}

bool BsonIterator_c::Finish ()
{
	m_tNode = {};
	// A count drops to 0, while an object keeps its -1; the cleared node is what makes Next()
	// return false from now on.
	m_iLeft = std::min ( m_iLeft, 0 );
	return false;
}

BsonContainer_c::BsonContainer_c ( char * sText, bool bConvertNumbers, bool bLowercaseKeys )
{
	if ( vexJsonParse ( m_dBson, sText, bConvertNumbers, bLowercaseKeys, m_sError ) )
		m_tNode = FindFirst ( m_dBson.Begin () );
}
} // namespace bson
