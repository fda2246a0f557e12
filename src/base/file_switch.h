// Changes any number of files as one: after a kill or a power failure either all of them are as before or, once
// Finish() has run, all are new.
//
//   FileSwitch_c tSwitch ( "data/main" );
//   tSwitch.Move ( "data/main.tmp.vxa", "data/main.vxa" );
//   tSwitch.Delete ( "data/main.mvp" );
//   tSwitch.Move ( "data/main.tmp.vex", "data/main.vex" );
//   if ( !tSwitch.Commit ( sError ) )
//       return false; // nothing has changed
//
// The steps are written to a list beside the files, whose appearance under its name makes the change. Whoever takes the
// lock of the index next calls Finish() before he reads or writes any of its files.

#pragma once

#include "base/owned_string.h"
#include "base/vector.h"

#include <string>

class FileSwitch_c
{
public:
	/// All files that change begin with this path and a dot; the list is the path and ".switch". The caller holds the
	/// lock of these files until Commit() has returned.
	explicit FileSwitch_c ( const CVexString & sBase ) : m_sBase ( sBase ) {}

	// New files are whole and were closed without an error.
	/// A new file that has its final name already.
	void Sync ( const CVexString & sFile ) { m_dSyncs.Add ( sFile ); }
	/// Moves come after all deletions, in their order. The last one makes the change visible: its target is gone while
	/// the others are under way. Commit() gives the file to the disk first, unless the caller says that it is there.
	void Move ( const CVexString & sFrom, const CVexString & sTo, bool bSynced = false )
	{
		m_dMoves.Add ( { sFrom, sTo, bSynced } );
	}
	/// The file may be missing. Never the target of a move.
	void Delete ( const CVexString & sFile ) { m_dDeletions.Add ( sFile ); }

	/// On false nothing has changed. A change that stops halfway ends the process, and Finish() completes it.
	[[nodiscard]] bool Commit ( CVexString & sError );
	/// Gives a file to the disk at once. Commit() does so, too, but others may have to wait for it.
	[[nodiscard]] static bool SyncFile ( const CVexString & sFile, CVexString & sError );
	/// Completes what an earlier process left. Without a list there is nothing to do.
	[[nodiscard]] static bool Finish ( const CVexString & sBase, CVexString & sError );

private:
	struct Move_t
	{
		CVexString m_sFrom;
		CVexString m_sTo;
		bool m_bSynced = false;
	};

	CVexString m_sBase;
	vex::Vector_T<CVexString> m_dSyncs;
	vex::Vector_T<CVexString> m_dDeletions;
	vex::Vector_T<Move_t> m_dMoves;

	[[nodiscard]] bool SyncNewFiles ( CVexString & sError ) const;
	[[nodiscard]] bool CheckMoves ( CVexString & sError ) const;
	[[nodiscard]] bool WriteList ( CVexString & sError ) const;
	[[nodiscard]] bool ReadList ( const std::string & sList );
	[[nodiscard]] bool CarryOut ( bool & bChanged, CVexString & sError ) const;
};
