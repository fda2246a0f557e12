// Where the words that match a wildcard keyword come from: each kind of index answers from its dictionary.
//
//   IVexWordlist::Args_t tArgs ( ... );
//   tWordlist.GetPrefixedWords ( ..., tArgs );    one search for each Args_t

#pragma once

#include "base/refcount.h"
#include "base/vector.h"
#include "index/search_limits.h"
#include "query/query_keyword.h"
#include "text/index_settings.h"

struct VexExpanded_t
{
	int m_iNameOff; ///< of its text in the text buffer
	int m_iDocs;
	int m_iHits;
};

class IVexWordlist
{
public:
	struct Args_t
	{
		// what is wanted
		const bool m_bPayload;		 ///< rare words may be merged into a payload
		const int m_iExpansionLimit; ///< for words, and apart from them for what the payload merges; 0 for none
		const bool m_bHasExactForms; ///< the words of interest begin with the mark of exact forms
		const EVexHitless m_eHitless;
		const void * const m_pIndexData;	  ///< for the source's own use
		SearchLimits_c * m_pLimits = nullptr; ///< of the search, if it is one
		bool m_bNeedsAll = false;			  ///< without some of the words its answer would be wrong

		// what was found
		vex::Vector_T<VexExpanded_t> m_dExpanded;
		CVexScopedPtr<IVexExpansionPayload> m_pPayload;
		int m_iTotalDocs = 0;
		int m_iTotalHits = 0;
		bool m_bCut = false; ///< there was no time for more

		Args_t (
			bool bPayload, int iExpansionLimit, bool bHasExactForms, EVexHitless eHitless, const void * pIndexData )
			: m_bPayload ( bPayload ), m_iExpansionLimit ( iExpansionLimit ), m_bHasExactForms ( bHasExactForms ),
			  m_eHitless ( eHitless ), m_pIndexData ( pIndexData )
		{
			m_dExpanded.Reserve ( 2048 );
			m_sBuf.Reserve ( 2048 * 42 * 3 );
		}

		void AddExpanded ( const uint8_t * pWord, int iLength, int iDocs, int iHits )
		{
			m_dExpanded.Add ( { int ( m_sBuf.GetLength () ), iDocs, iHits } );
			char * pText = m_sBuf.AddN ( iLength + 1 );
			memcpy ( pText, pWord, size_t ( iLength ) );
			pText[iLength] = '\0';
		}
		/// To be asked for each block of words. Reading what was found so far will take so many nanoseconds.
		bool MustEnd ( int64_t iNanos )
		{
			if ( m_pLimits && !m_bCut )
				m_bCut = m_bNeedsAll ? m_pLimits->MustStop ( false ) : m_pLimits->MustEndWords ( iNanos );
			return m_bCut;
		}
		/// What was found is no use.
		bool IsInVain () const { return m_bCut && m_bNeedsAll; }
		/// Until the next AddExpanded().
		const char * GetWordExpanded ( int i ) const { return m_sBuf.Begin () + m_dExpanded[i].m_iNameOff; }

	private:
		vex::Vector_T<char> m_sBuf;
	};

	virtual ~IVexWordlist () = default;
	/// The words that begin with the prefix and match the pattern. The prefix may begin with the mark of exact forms,
	/// which the pattern does not have.
	virtual void GetPrefixedWords (
		const char * sPrefix, int iLength, const char * sWildcard, Args_t & tArgs ) const = 0;
	/// The words that match the pattern; the infix is a part of it without wildcards.
	virtual void GetInfixedWords ( const char * sInfix, int iLength, const char * sWildcard, Args_t & tArgs ) const = 0;
};

/// Owns what the expansion of a query's keywords found: the keywords only point to it.
using CVexScopedPayload = vex::Vector_T<CVexScopedPtr<IVexExpansionPayload>>;
