/*
 * Builds one index, or a stopword list in its place, from a config section. DoIndex checks the
 * section, prepares the text chain and the sources, and passes both to BuildStopwords or
 * BuildFiles, depending on whether a stopword file was asked for. The sources use the chain's
 * tokenizer and field filter, so the chain must be ready first. Command line options arrive
 * through the shared g_tTool. Most failures print a line and return false, while a lock that
 * cannot be had and attributes that docinfo has no place for end the program through vexDie.
 */
#include "indexer/build_index.h"

#include "base/format.h"
#include "base/log.h"
#include "base/utf8_text.h"
#include "index/index.h"
#include "indexer/index_locks.h"
#include "indexer/stopword_builder.h"
#include "indexer/terminal_report.h"
#include "indexer/tool_settings.h"
#include "source/source.h"
#include "source/spawn_source.h"
#include "text/text_chain.h"

#include <algorithm>

using SourceList_t = vex::Vector_T<std::unique_ptr<CVexSource>>;

namespace
{
/// How an index reuses the space of its temporary files.
struct InplaceSettings_t
{
	bool m_bEnable;
	int m_iHitGap;
	int m_iDocinfoGap;
	float m_fRelocFactor;
	float m_fWriteFactor;

	explicit InplaceSettings_t ( const CVexConfigSection & hIndex );
};
} // namespace

static void ClampInplaceFactor ( const char * sKey, float & fFactor )
{
	// Both bounds are allowed values: 0.01 and 0.9 pass without a warning.
	if ( fFactor >= 0.01f && fFactor <= 0.9f )
		return;
	vexWarn ( "%s must be 0.01 to 0.9, clamped", sKey );
	fFactor = std::clamp ( fFactor, 0.01f, 0.9f );
}

InplaceSettings_t::InplaceSettings_t ( const CVexConfigSection & hIndex )
	: m_bEnable ( hIndex.GetInt ( "inplace_enable" ) != 0 ), m_iHitGap ( hIndex.GetSize ( "inplace_hit_gap", 0 ) ),
	  m_iDocinfoGap ( hIndex.GetSize ( "inplace_docinfo_gap", 0 ) ),
	  m_fRelocFactor ( hIndex.GetFloat ( "inplace_reloc_factor", 0.1f ) ),
	  m_fWriteFactor ( hIndex.GetFloat ( "inplace_write_factor", 0.1f ) )
{
	// With the option off BuildFiles does not pass the factors on, so wrong ones are left alone
	// and cause no warnings.
	if ( !m_bEnable )
		return;
	ClampInplaceFactor ( "inplace_reloc_factor", m_fRelocFactor );
	ClampInplaceFactor ( "inplace_write_factor", m_fWriteFactor );
	const float fSum = m_fRelocFactor + m_fWriteFactor;
	// Each factor may be fine alone and the sum still too large. With 0.6 and 0.6 the sum is 1.2,
	// both are multiplied by 0.75 and become 0.45, which keeps their ratio.
	if ( fSum > 0.9f )
	{
		vexWarn ( "inplace_write_factor+inplace_reloc_factor must be less than 0.9, scaled" );
		m_fRelocFactor *= 0.9f / fSum;
		m_fWriteFactor *= 0.9f / fSum;
	}
}

bool IsBuilt ( const CVexConfigSection & hIndex )
{
	// A type that nobody knows counts as built, so that DoIndex gets to see it and CheckType can
	// print the error.
	const CVexString sType ( hIndex.GetStr ( "type" ) );
	return !( sType == "distributed" || sType == "rt" || sType == "template" || sType == "percolate" );
}

static bool CheckType ( const CVexConfigSection & hIndex, const char * sIndexName )
{
	const CVexString sType ( hIndex.GetStr ( "type", "plain" ) );
	if ( sType == "plain" )
		return true;
	printf ( "ERROR: index '%s': unknown type '%s'; fix your config file.\n", sIndexName, sType.scstr () );
	fflush ( stdout );
	return false;
}

