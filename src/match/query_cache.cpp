#include "match/query_cache.h"

#include "base/locks.h"
#include "base/refcount.h"
#include "base/vector.h"

class QcacheEntry_c : public IVexRefcountedMT
{
public:
	int64_t m_iIndexId = -1;
};

class Qcache_c
{
public:
	void DeleteIndex ( int64_t iIndexId )
	{
		CVexScopedLock<CVexMutex> tLock ( m_tMutex );
		for ( int64_t i = m_dEntries.GetLength () - 1; i >= 0; i-- )
			if ( m_dEntries[i]->m_iIndexId == iIndexId )
				m_dEntries.RemoveFast ( i );
	}

private:
	CVexMutex m_tMutex;
	vex::Vector_T<CVexRefcountedPtr<QcacheEntry_c>> m_dEntries;
};

static Qcache_c g_tQcache;

void QcacheDeleteIndex ( int64_t iIndexId )
{
	g_tQcache.DeleteIndex ( iIndexId );
}
