// What the probe can be asked for: one file for each family, one entry for each request.

#pragma once

#include "base/json/json_object.h"
#include "probe/engine.h"
#include "probe/request.h"

#include <span>

/// Takes every field of the request and calls Finish() before it does anything. The answer is an empty object. False
/// with the engine's own text.
using Operation_fn = bool ( * ) ( Engine_c & tEngine, Request_c & tRequest, JsonObj_c & tAnswer, CVexString & sError );

struct Operation_t
{
	const char * m_sName;
	Operation_fn m_fnRun;
};

std::span<const Operation_t> SearchOperations (); ///< searches, alone and as a batch
std::span<const Operation_t> WordOperations ();	  ///< keywords, suggestions
std::span<const Operation_t> ChangeOperations (); ///< of built indexes, and what tells their state
std::span<const Operation_t> LiveOperations ();	  ///< of live indexes, and what these share with stored queries
std::span<const Operation_t> StoredOperations (); ///< of stored queries

/// Runs what the field "do" names. The answer tells why it failed; a request without a tree came as no JSON.
JsonObj_c AnswerRequest ( Engine_c & tEngine, const JsonObj_c & tLine );
