#include "rt/chunk_files.h"

#include "base/file.h"
#include "base/file_switch.h"
#include "base/utf8_text.h"
#include "base/writer.h"
#include "plainindex/index_files.h"
#include "plainindex/index_header.h"

#include <cerrno>
#include <filesystem>
#include <span>
#include <unistd.h>

/// With their dots.
static std::span<const char * const> GetExts ()
{
	const char * const * ppExts = vexGetExts ( VEX_EXT_TYPE_CUR, INDEX_FORMAT_VERSION );
	size_t uExts = 0;
	while ( ppExts[uExts] )
		uExts++;
	return { ppExts, uExts };
}

/// A missing one is an error, but for the updated lists.
static bool IsExpected ( const char * sExt, const CVexString & sPath )
{
	return strcmp ( sExt, ".mvp" ) || !IsMissing ( sPath );
}

CVexString ChunkFiles_c::Path ( const char * sExt ) const
{
	return vexFormat ( "%s.%s", m_sBase.scstr (), sExt );
}

bool ChunkFiles_c::WriteKills ( VecTraits_T<const uint64_t> dIds, CVexString & sError ) const
{
	::unlink ( Path ( "vxk" ).scstr () ); // it may be another chunk's, too
	return vexWriteIds ( Path ( "vxk" ), dIds, sError );
}

void ChunkFiles_c::Sync ( FileSwitch_c & tSwitch ) const
{
	for ( const char * sExt : GetExts () )
		if ( IsExpected ( sExt, Path ( sExt + 1 ) ) )
			tSwitch.Sync ( Path ( sExt + 1 ) );
}

void ChunkFiles_c::Delete ( FileSwitch_c & tSwitch ) const
{
	for ( const char * sExt : GetExts () )
		tSwitch.Delete ( Path ( sExt + 1 ) );
}

void ChunkFiles_c::Move ( const ChunkFiles_c & tTo, FileSwitch_c & tSwitch ) const
{
	for ( const char * sExt : GetExts () )
		if ( IsExpected ( sExt, Path ( sExt + 1 ) ) )
			tSwitch.Move ( Path ( sExt + 1 ), tTo.Path ( sExt + 1 ) );
		else
			tSwitch.Delete ( tTo.Path ( sExt + 1 ) );
}

bool ChunkFiles_c::Link ( const ChunkFiles_c & tTo, CVexString & sError ) const
{
	for ( const char * sExt : GetExts () )
		if ( ::link ( Path ( sExt + 1 ).scstr (), tTo.Path ( sExt + 1 ).scstr () ) &&
			 ( errno != ENOENT || strcmp ( sExt, ".mvp" ) ) )
			return vexFail ( sError, "link to %s failed: %s", Path ( sExt + 1 ).scstr (), strerrorm ( errno ) );
	return true;
}

void ChunkFiles_c::Remove () const
{
	const std::filesystem::path tChunk ( m_sBase.scstr () );
	const std::filesystem::path tFolder = tChunk.has_parent_path () ? tChunk.parent_path () : ".";
	std::error_code tCode;
	for ( const auto & tEntry : std::filesystem::directory_iterator ( tFolder, tCode ) )
		if ( tEntry.path ().filename ().string ().starts_with ( tChunk.filename ().string () + "." ) )
			::unlink ( tEntry.path ().c_str () );
}
