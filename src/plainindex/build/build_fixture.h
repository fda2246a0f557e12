// Builds indexes of a few documents in a folder of their own.

#pragma once

#include "plainindex/plain_index.h"
#include "plainindex/test_source.h"

#include "base/test_folder.h"

#include <gtest/gtest.h>

// Holds the settings for the builds of one test, which may change them between calls of Build. The
// files stay in the folder, so a later build can replace or reuse what an earlier one made.
struct BuildTest_t
{
	TestFolder_c m_tFolder;
	CVexIndexSettings m_tSettings;
	CVexDictSettings m_tDictSettings;
	int m_iMemory = 128 << 20;
	bool m_bInplace = false;
	int m_iGap = 0;
	bool m_bKeepAttrs = false;
	vex::Vector_T<CVexString> m_dKeepAttrs;
	bool m_bSound = true; ///< false where the check rightly finds fault with what is built
	std::string m_sError;

	BuildTest_t ()
	{
		// Multi-value and string attributes are refused with any other docinfo.
		m_tSettings.m_eDocinfo = VEX_DOCINFO_EXTERN;
		m_tSettings.m_eHitFormat = VEX_HIT_FORMAT_INLINE;
		m_tSettings.m_iEmbeddedLimit = 16384;
	}

	// Makes a new index, tokenizer and dictionary for each call, so only files carry over from one
	// build to the next. The reason for a failure is left in m_sError.
	bool Build ( CVexSource & tSource, const char * sName = "t" )
	{
		CVexString sError;
		CVexRefcountedPtr<IVexTokenizer> pTokenizer ( IVexTokenizer::Create ( {}, nullptr, sError ) );
		auto fnCreate = m_tDictSettings.m_bKeywordsDict ? vexCreateDictionaryKeywords : vexCreateDictionaryCRC;
		CVexRefcountedPtr<CVexDict> pDict (
			fnCreate ( m_tDictSettings, nullptr, pTokenizer.Ptr (), "test", false, sError ) );
		tSource.SetTokenizer ( pTokenizer.Ptr () );

		CVexIndex_VLN tIndex ( "test", m_tFolder.Path ( sName ).cstr () );
		tIndex.SetTokenizer ( pTokenizer.Ptr () );
		tIndex.SetDictionary ( pDict.Ptr () );
		if ( m_bInplace )
			tIndex.SetInplaceSettings ( m_iGap, m_iGap, 0.1f, 0.1f );
		// Attributes are kept from the index of the same name, the very one being replaced, so an
		// earlier build must have made it.
		if ( m_bKeepAttrs )
			tIndex.SetKeepAttrs ( m_tFolder.Path ( sName ), m_dKeepAttrs );
		tIndex.Setup ( m_tSettings );
		vex::Vector_T<CVexSource *> dSources;
		dSources.Add ( &tSource );
		bool bBuilt = tIndex.Build ( dSources, m_iMemory, 0 ) != 0;
		m_sError = tIndex.GetLastError ().scstr ();
		// A finding fails the test but does not change the result, which tells only whether the
		// build succeeded.
		if ( bBuilt && m_bSound )
			EXPECT_EQ ( "", Check ( sName ) );
		return bBuilt;
	}
	bool Build ( const std::string & sColumns, const std::string & sLines, const char * sName = "t" )
	{
		TestSource_c tSource ( sColumns, sLines );
		return Build ( tSource, sName );
	}

	/// What the consistency check prints; empty when it finds nothing.
	std::string Check ( const char * sName = "t" ) const
	{
		CVexIndex_VLN tIndex ( sName, m_tFolder.Path ( sName ).cstr () );
		tIndex.SetDebugCheck ();
		if ( !tIndex.Prealloc ( false ) )
			return tIndex.GetLastError ().scstr ();
		int iFails = 0;
		const std::string sPrinted = PrintedBy ( [&] ( FILE * fp ) { iFails = tIndex.DebugCheck ( fp ); } );
		if ( iFails )
			return sPrinted;
		// Loaded a second time without the debug mode, as a search would do it, because that way
		// of loading may fail by itself.
		CVexIndex_VLN tSearched ( sName, m_tFolder.Path ( sName ).cstr () );
		return tSearched.Prealloc ( false ) ? "" : tSearched.GetLastError ().scstr ();
	}
	template <typename FN> static std::string PrintedBy ( FN && fnPrint )
	{
		char * sText = nullptr;
		size_t uLength = 0;
		FILE * fp = open_memstream ( &sText, &uLength );
		fnPrint ( fp );
		fclose ( fp );
		// The text and its length are sure to be complete only after fclose. The buffer then
		// belongs to the caller, so it is copied and freed.
		std::string sResult ( sText, uLength );
		free ( sText );
		return sResult;
	}
	/// Damages bytes of a file.
	void Poke ( const std::string & sFile, size_t uPos, const std::string & sBytes )
	{
		std::string sText = m_tFolder.ReadText ( sFile );
		// Replaces as many bytes as it writes, so the file keeps its size unless the bytes reach
		// past its end. A position beyond the end throws.
		m_tFolder.Write ( sFile, sText.replace ( uPos, sBytes.size (), sBytes ) );
	}
	/// Names of all files that are no part of an index.
	std::string Leftovers () const
	{
		std::string sNames;
		// Looks for "tmp" anywhere in the name, which finds both the numbered temporary files and
		// a header left as "vex.tmpnew". Each name is followed by a blank, and an empty result
		// means that nothing was left.
		for ( const auto & tEntry : std::filesystem::directory_iterator ( m_tFolder.Folder () ) )
			if ( tEntry.path ().filename ().string ().find ( "tmp" ) != std::string::npos )
				sNames += tEntry.path ().filename ().string () + " ";
		return sNames;
	}
};

inline std::string WithoutBlanks ( std::string sText )
{
	std::erase ( sText, ' ' );
	return sText;
}
