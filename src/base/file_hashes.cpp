/*
 * Takes SHA-1 digests of data in memory, of files read in chunks, and of output on its way through
 * a writer. The writer feeds each buffer to the hasher as it is flushed, and closing it turns the
 * result into a tagged entry of the collection. Entries are converted to and from lines of
 * checksum text.
 */
#include "base/file_hashes.h"

const uint8_t TaggedHash20_t::m_dZeroHash[SHA1_c::DIGEST_SIZE] = {};

/// The digest as digits, then a blank and an asterisk.
static constexpr size_t TAG_OFFSET = SHA1_c::DIGEST_SIZE * 2 + 2;

TaggedHash20_t::TaggedHash20_t ( const char * sTag, const uint8_t * pHash ) : m_sTagName ( sTag )
{
	memcpy ( m_dHash, pHash ? pHash : m_dZeroHash, sizeof ( m_dHash ) );
}

bool TaggedHash20_t::operator== ( const uint8_t * pHash ) const
{
	return !memcmp ( m_dHash, pHash, sizeof ( m_dHash ) );
}

CVexString TaggedHash20_t::ToFIPS () const
{
	if ( *this == m_dZeroHash )
		return "";
	return vexFormat ( "%s *%s\n", BinToHex ( { m_dHash, sizeof ( m_dHash ) } ).cstr (), m_sTagName.scstr () );
}

static int HexDigit ( char c )
{
	// Anything but 0-9 and a-f counts as 0, capital letters included.
	return c >= '0' && c <= '9' ? c - '0' : c >= 'a' && c <= 'f' ? c - 'a' + 10 : 0;
}

int TaggedHash20_t::FromFIPS ( const char * sFIPS )
{
	std::string_view sText ( sFIPS );
	// With 20 bytes the tag starts at 42: 40 digits and two separators, which are not checked.
	if ( sText.size () < TAG_OFFSET )
		return -1;
	for ( size_t i = 0; i < sizeof ( m_dHash ); i++ )
		m_dHash[i] = uint8_t ( HexDigit ( sText[i * 2] ) << 4 | HexDigit ( sText[i * 2 + 1] ) );
	std::string_view sTag = sText.substr ( TAG_OFFSET );
	// By now the digest has been overwritten, while the tag is still the old one.
	if ( !sTag.ends_with ( '\n' ) )
		return -1;
	m_sTagName = CVexString ( sTag.substr ( 0, sTag.size () - 1 ) );
	return int ( sTag.size () );
}

void WriterWithHash_c::Flush ()
{
	// Hashed first, while the buffer still holds the bytes.
	m_tHasher.Update ( m_pBuffer, m_iPoolUsed );
	CVexWriter::Flush ();
}

bool WriterWithHash_c::CloseFile ()
{
	// Closing comes before Final(), so that whatever it still flushes is part of the digest. The
	// flag below keeps a second call from finishing the hasher and adding an entry again.
	const bool bDone = CVexWriter::CloseFile ();
	if ( std::exchange ( m_bFinished, true ) )
		return bDone;
	uint8_t dDigest[SHA1_c::DIGEST_SIZE];
	m_tHasher.Final ( dDigest );
	if ( m_pCollection )
		m_pCollection->AppendNewHash ( m_sTagName, dDigest );
	return bDone;
}

CVexString BinToHex ( VecTraits_T<const uint8_t> dBytes )
{
	CVexString sHex ( "" );
	if ( dBytes.IsEmpty () )
		return sHex;
	char * pOut = sHex.Reserve ( int ( dBytes.GetLength () * 2 ) );
	for ( uint8_t uByte : dBytes )
	{
		*pOut++ = "0123456789abcdef"[uByte >> 4];
		*pOut++ = "0123456789abcdef"[uByte & 15];
	}
	return sHex;
}

static CVexString FinishHex ( SHA1_c & tHasher )
{
	uint8_t dDigest[SHA1_c::DIGEST_SIZE];
	tHasher.Final ( dDigest );
	return BinToHex ( { dDigest, sizeof ( dDigest ) } );
}

CVexString CalcSHA1 ( const void * pData, int64_t iLength )
{
	SHA1_c tHasher;
	tHasher.Update ( pData, iLength );
	return FinishHex ( tHasher );
}

bool CalcSHA1 ( const CVexString & sFilename, CVexString & sHex, CVexString & sError )
{
	CVexAutofile tFile;
	if ( tFile.Open ( sFilename, O_RDONLY, sError ) < 0 )
		return false;
	int64_t iLeft = tFile.GetSize ( 0, sError );
	if ( iLeft < 0 )
		return false;

	SHA1_c tHasher;
	CVexFixedVector<uint8_t> dChunk ( std::min<int64_t> ( iLeft, 262144 ) );
	// 600000 bytes go as 262144, 262144 and 75712. The size is taken once: a file that shrinks
	// meanwhile fails in Read(), and one that grows is hashed up to the old size. An empty file
	// skips the loop and gets the digest of no data.
	while ( iLeft > 0 )
	{
		int64_t iChunk = std::min ( iLeft, dChunk.GetLength () );
		if ( !tFile.Read ( dChunk.Begin (), iChunk, sError ) )
			return false;
		tHasher.Update ( dChunk.Begin (), iChunk );
		iLeft -= iChunk;
	}
	sHex = FinishHex ( tHasher );
	return true;
}
