/*
 * Compiles "from => to" lines into a trie held in one flat byte array, then looks texts up in it
 * and prints it. ParseLine checks and stores one pair at a time. Build sorts the pairs, has
 * SaveNode write the nodes depth first, and puts the replacement texts behind them. A lookup
 * starts in m_dFirst, goes on through GetNext and ends in GetMapping. Nodes are known by their
 * offsets in m_dData, which stay valid when the array moves as it grows.
 */
#include "text/exceptions_trie.h"

#include "base/utf8_text.h"
#include "base/writer.h"

#include <algorithm>
#include <numeric>
#include <string>
#include <vector>

// In bytes, after folding and without the closing zero, so a part of exactly 130 passes. It also
// limits the recursion of SaveNode and Export to 131 levels.
static constexpr int MAX_PART = 130;

int ExceptionsTrie_c::GetInt ( int iOffset ) const
{
	int iValue;
	// Nodes take 5 bytes plus 5 for each child, so an integer may start at an odd offset; memcpy
	// reads it without needing alignment.
	memcpy ( &iValue, &m_dData[iOffset], sizeof ( iValue ) );
	return iValue;
}

void ExceptionsTrie_c::SetInt ( int iOffset, int iValue )
{
	memcpy ( &m_dData[iOffset], &iValue, sizeof ( iValue ) );
}

int ExceptionsTrie_c::GetNext ( int iNode, uint8_t uByte ) const
{
	int iChildren = m_dData[iNode + 4];
	const uint8_t * pBytes = &m_dData[iNode + 5];
	for ( int i = 0; i < iChildren; i++ )
		if ( pBytes[i] == uByte )
			return GetInt ( iNode + 5 + iChildren + i * 4 );
	return -1;
}

const uint8_t * ExceptionsTrie_c::GetMapping ( int iNode ) const
{
	int iText = GetInt ( iNode );
	// Offset 0 is the root node, where no text can start, so 0 is free to mean none.
	return iText ? &m_dData[iText] : nullptr;
}

void ExceptionsTrie_c::Export ( CVexWriter & tWriter ) const
{
	vex::Vector_T<uint8_t> dPrefix;
	Export ( tWriter, dPrefix, 0 );
}

void ExceptionsTrie_c::Export ( CVexWriter & tWriter, vex::Vector_T<uint8_t> & dPrefix, int iNode ) const
{
	if ( const uint8_t * sTo = GetMapping ( iNode ) )
	{
		const std::string sFrom ( dPrefix.begin (), dPrefix.end () );
		tWriter.PutString ( vexFormat ( "%s => %s\n", sFrom.c_str (), reinterpret_cast<const char *> ( sTo ) ) );
	}
	int iChildren = m_dData[iNode + 4];
	for ( int i = 0; i < iChildren; i++ )
	{
		dPrefix.Add ( m_dData[iNode + 5 + i] );
		Export ( tWriter, dPrefix, GetInt ( iNode + 5 + iChildren + i * 4 ) );
		dPrefix.Pop ();
	}
}

/// Drops white space at both ends and leaves one blank for every run inside.
static void FoldSpace ( char * sText )
{
	// Works in place: pOut moves at most as fast as p, so it overwrites nothing still to be read.
	char * pOut = sText;
	for ( const char * p = sText; *p; p++ )
		if ( !vexIsSpace ( *p ) )
			*pOut++ = *p;
		else if ( pOut > sText && pOut[-1] != ' ' )
			*pOut++ = ' ';
	if ( pOut > sText && pOut[-1] == ' ' )
		pOut--;
	*pOut = '\0';
}

bool ExceptionsTrieGen_c::ParseLine ( char * sLine, CVexString & sError )
{
	// The first arrow splits the line; a later one stays in the map-to part.
	char * sTo = strstr ( sLine, "=>" );
	if ( !sTo )
		return vexFail ( sError, "mapping token (=>) not found" );
	*sTo = '\0';
	sTo += 2;
	FoldSpace ( sLine );
	FoldSpace ( sTo );
	if ( !*sLine )
		return vexFail ( sError, "empty map-from part" );
	if ( !*sTo )
		return vexFail ( sError, "empty map-to part" );
	if ( strlen ( sLine ) > MAX_PART )
		return vexFail ( sError, "map-from part too long" );
	if ( strlen ( sTo ) > MAX_PART )
		return vexFail ( sError, "map-to part too long" );
	// Compared after folding, so "a  b" and "a b" are duplicates. SaveNode relies on this: at most
	// one mapping may end at a node.
	if ( m_tFrom.Find ( sLine ) >= 0 )
		return vexFail ( sError, "duplicate map-from part" );
	// Both lists grow together, since a mapping is one index into the two of them.
	m_tFrom.Add ( sLine );
	m_dTo.Add ( sTo );
	return true;
}

