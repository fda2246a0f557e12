// Each input is the life of a live index: documents come, change and go, while it is saved, merged and opened anew. It
// must find what a plain table of them has.

#include "probe/asked_fixture.h"

#include <map>

namespace
{
// The position is the bit in m_uWords: common is 1, red 2, fox 4 and dog 8.
constexpr const char * WORDS[] = { "common", "red", "fox", "dog" };

struct Doc_t
{
	uint32_t m_uGid;
	uint32_t m_uWords; ///< a bit for each
};

/// The input, and zeros behind it.
struct Bytes_t
{
	const uint8_t * m_pNext;
	const uint8_t * m_pEnd;

	// A step that lacks bytes gets zeros, so each input is valid whatever its length.
	uint8_t Get () { return m_pNext < m_pEnd ? *m_pNext++ : 0; }
};

// Each change goes to the engine and to m_hDocs alike, and the searches must agree with the table.
// The engine outlives a life, the table does not.
class Life_c
{
public:
	explicit Life_c ( Bytes_t tInput ) : m_tInput ( tInput ) {}

	void Run ()
	{
		constexpr int MAX_STEPS = 60;
		// The engine still has the documents of the previous input, while the table starts empty.
		Do ( "truncate" );
		for ( int i = 0; i < MAX_STEPS && m_tInput.m_pNext < m_tInput.m_pEnd; i++ )
		{
			// The low two bits choose the step and the rest its size: 40 replaces 11 documents, 9
			// deletes one. A step replaces 64 at most.
			const uint8_t uStep = m_tInput.Get ();
			switch ( uStep % 4 )
			{
			case 0: Replace ( GetID (), 1 + uStep / 4 ); break;
			case 1: Delete ( GetID (), 1 + uStep / 16 ); break;
			case 2: Update ( GetID () ); break;
			default: Maintain ( uStep / 4 ); break;
			}
		}
		Compare ();
	}

private:
	static constexpr const char * INDEX = "i";
	Bytes_t m_tInput;
	std::map<uint64_t, Doc_t> m_hDocs;
	int m_iSlowSteps = 0;

	static AskedEngine_c & Engine ()
	{
		static AskedEngine_c tEngine ( { INDEX }, "rt_field = title\nrt_attr_uint = gid\n" );
		return tEngine;
	}
	static JsonObj_c Do ( const char * sWhat, const std::string & sMore = "" )
	{
		return Engine ().Do ( sWhat, INDEX, sMore );
	}
	/// Some lie side by side, others far apart.
	uint64_t GetID ()
	{
		// The multiplication wraps around and scatters the ids, and the shift clears the top bit,
		// so they fit a signed number.
		const uint8_t u = m_tInput.Get ();
		return u < 160 ? u + 1 : u * 0x9E3779B97F4A7C15ull >> 1;
	}

	void Replace ( uint64_t uID, int iCount )
	{
		// With u at 10 the first document gets gid 1 and the word "common". The next id is 2
		// higher, and u becomes 71, which gives gid 8 and the first three words.
		for ( uint32_t u = m_tInput.Get (); iCount--; uID += 1 + u % 3, u = u * 7 + 1 )
		{
			const Doc_t tDoc = m_hDocs[uID] = { u % 9, u / 9 & 15 };
			std::string sText;
			for ( uint32_t i = 0; i < 4; i++ )
				sText += tDoc.m_uWords >> i & 1 ? std::string ( WORDS[i] ) + " " : "";
			Do ( "replace", R"(,"doc":{"id":)" + std::to_string ( uID ) + R"(,"title":")" + sText + R"(","gid":)" +
								std::to_string ( tDoc.m_uGid ) + "}" );
		}
		Do ( "commit" );
	}
	void Delete ( uint64_t uID, int iCount )
	{
		std::string sIds;
		// The ids follow each other whether or not such documents exist, so deleting missing ones
		// is tried as well.
		for ( ; iCount--; uID++ )
		{
			sIds += ( sIds.empty () ? "" : "," ) + std::to_string ( uID );
			m_hDocs.erase ( uID );
		}
		Do ( "delete", ",\"ids\":[" + sIds + "]" );
		Do ( "commit" );
	}
	void Update ( uint64_t uID )
	{
		const uint32_t uGid = m_tInput.Get () % 16;
		const JsonObj_c tAnswer =
			Do ( "update", R"(,"values":{"gid":{")" + std::to_string ( uID ) + "\":" + std::to_string ( uGid ) + "}}" );
		// An update needs no commit, and it must report 1 for a document in the table and 0 for
		// any other.
		const auto tFound = m_hDocs.find ( uID );
		if ( tAnswer.GetItem ( "updated" ).IntVal () != ( tFound != m_hDocs.end () ) )
			AskedEngine_c::Fail ( "another number of documents was updated" );
		if ( tFound != m_hDocs.end () )
			tFound->second.m_uGid = uGid;
	}
	/// These write files.
	void Maintain ( int iHow )
	{
		// Counted over the whole life; from the ninth on they are skipped, comparisons included.
		constexpr int MAX_SLOW = 8;
		if ( ++m_iSlowSteps > MAX_SLOW )
			return;
		switch ( iHow % 6 )
		{
		case 0:
		case 1: Do ( "chunk" ); break;
		case 2: Do ( "optimize" ); break;
		case 3: Do ( "flush" ); break;
		// The next request opens the index again, and nothing committed may be missing then.
		case 4: Engine ().Close ( INDEX ); break;
		default: Compare (); break;
		}
	}

	template <typename FN> void CompareSearch ( const std::string & sSearch, const FN & fnMatches ) const
	{
		std::string sExpected, sFound;
		for ( const auto & [uID, tDoc] : m_hDocs )
			if ( fnMatches ( tDoc ) )
				sExpected += std::to_string ( uID ) + "=" + std::to_string ( tDoc.m_uGid ) + " ";
		// Sorted by id like the table. The limit is never reached, as 60 steps of 64 documents
		// make 3840.
		const JsonObj_c tAnswer = Do ( "search", R"(,"sort":"id asc","limit":5000,"max_matches":5000)" + sSearch );
		for ( const JsonObj_c tMatch : tAnswer.GetItem ( "matches" ) )
			sFound += std::string ( tMatch.GetItem ( "id" ).AsString ().cstr () ) + "=" +
					  tMatch.GetItem ( "gid" ).AsString ().cstr () + " ";
		if ( sFound != sExpected )
			AskedEngine_c::Fail ( sSearch + "\nfound " + sFound + "\nnot   " + sExpected );
	}
	void Compare () const
	{
		CompareSearch ( "", [] ( const Doc_t & ) { return true; } );
		// 10 masks red and dog, and 8 remains only if dog is there without red.
		CompareSearch ( R"(,"query":"dog -red")", [] ( const Doc_t & t ) { return ( t.m_uWords & 10 ) == 8; } );
		CompareSearch ( R"(,"query":"common | fox","ranker":"none","filters":[{"attr":"gid","range":[2,6]}])",
			[] ( const Doc_t & t ) { return t.m_uWords & 5 && t.m_uGid >= 2 && t.m_uGid <= 6; } );
		// The index also checks its own structure, which can be broken while searches still answer
		// correctly.
		const JsonObj_c tChecked = Do ( "check" );
		if ( tChecked.GetItem ( "failures" ).IntVal () )
			AskedEngine_c::Fail ( tChecked.GetItem ( "text" ).SzVal () );
	}
};
} // namespace

extern "C" int LLVMFuzzerTestOneInput ( const uint8_t * pData, size_t uSize )
{
	Life_c ( { pData, pData + uSize } ).Run ();
	return 0;
}
