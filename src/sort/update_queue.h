// What takes the place of a queue when a query is run only for the documents that it finds. Nothing comes out of
// Flatten().

#pragma once

#include "index/attr_update.h"
#include "sort/match_queue.h"

/// Updates the attributes of every document, one batch at a time.
class CVexUpdateQueue final : public CVexMatchQueueTraits
{
public:
	/// Everything that the update names outlives the queue.
	CVexUpdateQueue ( int iBatch, CVexAttrUpdateEx * pUpdate, bool bIgnoreNonexistent, bool bStrict );

	bool IsGroupby () const override { return false; }
	bool Push ( const CVexMatch & tEntry ) override;
	bool PushGrouped ( const CVexMatch &, bool ) override { return false; }
	void Finalize ( IVexMatchProcessor & tProcessor, bool ) override;
	int Flatten ( CVexMatch *, int ) override;

private:
	CVexAttrUpdate m_tWork;
	CVexAttrUpdateEx * m_pUpdate;

	void DoUpdate ();
};

/// Lists the ids of the documents, as they come.
class CVexCollectQueue final : public CVexMatchQueueTraits
{
public:
	explicit CVexCollectQueue ( vex::Vector_T<uint64_t> * pDocids )
		: CVexMatchQueueTraits ( 1, false ), m_pDocids ( pDocids )
	{
	}

	bool IsGroupby () const override { return false; }
	bool Push ( const CVexMatch & tEntry ) override
	{
		m_iTotal++;
		m_pDocids->Add ( tEntry.m_uDocID );
		return true;
	}
	bool PushGrouped ( const CVexMatch &, bool ) override { return false; }
	void Finalize ( IVexMatchProcessor &, bool ) override {}
	int Flatten ( CVexMatch *, int ) override
	{
		m_iTotal = 0;
		return 0;
	}

private:
	vex::Vector_T<uint64_t> * m_pDocids;
};
