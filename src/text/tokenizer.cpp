/*
 * Turns the settings for characters into one table of folded codes and flags, m_tLC, and builds
 * whole tokenizers from a set of settings. Create picks the kind of tokenizer, and ApplySettings
 * then calls the setters one by one and puts the name of the failed setting before its reason.
 * Their order counts: SetCaseFolding empties the table, and the setters built on RemapCharacters
 * refuse characters that are already in it. For queries, vexSetupQueryTokenizer later adds the
 * characters of the syntax to the same table.
 */
#include "text/tokenizer.h"

#include "base/checksum.h"
#include "base/log.h"
#include "base/utf8_text.h"
#include "text/charset_parser.h"

// The range starts right behind the space, so neither the space nor control codes can be made
// letters by a charset table.
static constexpr int MIN_CHARSET_CODE = 0x21;
static constexpr int MAX_CHARSET_CODE = CVexLowercaser::MAX_CODE - 1;

// Codes out of range are moved to the nearest bound with a warning, so a slightly wrong table does
// not stop the set-up.
static void ClampCode ( int & iCode, const char * sWhat )
{
	if ( iCode >= MIN_CHARSET_CODE && iCode <= MAX_CHARSET_CODE )
		return;
	vexWarning ( "wrong character %s specified: U+%x, should be between U+%x and U+%x (inclusive); CLAMPED", sWhat,
		(unsigned)iCode, (unsigned)MIN_CHARSET_CODE, (unsigned)MAX_CHARSET_CODE );
	iCode = std::clamp ( iCode, MIN_CHARSET_CODE, MAX_CHARSET_CODE );
}

bool IVexTokenizer::SetCaseFolding ( const char * sConfig, CVexString & sError )
{
	vex::Vector_T<CVexRemapRange> dRemaps;
	CVexCharsetDefinitionParser tParser;
	if ( !tParser.Parse ( sConfig, dRemaps ) )
		return vexFail ( sError, "%s", tParser.GetLastError () );

	// The ranges are packed in place. iKept never runs ahead of the range being read, so nothing
	// unread is overwritten.
	int64_t iKept = 0;
	for ( CVexRemapRange & tRemap : dRemaps )
	{
		ClampCode ( tRemap.m_iStart, "mapping start" );
		ClampCode ( tRemap.m_iEnd, "mapping end" );
		ClampCode ( tRemap.m_iRemapStart, "remapping start" );
		// With U+41 to U+5A mapped to U+61 the end is 0x61 + 0x5A - 0x41 = 0x7A. A range whose
		// target ends beyond the table is dropped whole, not cut. The three codes are clamped
		// first, which keeps this sum small.
		int iRemapEnd = tRemap.m_iRemapStart + tRemap.m_iEnd - tRemap.m_iStart;
		if ( iRemapEnd <= MAX_CHARSET_CODE )
			dRemaps[iKept++] = tRemap;
		else
			vexWarning (
				"wrong character remapping end specified: U+%x, should be between U+%x and U+%x (inclusive); IGNORED",
				(unsigned)iRemapEnd, (unsigned)MIN_CHARSET_CODE, (unsigned)MAX_CHARSET_CODE );
	}
	dRemaps.Resize ( iKept );
	// The old table goes only after the text was parsed, so a syntax error leaves it as it was.
	// Success also removes characters that other setters had added, so they have to be called
	// after this one.
	m_tLC.Reset ();
	m_tLC.AddRemaps ( dRemaps, 0 );
	return true;
}

void IVexTokenizer::AddPlainChar ( char c )
{
	m_tLC.AddRemaps ( { { c, c, c } }, 0 );
}

void IVexTokenizer::AddSpecials ( const char * sSpecials )
{
	m_tLC.AddSpecials ( sSpecials );
}

bool IVexTokenizer::RemapCharacters (
	const char * sConfig, uint32_t uFlags, const char * sSource, bool bCanRemap, CVexString & sError )
{
	vex::Vector_T<CVexRemapRange> dRemaps;
	CVexCharsetDefinitionParser tParser;
	if ( !tParser.Parse ( sConfig, dRemaps ) )
		return vexFail ( sError, "%s", tParser.GetLastError () );

	for ( const CVexRemapRange & tRemap : dRemaps )
	{
		// A range is shifted as a whole, so comparing the two starts is enough to see whether it
		// remaps anything.
		if ( !bCanRemap && tRemap.m_iStart != tRemap.m_iRemapStart )
			return vexFail ( sError, "%s characters must not be remapped (map-from=U+%x, map-to=U+%x)", sSource,
				(unsigned)tRemap.m_iStart, (unsigned)tRemap.m_iRemapStart );
		int iShift = tRemap.m_iRemapStart - tRemap.m_iStart;
		// A nonzero result means that the table already knows the code. When remapping is allowed
		// the target is tested as well: for "A->a" both letters must be unused.
		for ( int iCode = tRemap.m_iStart; iCode <= tRemap.m_iEnd; iCode++ )
			for ( int iTested : { iCode, iCode + ( bCanRemap ? iShift : 0 ) } )
				if ( m_tLC.ToLower ( iTested ) )
					return vexFail ( sError, "%s characters must not be referenced anywhere else (code=U+%x)", sSource,
						(unsigned)iTested );
	}
	// Reached only when all ranges have passed, so a refused config changes nothing in the table.
	m_tLC.AddRemaps ( dRemaps, uFlags );
	return true;
}

