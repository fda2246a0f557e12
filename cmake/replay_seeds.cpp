// Runs a fuzz target over its stored seeds, for builds without the fuzzer.

#include <cstdint>
#include <cstdio>
#include <filesystem>
#include <fstream>
#include <iterator>
#include <string>

// Hands each entry of the directories given as arguments to the target, whole and as raw bytes,
// and ignores what it returns.
extern "C" int LLVMFuzzerTestOneInput ( const uint8_t * pData, size_t uSize );

int main ( int argc, char ** argv )
{
	int iSeeds = 0;
	for ( int i = 1; i < argc; i++ )
		for ( const auto & tEntry : std::filesystem::directory_iterator ( argv[i] ) )
		{
			std::ifstream tFile ( tEntry.path (), std::ios::binary );
			std::string sSeed{ std::istreambuf_iterator<char> ( tFile ), {} };
			LLVMFuzzerTestOneInput ( reinterpret_cast<const uint8_t *> ( sSeed.data () ), sSeed.size () );
			iSeeds++;
		}
	printf ( "replayed %d seeds\n", iSeeds );
	// Without a single seed the run fails, so an empty directory can't pass for success.
	return iSeeds ? 0 : 1;
}
