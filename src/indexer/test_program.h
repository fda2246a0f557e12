// Runs the real program in a fresh folder. Names in its arguments and configuration are relative to that folder.

#pragma once

#include "base/test_folder.h"
#include "index/index.h"

#include <gtest/gtest.h>
#include <memory>
#include <sys/wait.h>

struct ProgramRun_t
{
	int m_iStatus = -1; ///< 128 and the signal for a process that was killed
	std::string m_sOut;
	std::string m_sErr;
};

/// Before a command: it is the first process of a container then.
constexpr char IN_CONTAINER[] = "unshare --pid --fork --mount-proc";
inline bool MayMakeContainers ()
{
	return !std::system ( ( std::string ( IN_CONTAINER ) + " true 2>/dev/null" ).c_str () );
}

class TestProgram_c : public TestFolder_c
{
public:
	/// Writes x.conf: the index "i" with the files i.*, over the source "s" that reads the rows of s.tsv.
	void Configure ( const std::string & sSourceKeys, const std::string & sIndexKeys = "",
		const std::string & sOtherSections = "" ) const
	{
		Write ( "x.conf", "source s {\ntype = tsvpipe\ntsvpipe_command = cat s.tsv\n" + sSourceKeys +
							  "\n}\nindex i {\nsource = s\npath = i\n" + sIndexKeys + "\n}\n" + sOtherSections + "\n" );
	}

	/// With arguments as a shell takes them, behind commands that set limits.
	ProgramRun_t Run ( const std::string & sArgs, const std::string & sBefore = "" ) const
	{
		TestFolder_c tOutput;
		int iStatus = Shell ( "( " + sBefore + " " VEX_BINARY_DIR "/indexer " + sArgs + " ) >" + tOutput.Folder () +
							  "/out 2>" + tOutput.Folder () + "/err" );
		return { WIFEXITED ( iStatus ) ? WEXITSTATUS ( iStatus ) : 128 + WTERMSIG ( iStatus ),
			tOutput.ReadText ( "out" ), tOutput.ReadText ( "err" ) };
	}
	/// With x.conf, printing problems only. Returns the status in brackets, then the output. What is built must be
	/// sound.
	std::string Index ( const std::string & sArgs = "i" ) const
	{
		ProgramRun_t tRun = Run ( "--quiet --config x.conf " + sArgs );
		if ( !tRun.m_iStatus )
			for ( const auto & tEntry : std::filesystem::directory_iterator ( Folder () ) )
				if ( tEntry.path ().extension () == ".vex" && !IsSound ( tEntry.path ().stem ().string () ) )
					tRun.m_sErr += "damaged: " + tEntry.path ().string () + "\n";
		return "[" + std::to_string ( tRun.m_iStatus ) + "] " + tRun.m_sOut + tRun.m_sErr;
	}
	/// True when the index can be opened and its files agree with each other.
	bool IsSound ( const std::string & sIndex ) const
	{
		const std::unique_ptr<CVexIndex> pIndex ( vexCreateIndexPhrase ( "", Path ( sIndex ).cstr () ) );
		const std::unique_ptr<FILE, int ( * ) ( FILE * )> fpNothing ( fopen ( "/dev/null", "w" ), fclose );
		// the index may name files of words
		const std::filesystem::path tBefore = std::filesystem::current_path ();
		std::filesystem::current_path ( Folder () );
		pIndex->SetDebugCheck ();
		const bool bSound = pIndex->Prealloc ( false ) && !pIndex->DebugCheck ( fpNothing.get () );
		std::filesystem::current_path ( tBefore );
		return bSound;
	}
};

/// The index "birds" of an example configuration, for tests of the programs in examples/.
inline void BuildExample ( const TestProgram_c & tProgram, const std::string & sConfig )
{
	if ( !std::filesystem::exists ( VEX_BINARY_DIR "/search" ) )
		GTEST_SKIP () << "left out where another project takes in the engine";
	ASSERT_EQ ( 0, tProgram.Shell ( "cp -r " VEX_SOURCE_DIR "/examples . && mkdir -p build/demo build/server" ) );
	ASSERT_EQ ( 0, tProgram.Run ( "--quiet --config examples/" + sConfig + " birds" ).m_iStatus );
}
