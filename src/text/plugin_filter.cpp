// Hands every token to a plugin, which may change it, drop it, or add tokens of its own.

#include "base/checksum.h"
#include "base/plugin_host.h"
#include "text/token_filter.h"

namespace
{
// Each word of the inner tokenizer goes to m_fnPushToken as a copy, and what comes back is copied
// into m_sToken. Extra tokens are fetched one a call before the next word is read. All callbacks
// but m_fnPushToken may be null.
class PluginFilterTokenizer_c final : public CVexTokenFilter
{
public:
	PluginFilterTokenizer_c (
		IVexTokenizer * pTokenizer, const PluginTokenFilter_c * pFilter, const CVexString & sOptions )
		: CVexTokenFilter ( pTokenizer ), m_pFilter ( CVexRefcountedPtr<const PluginTokenFilter_c>::Share ( pFilter ) ),
		  m_sOptions ( sOptions )
	{
		// the build gives the real schema before the first document, and reports what is wrong then
		CVexString sError;
		PluginFilterTokenizer_c::SetFilterSchema ( {}, sError );
	}
	~PluginFilterTokenizer_c () override { Deinit (); }

	bool SetFilterSchema ( const vex::Vector_T<const char *> & dFields, CVexString & sError ) override
	{
		// The plugin gives up its state for the old fields before it gets new ones.
		Deinit ();
		char sMessage[PluginTokenFilter_c::ERROR_LEN] = "";
		// Zero from m_fnInit means success. A plugin without it counts as initialized, with null
		// as its user data.
		m_bInited = !m_pFilter->m_fnInit || !m_pFilter->m_fnInit ( &m_pUserdata, int ( dFields.GetLength () ),
												dFields.Begin (), m_sOptions.scstr (), sMessage );
		return m_bInited || Fail ( sMessage, sError );
	}
	bool SetFilterOptions ( const char * sOptions, CVexString & sError ) override
	{
		char sMessage[PluginTokenFilter_c::ERROR_LEN] = "";
		return !m_pFilter->m_fnBeginDocument || !m_pFilter->m_fnBeginDocument ( m_pUserdata, sOptions, sMessage ) ||
			   Fail ( sMessage, sError );
	}
	void BeginField ( int iField ) override
	{
		if ( m_bInited && m_pFilter->m_fnBeginField )
			m_pFilter->m_fnBeginField ( m_pUserdata, iField );
	}

	void SetBuffer ( const uint8_t * pText, int iLength ) override
	{
		// Extra tokens left from the last text are forgotten, and the end of the new one can be
		// reported again.
		m_bGotExtra = m_bEnded = false;
		CVexTokenFilter::SetBuffer ( pText, iLength );
	}
	void SetBufferPtr ( const char * sNewPtr ) override
	{
		m_bGotExtra = m_bEnded = false;
		CVexTokenFilter::SetBufferPtr ( sNewPtr );
	}

	uint8_t * GetToken () override
	{
		if ( m_bGotExtra )
			if ( uint8_t * sToken = GetExtraToken () )
				return sToken;
		// a part takes the place of a blended word that the plugin drops
		int iStep = 0;
		m_bTokenBoundary = false;
		while ( const uint8_t * sToken = m_bEnded ? nullptr : m_pTokenizer->GetToken () )
		{
			// Parts keep the step of their blended word. Behind one overshort word a blended word
			// has step 2: if it is dropped, its first part gets the 2; if it is returned, the next
			// call begins with 0 and the part shares its place.
			if ( !m_pTokenizer->TokenSharesPlace () )
				iStep = 1 + m_pTokenizer->GetOvershortCount ();
			// Collected over dropped words too, so that a boundary before one of them reaches the
			// next word returned.
			m_bTokenBoundary |= m_pTokenizer->GetBoundary ();
			// The plugin may write into this copy and return it, as Return copies the result
			// before the buffer is gone.
			uint8_t dPushed[VEX_TOKEN_BUFFER];
			vexCopyToken ( dPushed, reinterpret_cast<const char *> ( sToken ) );
			int iExtra = 0;
			m_iPositionDelta = iStep;
			if ( !m_bInited )
				return Return ( reinterpret_cast<char *> ( dPushed ) );
			const char * sResult = m_pFilter->m_fnPushToken (
				m_pUserdata, reinterpret_cast<char *> ( dPushed ), &iExtra, &m_iPositionDelta );
			m_bGotExtra = iExtra != 0;
			if ( sResult )
				return Return ( sResult );
		}

		// Whoever asks again at the end of a field gets nothing: the plugin hears of each end once.
		if ( m_bEnded || !m_bInited )
			return nullptr;
		// Set before the plugin is asked, so that once its last extra tokens are fetched, further
		// calls return null.
		m_bEnded = true;
		// Zero from m_fnEndField means that no tokens follow. Without this callback the plugin is
		// still asked for extra ones.
		if ( m_pFilter->m_fnEndField && !m_pFilter->m_fnEndField ( m_pUserdata ) )
			return nullptr;
		return GetExtraToken ();
	}

