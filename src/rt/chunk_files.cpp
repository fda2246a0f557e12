#include "rt/chunk_files.h"

#include "base/file.h"
#include "base/file_switch.h"
#include "base/locks.h"
#include "base/utf8_text.h"
#include "base/writer.h"
#include "plainindex/index_files.h"
#include "plainindex/index_header.h"

#include <algorithm>
#include <array>
#include <cerrno>
#include <chrono>
#include <cstdlib>
#include <filesystem>
#include <map>
#include <span>
#include <string>
#include <unistd.h>
#include <vector>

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

bool vexIsOtherIndex ( const CVexString & sPath )
{
	for ( const char * sExt : { "meta", "lock", "vxl", "tmp.vxl" } )
		if ( !IsMissing ( vexFormat ( "%s.%s", sPath.scstr (), sExt ) ) )
			return true;
	return false;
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

bool ChunkFiles_c::Sync ( CVexString & sError ) const
{
	for ( const char * sExt : GetExts () )
		if ( IsExpected ( sExt, Path ( sExt + 1 ) ) && !FileSwitch_c::SyncFile ( Path ( sExt + 1 ), sError ) )
			return false;
	return true;
}

void ChunkFiles_c::Delete ( FileSwitch_c & tSwitch ) const
{
	for ( const char * sExt : GetExts () )
		tSwitch.Delete ( Path ( sExt + 1 ) );
}

void ChunkFiles_c::Move ( const ChunkFiles_c & tTo, FileSwitch_c & tSwitch ) const
{
	for ( const char * sExt : GetExts () )
	{
		const CVexString sFrom = Path ( sExt + 1 );
		const CVexString sTo = tTo.Path ( sExt + 1 );
		std::error_code tCode;
		if ( !IsExpected ( sExt, sFrom ) )
			tSwitch.Delete ( sTo );
		// one that did not change may be a link to its place, and lead nowhere once it is there
		else if ( !std::filesystem::equivalent ( sFrom.scstr (), sTo.scstr (), tCode ) )
			tSwitch.Move ( sFrom, sTo, true );
	}
}

bool ChunkFiles_c::Link ( const ChunkFiles_c & tTo, CVexString & sError ) const
{
	for ( const char * sExt : GetExts () )
	{
		const CVexString sFrom = Path ( sExt + 1 );
		const CVexString sTo = tTo.Path ( sExt + 1 );
		if ( !::link ( sFrom.scstr (), sTo.scstr () ) || ( errno == ENOENT && !strcmp ( sExt, ".mvp" ) ) )
			continue;
		// most systems give files of other users no second name
		if ( errno != EPERM || ::symlink ( std::filesystem::absolute ( sFrom.scstr () ).c_str (), sTo.scstr () ) )
			return vexFail ( sError, "link to %s failed: %s", sFrom.scstr (), strerrorm ( errno ) );
	}
	return true;
}

static std::vector<std::string> ListNames ( const std::string & sFolder )
{
	std::vector<std::string> dNames;
	std::error_code tCode;
	for ( const auto & tEntry : std::filesystem::directory_iterator ( sFolder, tCode ) )
		dNames.push_back ( tEntry.path ().filename () );
	return dNames;
}

/// The names that leftovers of any chunk may have. Thousands of live indexes can lie in one folder and open one after
/// the other, so it is read anew only once it has changed.
static std::vector<std::string> ListLeftovers ( const std::string & sFolder )
{
	using Time_t = std::filesystem::file_time_type;
	struct Listing_t
	{
		Time_t m_tmChanged = Time_t::min ();
		std::vector<std::string> m_dNames;
	};
	static CVexMutex tLock;
	static std::map<std::string, Listing_t> hListings;
	const CVexScopedLock<CVexMutex> tScope ( tLock );
	Listing_t & tListing = hListings[sFolder];
	std::error_code tCode;
	const Time_t tmChanged = std::filesystem::last_write_time ( sFolder, tCode );
	if ( !tCode && tmChanged == tListing.m_tmChanged )
		return tListing.m_dNames;
	// another change right behind the last one may get the same time
	const bool bSettled = Time_t::clock::now () - tmChanged > std::chrono::seconds ( 1 );
	tListing = { bSettled ? tmChanged : Time_t::min (), ListNames ( sFolder ) };
	std::erase_if ( tListing.m_dNames,
		[] ( const std::string & sName )
		{
			return std::ranges::none_of ( std::array{ ".tmp", ".copy", ".attach", ".vxl" },
				[&] ( const char * sPart ) { return sName.find ( sPart ) != std::string::npos; } );
		} );
	return tListing.m_dNames;
}

/// Calls back for all files of a list whose names begin with the path and a dot, with the rest of the name and the
/// whole file.
template <typename FN>
static void ForFilesBeside (
	const CVexString & sPath, std::vector<std::string> ( *fnList ) ( const std::string & ), FN fnFile )
{
	const std::filesystem::path tPath ( sPath.scstr () );
	const std::filesystem::path tFolder = tPath.has_parent_path () ? tPath.parent_path () : ".";
	const std::string sStart = tPath.filename ().string () + ".";
	for ( const std::string & sName : fnList ( tFolder ) )
		if ( sName.starts_with ( sStart ) )
			fnFile ( std::string_view ( sName ).substr ( sStart.size () ), ( tFolder / sName ).c_str () );
}

/// Deletes those whose names go on as the caller says.
template <typename FN>
static void RemoveBeside (
	const CVexString & sPath, std::vector<std::string> ( *fnList ) ( const std::string & ), FN fnGoes )
{
	ForFilesBeside ( sPath, fnList,
		[&] ( std::string_view sRest, const char * sFile )
		{
			if ( fnGoes ( sRest ) )
				::unlink ( sFile );
		} );
}

/// The first part of such a name, and the rest behind its dot.
static std::pair<std::string_view, std::string_view> SplitName ( std::string_view sName )
{
	const size_t uDot = sName.find ( '.' );
	return { sName.substr ( 0, uDot ), uDot == std::string_view::npos ? "" : sName.substr ( uDot + 1 ) };
}

/// The number of a chunk, or -1: "01" is none.
static int ParseNumber ( std::string_view sNumber )
{
	const int iChunk = atoi ( std::string ( sNumber ).c_str () );
	return std::to_string ( iChunk ) == sNumber ? iChunk : -1;
}

int vexFindLastChunk ( const CVexString & sIndex )
{
	constexpr int MAX_CHUNK = 999; // few indexes ever get there, but many lie beside one of their year, as "news.2024"
	int iLast = -1;
	ForFilesBeside ( sIndex, ListNames,
		[&] ( std::string_view sRest, const char * )
		{
			const auto [sNumber, sFile] = SplitName ( sRest );
			const int iChunk = ParseNumber ( sNumber );
			if ( sFile == "vex" && iChunk > iLast && iChunk <= MAX_CHUNK &&
				 !vexIsOtherIndex ( vexFormat ( "%s.%d", sIndex.scstr (), iChunk ) ) )
				iLast = iChunk;
		} );
	return iLast;
}

/// The copies of attached files once had a name of their own.
static bool IsCopy ( std::string_view sKind )
{
	return sKind == "copy" || sKind == "attach";
}

void ChunkFiles_c::Remove () const
{
	// "shop.1.5" is no file of the chunk "shop.1"
	RemoveBeside ( m_sBase, ListNames,
		[] ( std::string_view sRest )
		{
			const std::string_view sKind = SplitName ( sRest ).first;
			const auto tExts = GetExts ();
			return sKind == "switch" || sKind == "tmp" || IsCopy ( sKind ) ||
				   std::any_of (
					   tExts.begin (), tExts.end (), [=] ( const char * sExt ) { return sKind == sExt + 1; } );
		} );
}

void vexRemoveChunkLeftovers ( const CVexString & sIndex, VecTraits_T<const int> dChunks )
{
	const int iLast = dChunks.IsEmpty () ? -1 : dChunks.Last ();
	RemoveBeside ( sIndex, ListLeftovers,
		[=] ( std::string_view sRest )
		{
			const auto [sNumber, sFile] = SplitName ( sRest );
			const std::string_view sKind = SplitName ( sFile ).first;
			const int iChunk = ParseNumber ( sNumber );
			if ( iChunk < 0 || iChunk > iLast + 1 )
				return false;
			const bool bListed = dChunks.Contains ( iChunk );
			if ( sFile == "vxl" )
				return bListed; // from a start that locked it
			return ( IsCopy ( sKind ) || ( sKind == "tmp" && iChunk <= iLast ) ) &&
				   ( bListed || !vexIsOtherIndex ( vexFormat ( "%s.%d", sIndex.scstr (), iChunk ) ) );
		} );
}
