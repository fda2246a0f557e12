// A program in examples/ that answers lines, as a real process that is asked and killed.

#pragma once

#include "base/test_folder.h"

#include <algorithm>
#include <csignal>
#include <cstdio>
#include <cstdlib>
#include <fcntl.h>
#include <string>
#include <sys/wait.h>
#include <unistd.h>
#include <utility>

class ExampleProcess_c
{
public:
	/// In the folder of the test, which has the examples. The environment is as a shell takes it before a command.
	ExampleProcess_c ( const TestFolder_c & tFolder, const std::string & sProgram, const std::string & sEnvironment )
	{
		int dIn[2], dOut[2];
		if ( pipe2 ( dIn, O_CLOEXEC ) || pipe2 ( dOut, O_CLOEXEC ) )
			abort ();
		const std::string sCommand = "exec env " + sEnvironment + " " VEX_BINARY_DIR "/" + sProgram + " examples/" +
									 sProgram + ".conf 2>" + sProgram + ".log";
		m_iPid = fork ();
		if ( !m_iPid )
		{
			dup2 ( dIn[0], STDIN_FILENO );
			dup2 ( dOut[1], STDOUT_FILENO );
			if ( !chdir ( tFolder.Folder ().c_str () ) )
				execl ( "/bin/sh", "sh", "-c", sCommand.c_str (), nullptr );
			_exit ( 127 );
		}
		close ( dIn[0] );
		close ( dOut[1] );
		m_fpIn = fdopen ( dIn[1], "w" );
		m_fpOut = fdopen ( dOut[0], "r" );
	}
	ExampleProcess_c ( const ExampleProcess_c & ) = delete;
	~ExampleProcess_c () { Stop ( 0 ); }

	pid_t GetPid () const { return m_iPid; }

	/// The answer; where it is a number of documents or queries, their lines as well.
	std::string Ask ( const std::string & sRequest )
	{
		fprintf ( m_fpIn, "%s\n", sRequest.c_str () );
		fflush ( m_fpIn );
		std::string sAnswer = ReadLine ();
		if ( sAnswer.ends_with ( " found\n" ) || sAnswer.ends_with ( " match\n" ) )
			for ( int i = std::min ( atoi ( sAnswer.c_str () ), 20 ); i > 0; i-- )
				sAnswer += ReadLine ();
		return sAnswer;
	}
	/// Sends it a signal, or lets it end with its input. Returns what waitpid() says.
	int Stop ( int iSignal )
	{
		int iStatus = 0;
		if ( !m_fpIn )
			return iStatus;
		if ( iSignal )
		{
			kill ( m_iPid, iSignal );
			waitpid ( m_iPid, &iStatus, 0 );
		}
		fclose ( std::exchange ( m_fpIn, nullptr ) );
		while ( fgetc ( m_fpOut ) != EOF )
			;
		fclose ( m_fpOut );
		if ( !iSignal )
			waitpid ( m_iPid, &iStatus, 0 );
		return iStatus;
	}

private:
	pid_t m_iPid;
	FILE * m_fpIn;
	FILE * m_fpOut;

	std::string ReadLine ()
	{
		char sLine[1000];
		return fgets ( sLine, sizeof ( sLine ), m_fpOut ) ? sLine : "";
	}
};
