#include "source/spawn_source.h"

#include "base/test_folder.h"
#include "source/test_read_source.h"

#include <dlfcn.h>
#include <gtest/gtest.h>
#include <malloc.h>

TEST ( SpawnSource, SourcesGiveTheirMemoryBackOnceTheyAreRead )
{
	// an index may have hundreds, which live until it is built
	dlopen ( "libodbc.so.2", RTLD_NOW | RTLD_NODELETE ); // what it keeps for good is known by its name
	TestFolder_c tFolder;
	const std::string sText ( 1024 * 1024, ' ' );
	const std::string sFiles = tFolder.Folder () + "/";
	tFolder.Write (
		"xml", "<vexlor:docset><vexlor:document id='1'><f>a" + sText + "</f></vexlor:document></vexlor:docset>" );
	tFolder.Write ( "csv", "1,a" + sText + "\n" );
	const std::string dSections[] = {
		"type = xmlpipe2\nxmlpipe_field = f\nxmlpipe_command = cat " + sFiles + "xml",
		"type = csvpipe\ncsvpipe_field = f\ncsvpipe_command = cat " + sFiles + "csv",
		"type = odbc\nodbc_dsn = DRIVER={SQLite3};Database=:memory:\nsql_file_field = f\nsql_query = SELECT 1, '" +
			sFiles + "csv' AS f",
	};
	const auto fnInUse = []
	{
		const struct mallinfo2 tMemory = mallinfo2 ();
		return tMemory.uordblks + tMemory.hblkhd;
	};
	for ( const std::string & sSection : dSections )
	{
		size_t uBefore = 0;
		std::unique_ptr<CVexSource> dSources[2];
		for ( auto & pSource : dSources )
		{
			uBefore = fnInUse (); // the first one loads libraries
			CVexConfigParser tParser;
			pSource.reset ( SpawnSource ( *ParseSection ( tParser, sSection ), "s" ) );
			EXPECT_NE ( std::string::npos, SourceReader_c ().Read ( *pSource ).find ( "a@0." ) ) << sSection;
			pSource->SetTokenizer ( nullptr ); // an index shares them among its sources
			pSource->SetDict ( nullptr );
		}
		EXPECT_GT ( uBefore + 100 * 1024, fnInUse () ) << sSection;
	}
}
