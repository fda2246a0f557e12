// A folder of its own for a test, gone with the test.

#pragma once

#include "base/owned_string.h"

#include <cstdint>
#include <filesystem>
#include <fstream>
#include <iterator>
#include <string>
#include <sys/wait.h>
#include <vector>

class TestFolder_c
{
public:
	TestFolder_c ()
	{
		std::string sPattern = std::filesystem::temp_directory_path () / "indexer-test-XXXXXX";
		m_tPath = mkdtemp ( sPattern.data () );
	}
	~TestFolder_c () { std::filesystem::remove_all ( m_tPath ); }
	TestFolder_c ( const TestFolder_c & ) = delete;
	TestFolder_c & operator= ( const TestFolder_c & ) = delete;

	CVexString Path ( const std::string & sName ) const { return ( m_tPath / sName ).c_str (); }
	std::string Folder () const { return m_tPath; }

	void Write ( const std::string & sName, const std::string & sText ) const
	{
		std::ofstream ( m_tPath / sName, std::ios::binary ) << sText;
	}
	std::string ReadText ( const std::string & sName ) const
	{
		std::ifstream tFile ( m_tPath / sName, std::ios::binary );
		return { std::istreambuf_iterator<char> ( tFile ), {} };
	}
	std::vector<uint8_t> Read ( const std::string & sName ) const
	{
		std::string sText = ReadText ( sName );
		return { sText.begin (), sText.end () };
	}

private:
	std::filesystem::path m_tPath;
};