int ExceptionsTrieGen_c::SaveNode (
	ExceptionsTrie_c & tTrie, std::span<const int> dMappings, int iDepth, vex::Vector_T<uint8_t> & dTexts ) const
{
	const auto fnByte = [&] ( int iMapping ) { return uint8_t ( m_tFrom[iMapping].cstr ()[iDepth] ); };
	const int iNode = int ( tTrie.m_dData.GetLength () );
	// An offset within dTexts, where 0 is valid, so none is -1 until Build converts it.
	int iText = -1;
	// the text that ends here comes first
	if ( !fnByte ( dMappings[0] ) )
	{
		const CVexString & sTo = m_dTo[dMappings[0]];
		iText = int ( dTexts.GetLength () );
		dTexts.Append ( { reinterpret_cast<const uint8_t *> ( sTo.cstr () ), sTo.Length () + 1 } );
		dMappings = dMappings.subspan ( 1 );
	}

	int iChildren = 0;
	for ( size_t i = 0; i < dMappings.size (); i++ )
		iChildren += !i || fnByte ( dMappings[i] ) != fnByte ( dMappings[i - 1] );
	// The whole node is reserved before any child is written, which keeps it in one piece; the
	// child offsets are filled in as the recursion returns them.
	tTrie.m_dData.AddN ( 5 + iChildren * 5 );
	tTrie.SetInt ( iNode, iText );
	tTrie.m_dData[iNode + 4] = uint8_t ( iChildren );
	for ( int i = 0; i < iChildren; i++ )
	{
		const uint8_t uByte = fnByte ( dMappings[0] );
		size_t uEnd = 1;
		while ( uEnd < dMappings.size () && fnByte ( dMappings[uEnd] ) == uByte )
			uEnd++;
		tTrie.m_dData[iNode + 5 + i] = uByte;
		const int iChild = SaveNode ( tTrie, dMappings.first ( uEnd ), iDepth + 1, dTexts );
		tTrie.SetInt ( iNode + 5 + iChildren + i * 4, iChild );
		dMappings = dMappings.subspan ( uEnd );
	}
	return iNode;
}

std::unique_ptr<ExceptionsTrie_c> ExceptionsTrieGen_c::Build ()
{
	if ( m_dTo.IsEmpty () )
		return nullptr;

	auto pTrie = std::make_unique<ExceptionsTrie_c> ();
	pTrie->m_iCount = m_tFrom.GetLength ();
	std::vector<int> dMappings ( size_t ( pTrie->m_iCount ) );
	std::iota ( dMappings.begin (), dMappings.end (), 0 );
	// strcmp compares unsigned bytes, so shared prefixes become neighbours and a text comes before
	// its own extensions.
	std::sort ( dMappings.begin (), dMappings.end (),
		[this] ( int a, int b ) { return strcmp ( m_tFrom[a].cstr (), m_tFrom[b].cstr () ) < 0; } );
	vex::Vector_T<uint8_t> dTexts;
	SaveNode ( *pTrie, dMappings, 0, dTexts );
	const int iMappings = int ( pTrie->m_dData.GetLength () );
	// Nodes lie back to back, so their sizes lead from one to the next. With "ab => x" and "ac =>
	// yz" they start at 0, 10, 25 and 30 and end at 35; text offsets 0 and 2 become 35 and 37.
	for ( int iNode = 0; iNode < iMappings; iNode += 5 + 5 * pTrie->m_dData[iNode + 4] )
	{
		int iText = pTrie->GetInt ( iNode );
		pTrie->SetInt ( iNode, iText < 0 ? 0 : iText + iMappings );
	}
	pTrie->m_dData.Append ( dTexts );

	for ( int i = 0; i < 256; i++ )
		pTrie->m_dFirst[i] = pTrie->GetNext ( 0, uint8_t ( i ) );
	*this = ExceptionsTrieGen_c ();
	return pTrie;
}
