// Hands documents to an index build: for each its id, its attribute row and, batch by batch, the hits of its texts;
// then what comes from queries of their own. The order of calls:
//
//   SetTokenizer, SetFieldFilter, SetStripHTML, SetDict, Setup
//   Connect, IterateStart, UpdateSchema, SetupMorphFields
//   IterateDocument until the current document's id is 0, and for each: IterateFieldMVAStart, IterateHits until null
//   IterateKillListStart, IterateKillListNext until false
//   IterateJoinedHits until the current document's id is 0
//   Disconnect
//   Connect, IterateMultivaluedStart, IterateMultivaluedNext until false, Disconnect
//   PostIndex
//
// Every operation that fails returns false or null with the reason.

#pragma once

#include "base/bitvec.h"
#include "index/index.h"
#include "text/dictionary/dictionary.h"
#include "text/field_filter.h"
#include "text/tokenizer.h"
#include "text/word_hit.h"

#include <memory>

class CVexHTMLStripper;

/// A batch of hits.
class IVexHits : public vex::Vector_T<CVexWordHit>
{
public:
	/// Drops a hit without a word.
	void AddHit ( uint64_t uDocid, uint64_t uWordid, uint32_t uPos )
	{
		if ( uWordid )
			Add ( CVexWordHit{ uDocid, uWordid, uPos } );
	}
};

/// The most hits of one batch.
constexpr int MAX_SOURCE_HITS = 32768;

/// A multi-value list inside a source's pool.
struct VexRange_t
{
	int m_iStart = 0;
	int m_iLength = 0;
};

class CVexSource : public CVexSourceSettings
{
public:
	CVexMatch m_tCurrentDoc;				 ///< the current document; its dynamic row holds the attributes
	vex::Vector_T<CVexString> m_dDocStrings; ///< its text and JSON attributes, one text an attribute
	vex::Vector_T<uint32_t> m_dDocMva;		 ///< its multi-value lists; word 0 is a placeholder

	explicit CVexSource ( const char * sName );
	virtual ~CVexSource ();
	CVexSource ( const CVexSource & ) = delete;
	CVexSource & operator= ( const CVexSource & ) = delete;

	// Each keeps a reference of its own.
	void SetTokenizer ( IVexTokenizer * pTokenizer );
	void SetDict ( CVexDict * pDict );
	virtual void SetFieldFilter ( IVexFieldFilter * pFilter );
	void Setup ( const CVexSourceSettings & tSettings );
	/// Finds the fields that morphology skips.
	[[nodiscard]] bool SetupMorphFields ( CVexString & sError );
	[[nodiscard]] bool SetStripHTML ( const char * sExtractAttrs, const char * sRemoveElements, bool bDetectParagraphs,
		const char * sZones, CVexString & sError );
	virtual void SetDumpRows ( FILE * ) {}

	virtual const CVexSourceStats & GetStats () { return m_tStats; }
	/// The first source of an index defines its schema, the others must agree with it.
	virtual bool UpdateSchema ( CVexSchema * pInfo, CVexString & sError );
	const CVexSchema & GetSchema () const { return m_tSchema; }
	const char * GetName () const { return m_tSchema.GetName (); }

	virtual bool Connect ( CVexString & sError ) = 0;
	virtual void Disconnect () = 0;
	virtual bool HasAttrsConfigured () = 0;
	virtual bool HasJoinedFields () { return false; }
	virtual bool IterateStart ( CVexString & sError ) = 0;
	virtual bool IterateDocument ( CVexString & sError ) = 0;
	virtual IVexHits * IterateHits ( CVexString & sError ) = 0;
	virtual IVexHits * IterateJoinedHits ( CVexString & sError );
	virtual bool IterateMultivaluedStart ( int iAttr, CVexString & sError ) = 0;
	/// The id is in the current document, the value in the first words of the pool.
	virtual bool IterateMultivaluedNext () = 0;
	virtual VexRange_t IterateFieldMVAStart ( int iAttr ) = 0;
	/// False without an error text when there is no kill-list.
	virtual bool IterateKillListStart ( CVexString & sError ) = 0;
	virtual bool IterateKillListNext ( uint64_t & uDocid ) = 0;
	/// After the index is complete and where it belongs.
	virtual void PostIndex () {}

protected:
	CVexRefcountedPtr<IVexTokenizer> m_pTokenizer;
	CVexRefcountedPtr<CVexDict> m_pDict;
	CVexRefcountedPtr<IVexFieldFilter> m_pFieldFilter;
	CVexSourceStats m_tStats;
	CVexSchema m_tSchema;
	std::unique_ptr<CVexHTMLStripper> m_pHtmlStripper;
	CVexBitvec m_tMorphFields; ///< where morphology applies; empty for all fields
	int m_iSkippedZeroIds = 0;
	int m_iSkippedMaxIds = 0;

	/// Turns ids that no document may have into 0 and counts them.
	uint64_t VerifyID ( uint64_t uID );
};

/// Sets the bit of every field but those in the list, which morphology skips; no bits at all when it skips none.
[[nodiscard]] bool ParseMorphFields ( const CVexString & sMorphology, const CVexString & sSkipFields,
	const vex::Vector_T<CVexColumnInfo> & dFields, CVexBitvec & tMorphFields, CVexString & sError );
