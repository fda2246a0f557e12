// Charset definitions: "0..9, A..Z->a..z, _, U+410..U+42F->U+430..U+44F, cjk".

#pragma once

#include "base/owned_string.h"
#include "text/character_table.h"

class CVexCharsetDefinitionParser
{
public:
	/// The ranges come out sorted by their first code, overlapping ones as one.
	[[nodiscard]] bool Parse ( const char * sConfig, vex::Vector_T<CVexRemapRange> & dRanges );
	/// Null when there was none.
	const char * GetLastError () const { return m_sError.cstr (); }

private:
	CVexString m_sError;
	const char * m_pCurrent = nullptr;
	int64_t m_iFirstNamed = 0; ///< the ranges of all names stand together, where the first name does
	int64_t m_iNamed = 0;

	bool Error ( const char * sMessage );
	void SkipSpaces ();
	bool IsEof () const { return !*m_pCurrent; }
	/// An error at the end of the text.
	bool CheckEof ();
	bool TakeAlias ( vex::Vector_T<CVexRemapRange> & dRanges );
	int ParseCharsetCode ();
	bool AddRange ( const CVexRemapRange & tRange, vex::Vector_T<CVexRemapRange> & dRanges );
	bool ParseRange ( int iStart, vex::Vector_T<CVexRemapRange> & dRanges );
	void SortRanges ( const vex::Vector_T<CVexRemapRange> & dRanges ) const;
};

[[nodiscard]] bool vexParseCharset ( const char * sCharset, vex::Vector_T<CVexRemapRange> & dRanges );
/// Letters that a charset folds otherwise than it says, each as a range of one, since ranges that overlap become one:
/// "a..z, b->c" leaves b as it is. Where a range has more of them, only the first.
vex::Vector_T<CVexRemapRange> vexFindMisfolded ( const char * sCharset );
/// Builds the named alphabets, and lets the process read and write numbers with a decimal point; once, before any
/// configuration is read.
[[nodiscard]] bool vexInitCharsetAliasTable ( CVexString & sError );
