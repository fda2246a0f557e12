// An engine for fuzz targets, which takes requests as the probe does.

#pragma once

#include "base/test_folder.h"
#include "probe/operations.h"
#include "text/charset_parser.h"

#include <cstdio>
#include <cstdlib>
#include <memory>
#include <string>

class AskedEngine_c
{
public:
	/// A live index for each name, all with these keys.
	AskedEngine_c ( std::initializer_list<const char *> dIndexes, const std::string & sKeys )
	{
		std::string sConfig;
		for ( const char * sIndex : dIndexes )
			sConfig += "index " + std::string ( sIndex ) + "\n{\ntype = rt\npath = " + m_tFolder.Folder () + "/" +
					   sIndex + "\n" + sKeys + "}\n";
		CVexString sError;
		if ( !vexInitCharsetAliasTable ( sError ) || !m_tParser.Parse ( "x.conf", sConfig.c_str () ) )
			abort ();
		m_pEngine = std::make_unique<Engine_c> ( m_tParser.m_tConfig, "x.conf" );
	}
	JsonObj_c Ask ( const JsonObj_c & tRequest )
	{
		JsonObj_c tAnswer = AnswerRequest ( *m_pEngine, tRequest );
		(void)tAnswer.AsString (); // reads all of it
		return tAnswer;
	}
	/// What must work: the operation, the index, and further fields with a comma before each.
	JsonObj_c Do ( const char * sWhat, const char * sIndex, const std::string & sMore = "" )
	{
		const std::string sRequest =
			R"({"do":")" + std::string ( sWhat ) + R"(","index":")" + sIndex + "\"" + sMore + "}";
		JsonObj_c tAnswer = Ask ( JsonObj_c ( sRequest.c_str () ) );
		if ( tAnswer.HasItem ( "error" ) )
			Fail ( sRequest + " " + tAnswer.AsString ().cstr () );
		return tAnswer;
	}
	void Close ( const char * sIndex ) { m_pEngine->Close ( sIndex ); }

	[[noreturn]] static void Fail ( const std::string & sWhat )
	{
		fprintf ( stderr, "WRONG: %s\n", sWhat.c_str () );
		abort ();
	}

private:
	const TestFolder_c m_tFolder;
	CVexConfigParser m_tParser;
	std::unique_ptr<Engine_c> m_pEngine;
};
