// A client library that is loaded only when it is needed, so that the program starts without it.

#pragma once

class CVexDynamicLibrary
{
public:
	explicit CVexDynamicLibrary ( const char * sPath );
	~CVexDynamicLibrary ();
	CVexDynamicLibrary ( const CVexDynamicLibrary & ) = delete;
	CVexDynamicLibrary & operator= ( const CVexDynamicLibrary & ) = delete;

	/// Looks each name up into the slot at the same place. False when the library or a symbol is missing.
	bool LoadSymbols ( const char ** ppNames, void *** pppSlots, int iCount );

private:
	bool m_bReady = false;
	void * m_pLibrary;
};
