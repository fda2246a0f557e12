/*
 * Walks a binary JSON blob once from front to back and checks each length, count and size against
 * the bytes left before moving over them. Arrays and objects lead back to their own elements by
 * recursion, so the nesting is counted. All steps share one cursor, which only Skip() moves. A
 * step that fails sets the error text and returns false, and its callers then return at once.
 */
#include "base/json/bson_check.h"

#include "base/json/bson_format.h"

namespace
{
class BsonWalk_c
{
public:
	BsonWalk_c ( VecTraits_T<const uint8_t> dBlob, CVexString & sError )
		: m_pStart ( dBlob.begin () ), m_pData ( dBlob.begin () ), m_pEnd ( dBlob.end () ), m_sError ( sError )
	{
	}

	bool Walk ()
	{
		// Kept from before the skip, so that the word is read only after Skip() has shown that its
		// four bytes exist.
		const uint8_t * pMask = m_pData;
		if ( !Skip ( sizeof ( uint32_t ) ) )
			return false;
		// only a whole value may be empty, and have a type that ends the entries of an object
		const bool bEmpty = m_pData < m_pEnd && *m_pData == VEX_JSON_END;
		if ( vexJsonLoadFixed<uint32_t> ( pMask ) ? !WalkEntries () : bEmpty ? !Skip ( 1 ) : !WalkNode () )
			return false;
		// the text parser puts one more zero byte behind a blob
		const bool bZeroLeft = m_pEnd - m_pData == 1 && !*m_pData;
		return m_pData == m_pEnd || bZeroLeft || FailLength ( m_pData - m_pStart );
	}

private:
	static constexpr int MAX_LEVELS = 980; ///< what inserts accept; each takes some of the stack

	const uint8_t * const m_pStart;
	const uint8_t * m_pData;
	const uint8_t * const m_pEnd;
	CVexString & m_sError;
	// Arrays and objects open around the cursor. A top object with entries has no stored size and
	// is not counted.
	int m_iLevel = 0;

	bool FailLength ( int64_t iActual )
	{
		return vexFail ( m_sError, "JSON blob length mismatch (stored=%d, actual=%li)", int ( m_pEnd - m_pStart ),
			long ( iActual ) );
	}
	bool FailNesting () { return vexFail ( m_sError, "JSON blob nested arrays/objects mismatch" ); }

	bool Skip ( uint64_t uBytes )
	{
		// Compares before it moves, as a pointer far behind the end may not even be formed. In a
		// blob of 14 bytes, a length of 127 at byte 7 reports 8 + 127 = 135.
		if ( uBytes > uint64_t ( m_pEnd - m_pData ) )
			return FailLength ( m_pData - m_pStart + int64_t ( uBytes ) );
		m_pData += uBytes;
		return true;
	}
	bool GetInt ( uint32_t & uValue )
	{
		const uint8_t * pValue = m_pData;
		// The prefixes 252, 253 and 254 have 2, 3 and 4 bytes behind them, hence the 250. 255
		// stands alone, as it does in vexJsonUnpackInt(); if the two differed, that call could
		// read bytes not checked here.
		if ( !Skip ( 1 ) || ( *pValue >= 252 && *pValue != 255 && !Skip ( *pValue - 250u ) ) )
			return false;
		uValue = vexJsonUnpackInt ( &pValue );
		return true;
	}
	bool SkipString ()
	{
		uint32_t uLength;
		return GetInt ( uLength ) && Skip ( uLength );
	}
	bool SkipNumbers ( uint64_t uBytes )
	{
		uint32_t uCount;
		// Multiplied in 64 bits: 0x20000000 numbers of 8 bytes would come to 0 in 32 bits and
		// pass.
		return GetInt ( uCount ) && Skip ( uCount * uBytes );
	}

	/// A type and its value.
	bool WalkNode ()
	{
		const uint8_t * pType = m_pData;
		return Skip ( 1 ) && WalkValue ( *pType );
	}
	bool WalkEntries ()
	{
		while ( true )
		{
			const uint8_t * pType = m_pData;
			if ( !Skip ( 1 ) )
				return false;
			if ( *pType == VEX_JSON_END )
				return true;
			if ( !SkipString () || !WalkValue ( *pType ) )
				return false;
		}
	}
	bool WalkValue ( uint8_t uType )
	{
		switch ( uType )
		{
		case VEX_JSON_TRUE:
		case VEX_JSON_FALSE:
		case VEX_JSON_NULL: return true;
		case VEX_JSON_INT32: return Skip ( 4 );
		case VEX_JSON_INT64:
		case VEX_JSON_DOUBLE: return Skip ( 8 );
		case VEX_JSON_STRING: return SkipString ();
		case VEX_JSON_INT32_VECTOR: return SkipNumbers ( 4 );
		case VEX_JSON_INT64_VECTOR:
		case VEX_JSON_DOUBLE_VECTOR: return SkipNumbers ( 8 );
		case VEX_JSON_STRING_VECTOR:
		case VEX_JSON_MIXED_VECTOR:
		case VEX_JSON_OBJECT: return WalkContainer ( EVexJsonType ( uType ) );
		default: return vexFail ( m_sError, "incorrect type in JSON blob (type=%d", uType );
		}
	}
	/// Where the stored size is not that of the content, the values behind it would be lost.
	bool WalkContainer ( EVexJsonType eType )
	{
		uint32_t uSize;
		if ( !GetInt ( uSize ) )
			return false;
		const uint8_t * pContent = m_pData;
		if ( ++m_iLevel > MAX_LEVELS || uSize > uint64_t ( m_pEnd - m_pData ) )
			return FailNesting ();
		const bool bWalked =
			eType == VEX_JSON_OBJECT ? Skip ( sizeof ( uint32_t ) ) && WalkEntries () : WalkElements ( eType );
		m_iLevel--;
		// The content may run past its stored size and still lie within the blob, so the two are
		// compared afterwards.
		return bWalked && ( m_pData - pContent == int64_t ( uSize ) || FailNesting () );
	}
	bool WalkElements ( EVexJsonType eType )
	{
		uint32_t uCount;
		if ( !GetInt ( uCount ) )
			return false;
		// A huge count needs no check of its own: an element takes at least one byte, so the loop
		// ends with the blob.
		for ( ; uCount; uCount-- )
			if ( !( eType == VEX_JSON_STRING_VECTOR ? SkipString () : WalkNode () ) )
				return false;
		return true;
	}
};
} // namespace

bool vexCheckBson ( VecTraits_T<const uint8_t> dBlob, CVexString & sError )
{
	return BsonWalk_c ( dBlob, sError ).Walk ();
}