/// False after printing why.
static bool CreateSources ( const CVexConfigSection & hIndex, const char * sIndexName, const CVexConfigType & hSources,
	const TextChain_t & tChain, FILE * fpDumpRows, SourceList_t & dSources )
{
	bool bFailed = false;
	// The key may occur several times; its values form a linked list and are taken in that order.
	for ( const CVexVariant * pName = hIndex ( "source" ); pName; pName = pName->m_pNext.get () )
	{
		const char * sSourceName = pName->m_sValue.scstr ();
		const CVexConfigSection * pSection = hSources ( pName->m_sValue );
		// An unknown name only drops that source: an index with sources s and t, where t has no
		// section, is built from s alone.
		if ( !pSection )
		{
			printf ( "ERROR: index '%s': source '%s' not found.\n", sIndexName, sSourceName );
			continue;
		}
		std::unique_ptr<CVexSource> pSource ( SpawnSource ( *pSection, sSourceName ) );
		if ( !pSource )
		{
			// Unlike an unknown name, a source that cannot be set up refuses the whole index. The
			// loop still goes on, so that one run reports the errors of the other sources too.
			bFailed = true;
			continue;
		}
		CVexString sError;
		if ( tChain.m_bHtmlStrip &&
			 !pSource->SetStripHTML ( hIndex.GetStr ( "html_index_attrs" ), hIndex.GetStr ( "html_remove_elements" ),
				 hIndex.GetInt ( "index_sp" ) != 0, hIndex.GetStr ( "index_zones" ), sError ) )
		{
			printf ( "ERROR: source '%s': %s.\n", sSourceName, sError.cstr () );
			return false;
		}
		pSource->SetTokenizer ( tChain.m_pTokenizer.Ptr () );
		pSource->SetFieldFilter ( tChain.m_pFieldFilter.Ptr () );
		pSource->SetDumpRows ( fpDumpRows );
		dSources.Add ( std::move ( pSource ) );
	}
	if ( bFailed )
		printf ( "ERROR: index '%s': failed to configure some of the sources, will not index.\n", sIndexName );
	else if ( dSources.IsEmpty () )
		printf ( "ERROR: index '%s': no valid sources configured; skipping.\n", sIndexName );
	return !bFailed && !dSources.IsEmpty ();
}

/// The hits are of no interest: the builder counts the words as the source looks them up. False after printing why.
static bool ReadAllWords ( CVexSource & tSource, const char * sIndexName )
{
	CVexString sError;
	bool bOk = true;
	// Prints a pending error, remembers it in bOk and clears the text, so that the error of one
	// document is not reported again for the next.
	const auto fnReport = [&]
	{
		if ( !sError.IsEmpty () )
			printf ( "ERROR: index '%s': %s\n", sIndexName, sError.cstr () );
		bOk &= sError.IsEmpty ();
		sError = nullptr;
	};
	bool bRead = tSource.Connect ( sError ) && tSource.IterateStart ( sError );
	// Two things end the loop: a failed read, which leaves bRead false, and document id 0, which
	// marks the normal end and leaves it true.
	while ( bRead && ( bRead = tSource.IterateDocument ( sError ) ) && tSource.m_tCurrentDoc.m_uDocID )
	{
		while ( tSource.IterateHits ( sError ) )
			;
		fnReport (); // and go on with the next document
	}
	// Reports what stopped Connect, IterateStart or the last IterateDocument, none of which reach
	// the call inside the loop.
	fnReport ();
	return bRead && bOk;
}

static bool BuildStopwords ( const char * sIndexName, SourceList_t & dSources )
{
	if ( !g_tTool.m_bQuiet )
	{
		printf ( "building stopwords list...\n" );
		fflush ( stdout );
	}
	// All sources share this dictionary, so the counts of a word add up over the whole index.
	CVexRefcountedPtr<CVexStopwordBuilderDict> pDict ( new CVexStopwordBuilderDict );
	int iRead = 0;
	for ( const auto & pSource : dSources )
	{
		pSource->SetDict ( pDict.Ptr () );
		// Adds 1 for a source read without errors and 0 otherwise. If one of three fails, iRead is
		// 2: the list is saved, but the result is false because 2 is not 3.
		iRead += ReadAllWords ( *pSource, sIndexName );
		pSource->Disconnect ();
	}
	// a list that people use is better than an empty one
	if ( !iRead )
		return false;

	CVexString sError;
	if ( !pDict->Save ( g_tTool.m_sBuildStops, g_tTool.m_iTopStops, g_tTool.m_bBuildFreqs, sError ) )
	{
		printf ( "ERROR: index '%s': failed to write '%s': %s\n", sIndexName, g_tTool.m_sBuildStops, sError.cstr () );
		return false;
	}
	return iRead == dSources.GetLength ();
}