bool IVexTokenizer::SetBoundary ( const char * sConfig, CVexString & sError )
{
	return RemapCharacters ( sConfig, FLAG_CODEPOINT_BOUNDARY, "phrase boundary", false, sError );
}

bool IVexTokenizer::SetIgnoreChars ( const char * sIgnored, CVexString & sError )
{
	return RemapCharacters ( sIgnored, FLAG_CODEPOINT_IGNORE, "ignored", false, sError );
}

bool IVexTokenizer::SetBlendChars ( const char * sConfig, CVexString & sError )
{
	// A null config gives false and leaves sError as it was.
	return sConfig && RemapCharacters ( sConfig, FLAG_CODEPOINT_BLEND, "blend", true, sError );
}

bool IVexTokenizer::SetBlendMode ( const char * sMode, CVexString & sError )
{
	static const struct
	{
		std::string_view m_sName;
		uint8_t m_uVariant;
	} dOptions[] = { { "trim_none", BLEND_TRIM_NONE }, { "trim_head", BLEND_TRIM_HEAD },
		{ "trim_tail", BLEND_TRIM_TAIL }, { "trim_both", BLEND_TRIM_BOTH }, { "trim_all", BLEND_TRIM_ALL },
		{ "skip_pure", 0 } };

	// The defaults hold for a null or empty mode. They also stay after an error, since the new
	// values are gathered in locals and stored at the very end.
	m_uBlendVariants = BLEND_TRIM_NONE;
	m_bBlendSkipPure = false;
	if ( !sMode || !*sMode )
		return true;

	uint8_t uVariants = 0;
	bool bSkipPure = false;
	while ( true )
	{
		// Whatever is no part of a name separates the options, and a tail of separators ends the
		// loop.
		while ( *sMode && !vexIsAlpha ( *sMode ) )
			sMode++;
		if ( !*sMode )
			break;
		size_t uLength = 0;
		while ( vexIsAlpha ( sMode[uLength] ) )
			uLength++;
		std::string_view sOption ( sMode, uLength );
		auto pOption = std::find_if ( std::begin ( dOptions ), std::end ( dOptions ),
			[=] ( const auto & tOption ) { return tOption.m_sName == sOption; } );
		if ( pOption == std::end ( dOptions ) )
			return vexFail ( sError, "unknown blend_mode option near '%s'", sMode );
		uVariants |= pOption->m_uVariant;
		// The entry with the variant 0 is "skip_pure", which is a switch and adds no variant.
		// "trim_head, skip_pure" stores one variant and sets the switch, while "skip_pure" alone
		// is an error.
		bSkipPure |= !pOption->m_uVariant;
		sMode += uLength;
	}
	if ( !uVariants )
		return vexFail ( sError, "blend_mode must define at least one variant to index" );
	m_uBlendVariants = uVariants;
	m_bBlendSkipPure = bSkipPure;
	return true;
}

bool IVexTokenizer::AddSpecialsSPZ ( const char * sSpecials, const char * sDirective, CVexString & sError )
{
	// The flags sit in the same number as the folded code, so one lookup tells both. All
	// characters are tested before the first is added.
	for ( const char * p = sSpecials; *p; p++ )
		if ( m_tLC.ToLower ( *p ) & ( FLAG_CODEPOINT_NGRAM | FLAG_CODEPOINT_BOUNDARY | FLAG_CODEPOINT_IGNORE ) )
			return vexFail ( sError,
				"%s requires that character '%c' is not in ngram_chars, phrase_boundary, or ignore_chars", sDirective,
				*p );
	AddSpecials ( sSpecials );
	return true;
}

bool IVexTokenizer::EnableSentenceIndexing ( CVexString & sError )
{
	const char sSpecials[] = { '.', '?', '!', MAGIC_CODE_PARAGRAPH, '\0' };
	if ( !AddSpecialsSPZ ( sSpecials, "index_sp", sError ) )
		return false;
	// Set only after the marks were accepted, so a failed call does not leave the detection on.
	m_bDetectSentences = true;
	return true;
}

bool IVexTokenizer::EnableZoneIndexing ( CVexString & sError )
{
	const char sSpecials[] = { MAGIC_CODE_ZONE, '\0' };
	return AddSpecialsSPZ ( sSpecials, "index_zones", sError );
}

