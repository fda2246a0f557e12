// The files of an index that is being written: they go when it does not get done, whatever ends the run.

#pragma once

#include "base/owned_string.h"
#include "base/vector.h"

class UnfinishedSet_c
{
public:
	UnfinishedSet_c () = default;
	~UnfinishedSet_c ();
	UnfinishedSet_c ( const UnfinishedSet_c & ) = delete;
	UnfinishedSet_c & operator= ( const UnfinishedSet_c & ) = delete;

	/// From now on nothing under this base path is worth keeping. Again is the same as once.
	void Begin ( const CVexString & sBase );
	/// The set is complete.
	void Finish ();

private:
	/// All names are made at the beginning: memory may run out between a complete set and its Finish().
	vex::Vector_T<CVexString> m_dFiles;
};
