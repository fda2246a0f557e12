/*
 * Feeds arbitrary bytes to the reader of wordforms, as lines embedded in an index header, and then
 * looks up each line as a word in both stages. It aborts when the resulting word is longer than
 * VEX_MAX_TOKEN_BYTES. Tokenizer and dictionary are made once and serve all inputs.
 */
#include "text/dictionary/wordforms.h"

#include "base/log.h"
#include "base/utf8_text.h"
#include "base/writer.h"
#include "text/dictionary/dictionary.h"
#include "text/token_filter.h"

#include <cstdlib>
#include <string>
#include <vector>

namespace
{
struct Reader_t
{
	CVexRefcountedPtr<IVexTokenizer> m_pTokenizer;
	CVexRefcountedPtr<CVexDict> m_pDict;

	Reader_t ()
	{
		vexSetLogger ( nullptr );
		CVexString sError;
		CVexTokenizerSettings tSettings;
		tSettings.m_sBlendChars = "&, U+2D";
		m_pTokenizer = IVexTokenizer::Create ( tSettings, nullptr, sError );
		CVexDictSettings tDict;
		tDict.m_sMorphology = "stem_en";
		m_pDict = vexCreateDictionaryKeywords ( tDict, nullptr, m_pTokenizer.Ptr (), "fuzz", false, sError );
	}
	auto Read ( const vex::Vector_T<CVexString> & dLines ) const
	{
		return vexReadWordforms ( {}, &dLines, m_pTokenizer.Ptr (), *m_pDict, "fuzz" );
	}
};
} // namespace

extern "C" int LLVMFuzzerTestOneInput ( const uint8_t * pData, size_t uSize )
{
	static const Reader_t tReader;
	vex::Vector_T<CVexString> dLines;
	const std::string sText ( reinterpret_cast<const char *> ( pData ), uSize );
	// Five bytes, "ab", a line break and "cd", give lines at 0 and 3; the last line needs no
	// break. A zero byte ends its line early, because the text is taken from c_str().
	for ( size_t i = 0; i < sText.size (); )
	{
		const size_t uEnd = std::min ( sText.find ( '\n', i ), sText.size () );
		dLines.Add ( sText.substr ( i, uEnd - i ).c_str () );
		i = uEnd + 1;
	}
	// Not null here: embedded lines need no file that could fail to open.
	const auto pWordforms = tReader.Read ( dLines );
	uint8_t sToken[VEX_TOKEN_BUFFER];
	for ( const CVexString & sLine : dLines )
		for ( bool bBefore : { true, false } )
		{
			// Copied anew for each stage, because ToNormalForm() may have overwritten the word.
			vexCopyToken ( sToken, sLine.scstr () );
			pWordforms->ToNormalForm ( sToken, bBefore, false );
			if ( vexStrlen ( sToken ) > VEX_MAX_TOKEN_BYTES )
				abort ();
		}
	return 0;
}
