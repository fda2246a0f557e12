#include "text/exceptions_trie.h"

#include "base/utf8_text.h"
#include "base/writer.h"

static constexpr int MAX_PART = 130;

int ExceptionsTrie_c::GetInt ( int iOffset ) const
{
	int iValue;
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
		tWriter.PutString ( vexFormat ( "%.*s => %s\n", int ( dPrefix.GetLength () ),
			reinterpret_cast<const char *> ( dPrefix.Begin () ), reinterpret_cast<const char *> ( sTo ) ) );
	int iChildren = m_dData[iNode + 4];
	for ( int i = 0; i < iChildren; i++ )
	{
		dPrefix.Add ( m_dData[iNode + 5 + i] );
		Export ( tWriter, dPrefix, GetInt ( iNode + 5 + iChildren + i * 4 ) );
		dPrefix.Pop ();
	}
}

struct ExceptionsTrieGen_c::ExceptionsTrieNode_c
{
	struct Entry_t
	{
		uint8_t m_uByte = 0;
		std::unique_ptr<ExceptionsTrieNode_c> m_pNode;

		bool operator<( const Entry_t & rhs ) const { return m_uByte < rhs.m_uByte; }
	};

	CVexString m_sTo;
	vex::Vector_T<Entry_t> m_dChildren;

	ExceptionsTrieNode_c & GetChild ( uint8_t uByte )
	{
		for ( Entry_t & tEntry : m_dChildren )
			if ( tEntry.m_uByte == uByte )
				return *tEntry.m_pNode;
		return *m_dChildren.Add ( { uByte, std::make_unique<ExceptionsTrieNode_c> () } ).m_pNode;
	}
	bool AddMapping ( const char * sFrom, const char * sTo )
	{
		ExceptionsTrieNode_c * pNode = this;
		for ( ; *sFrom; sFrom++ )
			pNode = &pNode->GetChild ( uint8_t ( *sFrom ) );
		if ( !pNode->m_sTo.IsEmpty () )
			return false;
		pNode->m_sTo = sTo;
		return true;
	}
};

ExceptionsTrieGen_c::ExceptionsTrieGen_c () : m_pRoot ( new ExceptionsTrieNode_c ) {}
ExceptionsTrieGen_c::~ExceptionsTrieGen_c () = default;

/// Drops white space at both ends and leaves one blank for every run inside.
static void FoldSpace ( char * sText )
{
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
	if ( !m_pRoot->AddMapping ( sLine, sTo ) )
		return vexFail ( sError, "duplicate map-from part" );
	m_iCount++;
	return true;
}

int ExceptionsTrieGen_c::SaveNode (
	ExceptionsTrie_c & tTrie, ExceptionsTrieNode_c & tNode, vex::Vector_T<uint8_t> & dTexts )
{
	int iNode = int ( tTrie.m_dData.GetLength () );
	int iText = -1;
	if ( !tNode.m_sTo.IsEmpty () )
	{
		iText = int ( dTexts.GetLength () );
		dTexts.Append ( { reinterpret_cast<const uint8_t *> ( tNode.m_sTo.cstr () ), tNode.m_sTo.Length () + 1 } );
	}

	std::sort ( tNode.m_dChildren.begin (), tNode.m_dChildren.end () );
	int iChildren = int ( tNode.m_dChildren.GetLength () );
	tTrie.m_dData.AddN ( 5 + iChildren * 5 );
	tTrie.SetInt ( iNode, iText );
	tTrie.m_dData[iNode + 4] = uint8_t ( iChildren );
	for ( int i = 0; i < iChildren; i++ )
	{
		tTrie.m_dData[iNode + 5 + i] = tNode.m_dChildren[i].m_uByte;
		int iChild = SaveNode ( tTrie, *tNode.m_dChildren[i].m_pNode, dTexts );
		tTrie.SetInt ( iNode + 5 + iChildren + i * 4, iChild );
	}
	return iNode;
}

std::unique_ptr<ExceptionsTrie_c> ExceptionsTrieGen_c::Build ()
{
	if ( m_pRoot->m_dChildren.IsEmpty () )
		return nullptr;

	auto pTrie = std::make_unique<ExceptionsTrie_c> ();
	vex::Vector_T<uint8_t> dTexts;
	SaveNode ( *pTrie, *m_pRoot, dTexts );
	pTrie->m_iCount = std::exchange ( m_iCount, 0 );
	const int iMappings = int ( pTrie->m_dData.GetLength () );
	for ( int iNode = 0; iNode < iMappings; iNode += 5 + 5 * pTrie->m_dData[iNode + 4] )
	{
		int iText = pTrie->GetInt ( iNode );
		pTrie->SetInt ( iNode, iText < 0 ? 0 : iText + iMappings );
	}
	pTrie->m_dData.Append ( dTexts );

	for ( int i = 0; i < 256; i++ )
		pTrie->m_dFirst[i] = pTrie->GetNext ( 0, uint8_t ( i ) );
	m_pRoot = std::make_unique<ExceptionsTrieNode_c> ();
	return pTrie;
}
