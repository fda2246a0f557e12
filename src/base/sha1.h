// SHA-1, for telling files apart. It is no protection against forgery.

#pragma once

#include <cstddef>
#include <cstdint>

class SHA1_c
{
public:
	static constexpr int DIGEST_SIZE = 20;

	SHA1_c () { Init (); }
	void Init ();
	void Update ( const void * pData, size_t uLength );
	/// Call Init() before the next use.
	void Final ( uint8_t ( &dDigest )[DIGEST_SIZE] );

private:
	static constexpr size_t BLOCK_SIZE = 64;

	uint32_t m_dState[5];
	uint64_t m_uBytes;
	uint8_t m_dBlock[BLOCK_SIZE]; ///< the bytes of an unfinished block

	void Transform ( const uint8_t * pBlock );
};
