// Collects the changes of one transaction of a live index: added and replaced documents, and ids to delete. The index
// makes a segment of them at commit.
//
// The order of changes counts. A replace drops earlier copies of its document, an insert loses to one, and a delete
// drops the copies before it and frees the id.

#pragma once

#include "base/open_hash.h"
#include "index/match.h"
#include "index/schema.h"
#include "rt/keyword_blob_dict.h"
#include "rt/live_index.h"
#include "rt/segment.h"
#include "text/word_hit.h"

#include <atomic>
#include <memory>

class CVexSource_StringVector;

class RtAccum_t final : public IVexRtAccum
{
public:
	/// Of all that a transaction collects. Longer parts could not be loaded again, nor all of them go to the log. Tests
	/// set less.
	static inline int64_t m_iMaxBytes = int64_t ( 3 ) << 29;

	RtAccum_t ();
	~RtAccum_t () override;
	RtAccum_t ( const RtAccum_t & ) = delete;
	RtAccum_t & operator= ( const RtAccum_t & ) = delete;
	/// The given one or, for null, the calling thread's own.
	static RtAccum_t & Get ( IVexRtAccum * pAccum );

	/// Binds it to an index; false with the reason while it has changes of another one.
	[[nodiscard]] bool Bind ( IVexRtIndex * pIndex, CVexString & sError );
	/// Before each document, with the schema and settings of the bound index locked. The version counts their changes;
	/// false when there are documents of another one.
	[[nodiscard]] bool SetupTexts ( const SegmentFormat_t & tFormat, int64_t iSettingsVersion );
	/// Drops all changes.
	void Cleanup ();
	/// An index that is about to go frees the accumulators of all threads.
	static void ReleaseIndex ( const CVexIndex * pIndex );
	/// Null when there is no transaction.
	IVexRtIndex * GetIndex () const { return IsEmpty () ? nullptr : m_pOwnerIndex.load (); }
	/// The state of schema and settings that the documents were made for.
	int64_t GetSettingsVersion () const { return m_iSettingsVersion; }
	const SegmentFormat_t & GetFormat () const { return m_tFormat; }
	bool IsEmpty () const { return m_dChanges.IsEmpty (); }

	/// The dictionary to index documents with.
	CVexDict * GetDict () const { return m_pWorkDict.Ptr (); }
	void GrabLastWarning ( CVexString & sWarning );
	/// What cuts texts into hits, kept from one document to the next; whoever binds the accumulator fills it.
	std::unique_ptr<CVexSource_StringVector> m_pSource;
	int64_t m_iTextBytes = 0; ///< of the documents so far

	/// False with the reason when the transaction would get too long. What it has stays.
	[[nodiscard]] bool HasRoom ( int64_t iBytes, CVexString & sError ) const;
	/// The hits are in the order of the text. False with the reason for a value that is too long, or without room.
	[[nodiscard]] bool AddDocument ( VecTraits_T<const CVexWordHit> dHits, const CVexMatch & tDoc, bool bReplace,
		const CVexSchema & tSchema, const RtValues_t & tValues, CVexString & sError, CVexString & sWarning );
	[[nodiscard]] bool DeleteDocuments ( VecTraits_T<const uint64_t> dIds, CVexString & sError );
	/// The last change of the document was to delete it.
	bool IsDeleted ( uint64_t uID );

	/// Null when no document is left. The changes stay until Cleanup().
	SegmentPtr_t CreateSegment ();
	/// The ids that lose their older documents, ascending and unique.
	vex::Vector_T<uint64_t> GetKilledIds () const;

private:
	enum class Change_e : uint8_t
	{
		INSERT,
		REPLACE,
		DELETE
	};
	struct Change_t
	{
		uint64_t m_uID;
		Change_e m_eKind;
		int m_iDoc; ///< number of the document, in the order of adding; -1 for none
	};

	std::atomic<IVexRtIndex *> m_pOwnerIndex{ nullptr }; ///< whoever drops an index looks at it, too
	int64_t m_iIndexId = -1;							 ///< of the last owner
	int64_t m_iSettingsVersion = 0;
	int64_t m_iPluginChanges = 0; ///< when the source got its token filter
	SegmentFormat_t m_tFormat;
	CVexRefcountedPtr<CVexDict> m_pWorkDict;
	CRtDictKeywords * m_pKeywordWrapper = nullptr; ///< the same; null without dict=keywords

	vex::Vector_T<Change_t> m_dChanges;
	CVexHash<bool> m_hDeleted{ 0 }; ///< by document: what IsDeleted() knows of the first changes
	int64_t m_iHashedChanges = 0;
	VexTightVector_T<CVexWordHit> m_dHitBuffer;
	int64_t m_iLargeRoom = 0;		   ///< for the hits of the last large transaction
	vex::Vector_T<int64_t> m_dHitEnds; ///< behind the hits of each document
	CVexRefcountedPtr<RtRows_t> m_pRows;
	int64_t m_iWordBytes = 1; ///< of the documents that are there

	void SetupDict ();
	[[nodiscard]] bool CheckDocument ( VecTraits_T<const CVexWordHit> dHits, const CVexSchema & tSchema,
		const RtValues_t & tValues, CVexString & sError ) const;
	vex::Vector_T<int> GetSurvivors () const;
	VexTightVector_T<CVexWordHit> SortHits ( const vex::Vector_T<int> & dDocs ) const;
	void WriteWords ( VecTraits_T<CVexWordHit> dHits, RtStreams_t & tStreams ) const;
};