	// A delta of 3 means two skipped places; 0 or less means none, and a shared place.
	int GetOvershortCount () override { return std::max ( m_iPositionDelta - 1, 0 ); }
	bool TokenIsBlended () const override { return false; }
	bool TokenSharesPlace () const override { return m_iPositionDelta <= 0; }

	IVexTokenizer * Clone ( EVexTokenizerClone eMode ) const override
	{
		CVexRefcountedPtr<IVexTokenizer> pInner ( m_pTokenizer->Clone ( eMode ) );
		// The constructor runs m_fnInit again, so the clone has its own user data and begins
		// without fields.
		return new PluginFilterTokenizer_c ( pInner.Ptr (), m_pFilter.Ptr (), m_sOptions );
	}
	uint64_t GetSettingsFNV () const override
	{
		// The address tells plugins apart, so the result can be compared only within one process.
		return vexFNV64 ( m_sOptions.scstr (), m_sOptions.Length (),
			CVexTokenFilter::GetSettingsFNV () ^ reinterpret_cast<uintptr_t> ( m_pFilter.Ptr () ) );
	}

private:
	CVexRefcountedPtr<const PluginTokenFilter_c> m_pFilter;
	CVexString m_sOptions;
	// Belongs to the plugin, which sets it in m_fnInit and gets it back with each later call.
	void * m_pUserdata = nullptr;
	bool m_bInited = false; ///< until then words pass unchanged, as those of stopwords and wordforms
	// The next GetToken asks the plugin for an extra token before it reads on.
	bool m_bGotExtra = false;
	bool m_bEnded = false;
	// How far the current token lies behind the one before; the plugin may change it.
	int m_iPositionDelta = 0;
	uint8_t m_sToken[VEX_TOKEN_BUFFER];

	static bool Fail ( char ( &sMessage )[PluginTokenFilter_c::ERROR_LEN], CVexString & sError )
	{
		// The plugin may have filled the buffer to its last byte.
		sMessage[sizeof ( sMessage ) - 1] = '\0';
		return vexFail ( sError, "%s", sMessage );
	}
	void Deinit ()
	{
		// An m_fnInit that failed may still have left user data to free.
		if ( ( m_bInited || m_pUserdata ) && m_pFilter->m_fnDeinit )
			m_pFilter->m_fnDeinit ( m_pUserdata );
		m_bInited = false;
		m_pUserdata = nullptr;
	}
	/// A plugin's token can have any length, and its memory is the plugin's.
	uint8_t * Return ( const char * sToken )
	{
		vexCopyToken ( m_sToken, sToken );
		return m_sToken;
	}
	uint8_t * GetExtraToken ()
	{
		// An extra token takes the next place unless the plugin says otherwise, and no boundary of
		// the text belongs to it.
		m_iPositionDelta = 1;
		m_bTokenBoundary = false;
		const char * sToken =
			m_pFilter->m_fnGetExtraToken ? m_pFilter->m_fnGetExtraToken ( m_pUserdata, &m_iPositionDelta ) : nullptr;
		m_bGotExtra = sToken != nullptr;
		return sToken ? Return ( sToken ) : nullptr;
	}
};
} // namespace

IVexTokenizer * IVexTokenizer::CreatePluginFilter (
	IVexTokenizer * pTokenizer, const CVexString & sSpec, CVexString & sError )
{
	vex::Vector_T<CVexString> dParts;
	if ( !vexPluginParseSpec ( sSpec, dParts, sError ) )
		return nullptr;
	if ( dParts.IsEmpty () )
	{
		// The caller gets a reference of its own, just as with a new filter.
		pTokenizer->AddRef ();
		return pTokenizer;
	}

	CVexString sReason;
	CVexRefcountedPtr<PluginDesc_c> pPlugin (
		vexPluginAcquire ( dParts[0].scstr (), PLUGIN_INDEX_TOKEN_FILTER, dParts[1].scstr (), sReason ) );
	if ( !pPlugin )
	{
		vexFail ( sError, "INTERNAL ERROR: plugin %s:%s loaded ok but lookup fails, error: %s", dParts[0].scstr (),
			dParts[1].scstr (), sReason.scstr () );
		return nullptr;
	}
	// The cast relies on the type asked for above. The filter shares the plugin, which thus
	// outlives pPlugin.
	return new PluginFilterTokenizer_c (
		pTokenizer, static_cast<const PluginTokenFilter_c *> ( pPlugin.Ptr () ), dParts[2] );
}
