// Small services that several folders share.

#pragma once

#include "base/owned_string.h"
#include "base/vector.h"

#include <functional>

/// Every run of the characters of configuration words.
void vexSplit ( vex::Vector_T<CVexString> & dOut, const char * sText );
/// Cuts at every delimiter character; pieces may be empty.
void vexSplit ( vex::Vector_T<CVexString> & dOut, const char * sText, const char * sDelimiters );
/// The same runs as the first form, without copies. A negative length takes the whole text.
void vexSplitApply ( const char * sText, int iLength, std::function<void ( const char *, int )> && fnApply );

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
