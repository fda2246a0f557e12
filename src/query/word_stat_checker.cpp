/*
 * Compares the query words of several indexes by their 64-bit hashes. Set() collects the words to
 * compare with, and DumpDiffer() then reports those of another index that are not among them.
 */
#include "query/word_stat_checker.h"

#include "base/string_builder.h"

void VexWordStatChecker_t::Set ( const VexStrHash_T<CVexQueryResultMeta::WordStat_t> & hStats )
{
	m_dSrcWords.Reserve ( hStats.GetLength () );
	for ( const auto & tEntry : hStats )
		m_dSrcWords.Add ( vexFNV64 ( tEntry.m_tKey.cstr () ) );
	// DumpDiffer() searches by halving, which needs this order.
	m_dSrcWords.Sort ();
}

void VexWordStatChecker_t::DumpDiffer (
	const VexStrHash_T<CVexQueryResultMeta::WordStat_t> & hStats, const char * sIndex, CVexString & sWarning ) const
{
	// Without words from Set() there is nothing to compare, and the warning stays as it was.
	if ( m_dSrcWords.IsEmpty () )
		return;
	StringBuilder_c sMissing ( ", " );
	for ( const auto & tEntry : hStats )
		if ( !m_dSrcWords.BinarySearch ( vexFNV64 ( tEntry.m_tKey.cstr () ) ) )
			sMissing << tEntry.m_tKey;
	if ( sMissing.IsEmpty () )
		return;
	sWarning = vexFormat ( "query word(s) mismatch: %s", sMissing.cstr () );
	if ( sIndex )
		sWarning = vexFormat ( "index '%s': %s", sIndex, sWarning.scstr () );
}