uint64_t IVexTokenizer::GetSettingsFNV () const
{
	uint64_t uHash = m_tLC.GetFNV ();
	// Each switch has a bit of its own, so both together give 6 and cannot be mistaken for one of
	// them.
	uint32_t uFlags = ( m_bBlendSkipPure ? 2 : 0 ) | ( m_bShortTokenFilter ? 4 : 0 );
	// Each hash is the seed of the next, so the order of the values is part of the result and
	// changing it changes every hash.
	uHash = vexFNV64 ( &uFlags, sizeof ( uFlags ), uHash );
	uHash = vexFNV64 ( &m_uBlendVariants, sizeof ( m_uBlendVariants ), uHash );
	for ( int iValue : { m_tSettings.m_iType, m_tSettings.m_iMinWordLen, m_tSettings.m_iNgramLen } )
		uHash = vexFNV64 ( &iValue, sizeof ( iValue ), uHash );
	return uHash;
}

static bool ApplySettings ( IVexTokenizer * pTokenizer, const CVexTokenizerSettings & tSettings,
	const CVexEmbeddedFiles * pFiles, CVexString & sError )
{
	CVexString sReason;
	const auto fnFailed = [&] ( const char * sSetting )
	{ return vexFail ( sError, "'%s': %s", sSetting, sReason.scstr () ); };

	// Comes first because it empties the table. An empty setting is skipped here and below and
	// leaves the tokenizer's default in place; only the blend mode and the n-gram length are
	// passed on in any case.
	if ( !tSettings.m_sCharsetTable.IsEmpty () &&
		 !pTokenizer->SetCaseFolding ( tSettings.m_sCharsetTable.cstr (), sReason ) )
		return fnFailed ( "charset_table" );
	if ( !tSettings.m_sExceptions.IsEmpty () &&
		 !pTokenizer->LoadSynonyms (
			 tSettings.m_sExceptions.cstr (), pFiles && pFiles->m_bEmbeddedSynonyms ? pFiles : nullptr, sReason ) )
		return fnFailed ( "synonyms" );
	if ( !tSettings.m_sPhraseBoundary.IsEmpty () &&
		 !pTokenizer->SetBoundary ( tSettings.m_sPhraseBoundary.cstr (), sReason ) )
		return fnFailed ( "phrase_boundary" );
	if ( !tSettings.m_sIgnoreChars.IsEmpty () &&
		 !pTokenizer->SetIgnoreChars ( tSettings.m_sIgnoreChars.cstr (), sReason ) )
		return fnFailed ( "ignore_chars" );
	if ( !tSettings.m_sBlendChars.IsEmpty () &&
		 !pTokenizer->SetBlendChars ( tSettings.m_sBlendChars.cstr (), sReason ) )
		return fnFailed ( "blend_chars" );
	if ( !pTokenizer->SetBlendMode ( tSettings.m_sBlendMode.cstr (), sReason ) )
		return fnFailed ( "blend_mode" );
	pTokenizer->SetNgramLen ( tSettings.m_iNgramLen );
	if ( !tSettings.m_sNgramChars.IsEmpty () &&
		 !pTokenizer->SetNgramChars ( tSettings.m_sNgramChars.cstr (), sReason ) )
		return fnFailed ( "ngram_chars" );
	return true;
}

IVexTokenizer * IVexTokenizer::Create (
	const CVexTokenizerSettings & tSettings, const CVexEmbeddedFiles * pFiles, CVexString & sError )
{
	CVexRefcountedPtr<IVexTokenizer> pTokenizer;
	switch ( tSettings.m_iType )
	{
	case VEX_TOKENIZER_UTF8: pTokenizer = vexCreateUTF8Tokenizer (); break;
	case VEX_TOKENIZER_NGRAM: pTokenizer = vexCreateUTF8NgramTokenizer (); break;
	default:
		vexFail ( sError, "failed to create tokenizer (unknown charset type '%d')", tSettings.m_iType );
		return nullptr;
	}
	pTokenizer->Setup ( tSettings );
	// On failure the half-built tokenizer is released by its pointer, and the caller gets null
	// with the reason in sError.
	if ( !ApplySettings ( pTokenizer.Ptr (), tSettings, pFiles, sError ) )
		return nullptr;
	if ( pFiles && !pFiles->m_bEmbeddedSynonyms && !tSettings.m_sExceptions.IsEmpty () )
		pTokenizer->m_tSynFileInfo = pFiles->GetInfo ( pFiles->m_tSynonymFile, pTokenizer->m_tSynFileInfo );
	// The caller takes over the one reference and has to release it.
	return pTokenizer.Leak ();
}

void vexSetupQueryTokenizer ( IVexTokenizer * pTokenizer, bool bWildcards, bool bExact, bool bJson )
{
	// As plain characters they stay inside words, so that "ab*" reaches the query as one token.
	if ( bWildcards )
		for ( char c : { '*', '?', '%' } )
			pTokenizer->AddPlainChar ( c );
	if ( bExact )
		pTokenizer->AddPlainChar ( '=' );
	// With bJson no operators are added, but the wildcards and "=" above still count as parts of
	// words.
	if ( !bJson )
		pTokenizer->AddSpecials ( bExact ? "()|-!@~\"/^$<=" : "()|-!@~\"/^$<" );
}
