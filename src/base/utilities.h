// Small services that several folders share.

#pragma once

#include "base/owned_string.h"
#include "base/vector.h"

/// Every run of letters, digits, '-', '_' and bytes from 128 up.
void vexSplit ( vex::Vector_T<CVexString> & dOut, const char * sText );
/// Cuts at every delimiter character; pieces may be empty.
void vexSplit ( vex::Vector_T<CVexString> & dOut, const char * sText, const char * sDelimiters );
/// The hashes of such runs, ascending and unique: how the tags of a text are compared.
void vexHashTags ( std::string_view sText, vex::Vector_T<uint64_t> & dHashes );

bool vexIsChineseCode ( int iCode );
bool vexDetectChinese ( const uint8_t * pText, int iLength );

/// Shares 100 among mirrors by their speed: the timers are times, 0 for an unknown one.
void RebalanceWeights ( const CVexFixedVector<int64_t> & dTimers, CVexFixedVector<float> & dWeights );

/// One byte that long loops poll: set once the process is to end.
volatile bool & vexGetShutdown ();
int & vexGetTFO ();
/// Long loads and searches poll it: set when the process is asked to stop a query.
bool vexInterrupted ();
/// For good: the process is about to end.
void vexInterruptNow ();
