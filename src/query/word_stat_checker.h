// Tells when indexes of one search cut the query into different words: then their answers don't fit together.

#pragma once

#include "index/query_result.h"

class VexWordStatChecker_t
{
public:
	/// The words that earlier indexes had.
	void Set ( const VexStrHash_T<CVexQueryResultMeta::WordStat_t> & hStats );
	/// Replaces the text when there are words that those lack.
	void DumpDiffer ( const VexStrHash_T<CVexQueryResultMeta::WordStat_t> & hStats, const char * sIndex,
		CVexString & sWarning ) const;

private:
	vex::Vector_T<uint64_t> m_dSrcWords; ///< hashes, ascending
};
