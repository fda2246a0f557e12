/*
 * Runs the regular expression rules of the settings over a text, and gives the linguistic
 * processor's functions bodies that do no filtering. Rules are split, compiled and checked once,
 * when the filter is created; Apply then runs them in their order on a copy of the text. Queries
 * go through vexFilterQueryText, which works on a clone of the filter it is given.
 */
#include "text/field_filter.h"

#include "base/utf8_text.h"

#include <cstring>
#include <memory>
#include <re2/re2.h>

void IVexFieldFilter::SetParent ( IVexFieldFilter * pParent )
{
	m_pParent = CVexRefcountedPtr<IVexFieldFilter>::Share ( pParent );
}

namespace
{
class CVexFieldRegExps final : public IVexFieldFilter
{
public:
	CVexFieldRegExps () = default;
	CVexFieldRegExps ( const vex::Vector_T<CVexString> & dRules, CVexString & sError )
	{
		for ( const CVexString & sRule : dRules )
			AddRegExp ( sRule.scstr (), sError );
	}

	int Apply ( const uint8_t * pText, int iLength, vex::Vector_T<uint8_t> & dOut, bool ) override
	{
		// Emptied before any return, because an empty buffer is how the caller learns that nothing
		// changed.
		dOut.Resize ( 0 );
		if ( !pText || !*pText || m_dRegexps.IsEmpty () )
			return 0;
		std::string sText (
			reinterpret_cast<const char *> ( pText ), size_t ( iLength ? iLength : vexStrlen ( pText ) ) );
		// Counts replacements, not differences: a match replaced by the same text still counts as
		// a change.
		bool bReplaced = false;
		for ( const RegExp_t & tRule : m_dRegexps )
			bReplaced |= RE2::GlobalReplace ( &sText, *tRule.m_pRE2, tRule.m_sTo.scstr () ) > 0;
		if ( !bReplaced )
			return 0;
		// The zeros go into the buffer but not into the returned length. A text that shrinks to
		// nothing thus leaves 4 bytes in dOut and returns 0.
		sText.append ( 4, '\0' );
		dOut.Append ( { reinterpret_cast<const uint8_t *> ( sText.data () ), int64_t ( sText.size () ) } );
		return int ( sText.size () ) - 4;
	}

	void GetSettings ( CVexFieldFilterSettings & tSettings ) const override
	{
		tSettings.m_dRegexps.Reset ();
		for ( const RegExp_t & tRule : m_dRegexps )
			tSettings.m_dRegexps.Add ( vexFormat ( "%s => %s", tRule.m_sFrom.scstr (), tRule.m_sTo.scstr () ) );
	}

	IVexFieldFilter * Clone () const override
	{
		auto * pClone = new CVexFieldRegExps;
		// Copies the shared pointers, so the clone compiles nothing again and the patterns live
		// until their last user is gone.
		pClone->m_dRegexps = m_dRegexps;
		return pClone;
	}

private:
	struct RegExp_t
	{
		CVexString m_sFrom;
		CVexString m_sTo;
		std::shared_ptr<const RE2> m_pRE2;
	};

	vex::Vector_T<RegExp_t> m_dRegexps;

	bool AddRegExp ( const char * sRule, CVexString & sError )
	{
		const char * pSplit = strstr ( sRule, "=>" );
		if ( !pSplit )
			return vexFail ( sError, "mapping token (=>) not found" );
		// The search resumes behind the first arrow. A pattern or replacement that contains "=>"
		// itself therefore cannot be written.
		if ( strstr ( pSplit + 2, "=>" ) )
			return vexFail ( sError, "mapping token (=>) found more than once" );

		RegExp_t tRule{ CVexString ( std::string_view ( sRule, size_t ( pSplit - sRule ) ) ), pSplit + 2, nullptr };
		tRule.m_sFrom.Trim ();
		tRule.m_sTo.Trim ();
		RE2::Options tOptions;
		tOptions.set_log_errors ( false ); // callers print them
		tRule.m_pRE2 = std::make_shared<const RE2> ( tRule.m_sFrom.scstr (), tOptions );
		// a pattern that does not compile would pass the check of the replacement, and then never match
		std::string sReason = tRule.m_pRE2->error ();
		// The order matters: for a broken pattern the second check is skipped and sReason keeps
		// the compile error. Otherwise CheckRewriteString fills it, for instance when "(a) => \2"
		// asks for a second group.
		if ( !tRule.m_pRE2->ok () || !tRule.m_pRE2->CheckRewriteString ( tRule.m_sTo.scstr (), &sReason ) )
			return vexFail ( sError, "\"%s => %s\" is not a valid mapping: %s", tRule.m_sFrom.scstr (),
				tRule.m_sTo.scstr (), sReason.c_str () );
		m_dRegexps.Add ( std::move ( tRule ) );
		return true;
	}
};
} // namespace

IVexFieldFilter * vexCreateRegexpFilter ( const CVexFieldFilterSettings & tFilterSettings, CVexString & sError )
{
	return new CVexFieldRegExps ( tFilterSettings.m_dRegexps, sError );
}

IVexFieldFilter * vexCreateRLPFilter ( IVexFieldFilter * pParent, CVexString & )
{
	// The caller gets a reference of its own, just as with a newly created filter.
	SafeAddRef ( pParent );
	return pParent;
}

bool vexRLPCheckConfig ( CVexIndexSettings & tSettings, CVexString & sError )
{
	if ( tSettings.m_eRlpMode == VEX_RLP_NONE && tSettings.m_sRlpContext.IsEmpty () )
		return true;
	tSettings.m_eRlpMode = VEX_RLP_NONE;
	return vexFail ( sError, "RLP options specified, but no RLP support compiled; ignoring\n" );
}

bool vexSpawnRLPFilter ( CVexRefcountedPtr<IVexFieldFilter> &, const CVexIndexSettings &, const CVexTokenizerSettings &,
	const char *, CVexString & )
{
	return true;
}

void vexConfigureRLP ( const CVexConfigSection & ) {}
void vexRLPDone () {}

// The result points into sQuery or into dBuffer, so it must not outlive the one it points to, nor
// a later change of that buffer.
const char * vexFilterQueryText (
	const IVexFieldFilter * pFilter, const char * sQuery, vex::Vector_T<uint8_t> & dBuffer )
{
	if ( !pFilter || !sQuery )
		return sQuery;
	// Apply is not const while pFilter is, hence a clone, which pOwn releases on return.
	CVexRefcountedPtr<IVexFieldFilter> pOwn ( pFilter->Clone () );
	if ( !pOwn ||
		 !pOwn->Apply ( reinterpret_cast<const uint8_t *> ( sQuery ), int ( strlen ( sQuery ) ), dBuffer, true ) )
		return sQuery;
	return dBuffer.IsEmpty () ? nullptr : reinterpret_cast<const char *> ( dBuffer.Begin () );
}
