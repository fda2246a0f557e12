// Writes a value with all that it holds as binary JSON, out of any kind of tree. The class of the tree derives from the
// writer and tells it about the nodes:
//
//   EVexJsonType GetType ( NODE * )		MIXED_VECTOR for every array
//   int64_t GetInt ( NODE * )				and double GetDouble ( NODE * )
//   void WriteText ( NODE * )
//   uint32_t WriteKey ( NODE * )			returns the key's mask
//   int GetCount ( NODE * )				of an array
//   NODE * GetFirst ( NODE * )				and GetNext ( NODE * ); null after the last one

#pragma once

#include "base/json/bson_writer.h"

template <typename TREE, typename NODE> class BsonTreeWriter_T : public BsonHelper
{
public:
	using BsonHelper::BsonHelper;

	/// The top object. The mask's place must be at the very beginning.
	void WriteRoot ( NODE * pObject )
	{
		uint32_t uMask = WriteEntries ( pObject );
		StoreMask ( 0, vexJsonRootMask ( uMask, Tree ().GetFirst ( pObject ) != nullptr ) );
	}
	/// Anything else, behind its type.
	void WriteNode ( NODE * pNode )
	{
		EVexJsonType eType = GetStoredType ( pNode );
		m_dBson.Add ( eType );
		WriteValue ( eType, pNode );
	}

private:
	TREE & Tree () { return static_cast<TREE &> ( *this ); }

	/// An array whose elements all have one type may have a type of its own.
	EVexJsonType GetStoredType ( NODE * pNode )
	{
		EVexJsonType eType = Tree ().GetType ( pNode );
		NODE * pElement = eType == VEX_JSON_MIXED_VECTOR ? Tree ().GetFirst ( pNode ) : nullptr;
		if ( !pElement )
			return eType;
		EVexJsonType eFirst = Tree ().GetType ( pElement );
		while ( ( pElement = Tree ().GetNext ( pElement ) ) )
			if ( Tree ().GetType ( pElement ) != eFirst )
				return VEX_JSON_MIXED_VECTOR;
		return vexJsonVectorType ( eFirst );
	}

	void WriteValue ( EVexJsonType eType, NODE * pNode )
	{
		switch ( eType )
		{
		case VEX_JSON_INT32: StoreInt ( int ( Tree ().GetInt ( pNode ) ) ); break;
		case VEX_JSON_INT64: StoreBigint ( Tree ().GetInt ( pNode ) ); break;
		case VEX_JSON_DOUBLE: StoreBigint ( std::bit_cast<int64_t> ( Tree ().GetDouble ( pNode ) ) ); break;
		case VEX_JSON_STRING: Tree ().WriteText ( pNode ); break;
		case VEX_JSON_INT32_VECTOR: WriteElements ( VEX_JSON_INT32, pNode ); break;
		case VEX_JSON_INT64_VECTOR: WriteElements ( VEX_JSON_INT64, pNode ); break;
		case VEX_JSON_DOUBLE_VECTOR: WriteElements ( VEX_JSON_DOUBLE, pNode ); break;
		case VEX_JSON_STRING_VECTOR:
		case VEX_JSON_MIXED_VECTOR:
		{
			int iSize = ReserveSize ();
			WriteElements ( eType == VEX_JSON_STRING_VECTOR ? VEX_JSON_STRING : VEX_JSON_NONE, pNode );
			PackSize ( iSize );
			break;
		}
		case VEX_JSON_OBJECT:
		{
			int iSize = ReserveSize ();
			StoreInt ( 0 );
			StoreMask ( iSize + 1, WriteEntries ( pNode ) );
			PackSize ( iSize );
			break;
		}
		default: break;
		}
	}

	/// NONE for elements that each have their type in front.
	void WriteElements ( EVexJsonType eElement, NODE * pArray )
	{
		PackInt ( Tree ().GetCount ( pArray ) );
		for ( NODE * p = Tree ().GetFirst ( pArray ); p; p = Tree ().GetNext ( p ) )
			if ( eElement == VEX_JSON_NONE )
				WriteNode ( p );
			else
				WriteValue ( eElement, p );
	}

	/// Returns the mask of the keys.
	uint32_t WriteEntries ( NODE * pObject )
	{
		uint32_t uMask = 0;
		for ( NODE * p = Tree ().GetFirst ( pObject ); p; p = Tree ().GetNext ( p ) )
		{
			EVexJsonType eType = GetStoredType ( p );
			m_dBson.Add ( eType );
			uMask |= Tree ().WriteKey ( p );
			WriteValue ( eType, p );
		}
		m_dBson.Add ( VEX_JSON_END );
		return uMask;
	}
};
