// Rewrites the raw text of a field before it is stripped and cut into words.

#pragma once

#include "base/refcount.h"
#include "text/index_settings.h"

class IVexFieldFilter : public IVexRefcountedMT
{
public:
	/// Fills dOut with the new text and four zero bytes, and returns the text's length. dOut stays empty when nothing
	/// changed: a text may well change to nothing, and then the length is 0 too.
	virtual int Apply ( const uint8_t * pText, int iLength, vex::Vector_T<uint8_t> & dOut, bool bQuery ) = 0;
	virtual void GetSettings ( CVexFieldFilterSettings & tSettings ) const = 0;
	/// Shares the patterns of this filter.
	virtual IVexFieldFilter * Clone () const = 0;

	/// Keeps a reference of its own.
	void SetParent ( IVexFieldFilter * pParent );

protected:
	CVexRefcountedPtr<IVexFieldFilter> m_pParent;
};

/// The text of a search as the filter, if there is one, has changed documents: the text itself, one in the buffer, or
/// null.
const char * vexFilterQueryText (
	const IVexFieldFilter * pFilter, const char * sQuery, vex::Vector_T<uint8_t> & dBuffer );

/// Leaves out the rules that fail; the last of them is in the error text.
IVexFieldFilter * vexCreateRegexpFilter ( const CVexFieldFilterSettings & tFilterSettings, CVexString & sError );

// The linguistic processor for Chinese is not part of this system: these say so, and change nothing.
IVexFieldFilter * vexCreateRLPFilter ( IVexFieldFilter * pParent, CVexString & sError );
bool vexRLPCheckConfig ( CVexIndexSettings & tSettings, CVexString & sError );
bool vexSpawnRLPFilter ( CVexRefcountedPtr<IVexFieldFilter> & pFieldFilter, const CVexIndexSettings & tIndexSettings,
	const CVexTokenizerSettings & tTokSettings, const char * sIndexName, CVexString & sError );
void vexConfigureRLP ( const CVexConfigSection & hCommon );
void vexRLPDone ();
