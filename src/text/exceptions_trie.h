// Exceptions map pieces of raw text to tokens. The lines "map from => map to" are collected by the generator and
// compiled into a byte trie, which the tokenizer walks whenever a token ends.

#pragma once

#include "base/text_index.h"

#include <cstdint>
#include <memory>
#include <span>

class CVexWriter;

/// A node is the offset of its replacement (4 bytes, 0 for none), the number of its children (1 byte), their bytes in
/// ascending order, and their offsets (4 bytes each). The replacements follow the nodes, each closed by a zero byte.
class ExceptionsTrie_c
{
	friend class ExceptionsTrieGen_c;

public:
	/// The node behind the first byte of a text, or -1.
	int GetFirst ( uint8_t uByte ) const { return m_dFirst[uByte]; }
	/// The node one byte on, or -1.
	int GetNext ( int iNode, uint8_t uByte ) const;
	/// The replacement that ends at a node, or null.
	const uint8_t * GetMapping ( int iNode ) const;

	int GetCount () const { return m_iCount; }
	/// Writes every mapping as the line it came from.
	void Export ( CVexWriter & tWriter ) const;

private:
	int m_dFirst[256];
	vex::Vector_T<uint8_t> m_dData;
	int m_iCount = 0;

	int GetInt ( int iOffset ) const;
	void SetInt ( int iOffset, int iValue );
	void Export ( CVexWriter & tWriter, vex::Vector_T<uint8_t> & dPrefix, int iNode ) const;
};

class ExceptionsTrieGen_c
{
public:
	/// Changes the line while it reads it.
	[[nodiscard]] bool ParseLine ( char * sLine, CVexString & sError );
	/// Null when there is no mapping; else the generator is empty again.
	std::unique_ptr<ExceptionsTrie_c> Build ();

private:
	CVexTextIndex m_tFrom;
	vex::Vector_T<CVexString> m_dTo;

	/// Writes the node of these mappings, which are sorted and have the first iDepth bytes in common, and all below it.
	int SaveNode (
		ExceptionsTrie_c & tTrie, std::span<const int> dMappings, int iDepth, vex::Vector_T<uint8_t> & dTexts ) const;
};