/// Warns when the option cannot be followed.
static bool KeepsAttrs ( const char * sIndexName, const TextChain_t & tChain, bool bInplace )
{
	if ( !g_tTool.m_bKeepAttrs )
		return false;
	if ( !bInplace && tChain.m_tSettings.m_eDocinfo != VEX_DOCINFO_INLINE )
		return true;
	vexWarn ( "index '%s': %s: --keep-attrs has no effect, ignoring", sIndexName,
		bInplace ? "inplace_enable=1" : "docinfo=inline" );
	return false;
}

static bool BuildFiles ( const CVexConfigSection & hIndex, const char * sIndexName, const SourceList_t & dSources,
	const TextChain_t & tChain, const InplaceSettings_t & tInplace )
{
	const char * sPath = hIndex.GetStr ( "path" );
	const bool bKeep = KeepsAttrs ( sIndexName, tChain, tInplace.m_bEnable );
	// What a server has changed exists in the old index alone, so that one stays until the new one is complete.
	const bool bBeside = g_tTool.m_bRotate || bKeep;
	// For path "data/i" the new files are named "data/i.tmp" with --rotate or kept attributes, and
	// "data/i" otherwise.
	const CVexString sBase = vexFormat ( bBeside ? "%s.tmp" : "%s", sPath );
	CVexString sError;
	IndexLocks_c tLocks ( sPath );
	// A plain build locks the index itself, --rotate locks only the files beside it since a server
	// may be using the index, and keeping attributes without --rotate needs both locks. The hint
	// about --rotate appears only when it could help.
	if ( ( !g_tTool.m_bRotate && !tLocks.LockIndex ( sError ) ) || ( bBeside && !tLocks.LockBeside ( sError ) ) )
		vexDie ( !g_tTool.m_bRotate && tLocks.IsTaken () ? "%s, will not index. Try --rotate option."
														 : "%s, will not index.",
			sError.cstr () );
	const std::unique_ptr<CVexIndex> pIndex ( vexCreateIndexPhrase ( sIndexName, sBase.cstr () ) );

	// Build wants plain pointers; dSources stays the owner.
	vex::Vector_T<CVexSource *> dPlainSources;
	bool bGotAttrs = false;
	for ( const auto & pSource : dSources )
	{
		dPlainSources.Add ( pSource.get () );
		bGotAttrs |= pSource->HasAttrsConfigured ();
	}
	if ( bGotAttrs && tChain.m_tSettings.m_eDocinfo == VEX_DOCINFO_NONE )
		vexDie ( "index '%s': got attributes, but docinfo is 'none' (fix your config file).", sIndexName );
	if ( tChain.m_pDict->GetSettings ().m_bKeywordsDict &&
		 !( tChain.m_tSettings.m_dPrefixFields.IsEmpty () && tChain.m_tSettings.m_dInfixFields.IsEmpty () ) )
		vexWarn ( "index '%s': prefix_fields and infix_fields has no effect with dict=keywords, ignoring", sIndexName );

	pIndex->SetProgressCallback ( ShowProgress );
	if ( tInplace.m_bEnable )
		pIndex->SetInplaceSettings (
			tInplace.m_iHitGap, tInplace.m_iDocinfoGap, tInplace.m_fRelocFactor, tInplace.m_fWriteFactor );
	pIndex->SetFieldFilter ( tChain.m_pFieldFilter.Ptr () );
	pIndex->SetTokenizer ( tChain.m_pTokenizer.Ptr () );
	pIndex->SetDictionary ( tChain.m_pDict.Ptr () );
	pIndex->Setup ( tChain.m_tSettings );
	if ( bKeep )
		pIndex->SetKeepAttrs ( g_tTool.m_sKeepAttrsPath.IsEmpty () ? CVexString ( sPath ) : g_tTool.m_sKeepAttrsPath,
			g_tTool.m_dKeepAttrs );

	bool bOk = pIndex->Build ( dPlainSources, g_tTool.m_iMemLimit, g_tTool.m_iWriteBuffer ) != 0;
	// Kept attributes without --rotate move the new files over the old index. With --rotate they
	// become "%s.new", but after --nohup they stay as ".tmp". A plain build has written to the
	// final names already.
	if ( bOk && bBeside && ( !g_tTool.m_bRotate || g_tTool.m_bSendHUP ) )
		bOk = pIndex->Rename ( vexFormat ( g_tTool.m_bRotate ? "%s.new" : "%s", sPath ).cstr () );
	if ( !bOk )
		printf ( "ERROR: index '%s': %s.\n", sIndexName, pIndex->GetLastError ().cstr () );
	if ( !pIndex->GetLastWarning ().IsEmpty () )
		vexWarn ( "index '%s': %s.", sIndexName, pIndex->GetLastWarning ().cstr () );
	if ( !bOk || ( !g_tTool.m_bRotate && !tLocks.DropWaiting ( sIndexName ) ) )
		return false;
	// only now: a database that noted the documents as indexed would leave them out of the next, smaller index
	for ( const auto & pSource : dSources )
		pSource->PostIndex ();
	return true;
}

