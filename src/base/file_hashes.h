// Fingerprints of files, taken while they are written or later. Their text form is that of the common checksum tools.

#pragma once

#include "base/sha1.h"
#include "base/writer.h"

struct TaggedHash20_t
{
	static const uint8_t m_dZeroHash[SHA1_c::DIGEST_SIZE]; ///< stands for a missing digest

	CVexString m_sTagName;
	uint8_t m_dHash[SHA1_c::DIGEST_SIZE];

	TaggedHash20_t ( const char * sTag = nullptr, const uint8_t * pHash = m_dZeroHash );
	bool operator== ( const uint8_t * pHash ) const;

	/// "DIGEST *TAG\n"; empty for a missing digest.
	CVexString ToFIPS () const;
	/// Returns the length of the tag and its line feed, -1 for a text that does not end in one.
	int FromFIPS ( const char * sFIPS );
};

class HashCollection_c : public vex::Vector_T<TaggedHash20_t>
{
public:
	void AppendNewHash ( const char * sTag, const uint8_t * pHash ) { Add ( TaggedHash20_t ( sTag, pHash ) ); }
};

/// Files the digest of all that it writes. Don't seek back to what has left the buffer.
class WriterWithHash_c : public CVexWriter
{
public:
	/// Neither the tag nor the collection, which may be null, is copied.
	WriterWithHash_c ( const char * sTagName, HashCollection_c * pCollection )
		: m_sTagName ( sTagName ), m_pCollection ( pCollection )
	{
	}
	void Flush () override;
	/// Only this adds the digest to the collection.
	[[nodiscard]] bool CloseFile ();

private:
	const char * m_sTagName;
	HashCollection_c * m_pCollection;
	SHA1_c m_tHasher;
	bool m_bFinished = false;
};

/// Two lower-case digits for each byte.
CVexString BinToHex ( VecTraits_T<const uint8_t> dBytes );
CVexString CalcSHA1 ( const void * pData, int64_t iLength );
[[nodiscard]] bool CalcSHA1 ( const CVexString & sFilename, CVexString & sHex, CVexString & sError );
