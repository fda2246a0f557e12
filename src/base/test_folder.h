// A folder of its own for a test, gone with the test.

#pragma once

#include "base/file_hashes.h"

#include <cstdint>
#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <iterator>
#include <string>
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
	/// Two lower-case digits for each byte.
	std::string Hex ( const std::string & sName ) const
	{
		const std::vector<uint8_t> dBytes = Read ( sName );
		return BinToHex ( { dBytes.data (), int64_t ( dBytes.size () ) } ).cstr ();
	}

	/// Puts a file where nobody can open it, not even root, though it is there.
	void Hide ( const std::string & sName ) const
	{
		std::filesystem::rename ( m_tPath / sName, m_tPath / ( sName + ".away" ) );
		std::filesystem::create_symlink ( sName, m_tPath / sName );
	}
	void Show ( const std::string & sName ) const
	{
		std::filesystem::rename ( m_tPath / ( sName + ".away" ), m_tPath / sName );
	}

	/// Runs a command of the shell in the folder; returns what system() does.
	int Shell ( const std::string & sCommand ) const
	{
		return std::system ( ( "cd '" + Folder () + "' && " + sCommand ).c_str () );
	}
	/// Makes a shared library of C code. Warnings are errors, as some of them are with newer compilers.
	[[nodiscard]] bool Compile ( const std::string & sLibrary, const std::string & sCode ) const
	{
		Write ( sLibrary + ".c", sCode );
		// into a new file, since the old one may be mapped
		return !Shell ( "rm -f " + sLibrary + " && cc -Werror -shared -fPIC -o " + sLibrary + " " + sLibrary + ".c" );
	}

private:
	std::filesystem::path m_tPath;
};