static void ReportTotals ( const SourceList_t & dSources, int64_t iTime )
{
	int64_t iDocs = 0;
	int64_t iBytes = 0;
	for ( const auto & pSource : dSources )
	{
		iDocs += pSource->GetStats ().m_iTotalDocuments;
		iBytes += pSource->GetStats ().m_iTotalBytes;
	}
	// The time is in microseconds and is a divisor below, so it must not be 0.
	iTime = std::max<int64_t> ( iTime, 1 );
	printf ( "total %li docs, %li bytes\n", iDocs, iBytes );
	// For 3 docs in 2500000 microseconds this prints 2.500 sec and 1.20 docs/sec: 3000000 /
	// 2500000 gives 1, and 300000000 / 2500000 is 120, whose remainder by 100 is 20.
	printf ( "total %d.%03d sec, %d bytes/sec, %d.%02d docs/sec\n", int ( iTime / 1000000 ),
		int ( iTime % 1000000 / 1000 ), int ( iBytes * 1000000 / iTime ), int ( iDocs * 1000000 / iTime ),
		int ( iDocs * 100000000 / iTime % 100 ) );
}

bool DoIndex ( const CVexConfigSection & hIndex, const char * sIndexName, const CVexConfigType & hSources,
	bool bVerbose, FILE * fpDumpRows )
{
	if ( !CheckType ( hIndex, sIndexName ) )
		return false;
	if ( !g_tTool.m_bQuiet )
	{
		printf ( "indexing index '%s'...\n", sIndexName );
		fflush ( stdout );
	}
	// Checked before the two kinds of work part, so a stopword list needs the key as well.
	if ( !hIndex.Exists ( "path" ) )
	{
		printf ( "ERROR: index '%s': key 'path' not found.\n", sIndexName );
		return false;
	}

	TextChain_t tChain ( hIndex, sIndexName, !g_tTool.m_sBuildStops );
	tChain.m_tSettings.m_bVerbose = bVerbose;
	InplaceSettings_t tInplace ( hIndex );
	// Declared after tChain and therefore destroyed before it, as the sources were given its
	// tokenizer and field filter.
	SourceList_t dSources;
	if ( !CreateSources ( hIndex, sIndexName, hSources, tChain, fpDumpRows, dSources ) )
		return false;

	const int64_t iStart = vexMicroTimer ();
	bool bOk = g_tTool.m_sBuildStops ? BuildStopwords ( sIndexName, dSources )
									 : BuildFiles ( hIndex, sIndexName, dSources, tChain, tInplace );
	// Printed after a failure too, with whatever the sources have counted until then.
	if ( !g_tTool.m_bQuiet )
		ReportTotals ( dSources, vexMicroTimer () - iStart );
	return bOk;
}
