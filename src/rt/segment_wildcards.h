// The words of a segment that a wildcard stands for. Only for dict=keywords.

#pragma once

#include "rt/segment_codecs.h"

#include <functional>

/// The word stays valid for the call.
using WordFound_fn = std::function<void ( const RtWord_t & )>;
/// Asked now and then: true when the rest of the words isn't wanted.
using MustEnd_fn = std::function<bool ()>;

/// Words that begin with the prefix and match the pattern, in their order. The prefix may begin with the mark of exact
/// forms, which the pattern does not have.
void vexFindPrefixedWords ( const RtStreams_t & tStreams, int iCheckpointStep, std::string_view sPrefix,
	const char * sWildcard, const WordFound_fn & fnFound, const MustEnd_fn & fnMustEnd = nullptr );

/// Words that match the pattern; the infix is a part of it without wildcards. Of an index with exact forms only those
/// count.
void vexFindInfixedWords ( const RtStreams_t & tStreams, int iCheckpointStep, std::string_view sInfix,
	const char * sWildcard, bool bHasExactForms, bool bUtf8, const WordFound_fn & fnFound,
	const MustEnd_fn & fnMustEnd = nullptr );
