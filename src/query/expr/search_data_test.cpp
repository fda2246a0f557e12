// Expressions whose values come from plugins, and from the ranker and the sorter of a search.

#include "base/plugin_host.h"
#include "base/test_folder.h"
#include "index/ranker.h"
#include "index/ranking_data.h"
#include "query/expr/expr_fixture.h"

#include <gtest/gtest.h>

// Builds a small C plugin at run time and calls it over the fixture's documents, so that the
// argument passing is seen from the plugin's side. The plugin's static counter belongs to both
// functions: show_init hands out its address, show_deinit sets it to 0, and fails() counts in it.
TEST ( UserFunction, GetsEachKindOfArgument )
{
	TestFolder_c tFolder;
	vexPluginInit ( tFolder.Folder ().c_str () );
	ASSERT_TRUE ( tFolder.Compile ( "udf.so", "#include \"" VEX_SOURCE_DIR "/src/index/vexlorudf.h\""
											  R"(
#include <stdio.h>
#include <string.h>
int udf_ver () { return VEXLOR_UDF_VERSION; }
static int calls;
int show_init ( vexlor_udf_init * init, vexlor_udf_args * args, char * message )
{
	init->func_data = &calls;
	if ( args->arg_count != 1 )
		return 0;
	strcpy ( message, "show() needs more" );
	return 1;
}
void show_deinit ( vexlor_udf_init * init ) { *(int *)init->func_data = 0; }
char * show ( vexlor_udf_init * init, vexlor_udf_args * args, char * error )
{
	char * out = (char *)args->fn_malloc ( 200 );
	char * p = out;
	*p = 0;
	for ( int i = 0; i < args->arg_count; i++ )
	{
		void * v = args->arg_values[i];
		switch ( args->arg_types[i] )
		{
		case VEXLOR_UDF_TYPE_UINT32: p += sprintf ( p, "u%u ", *(unsigned *)v ); break;
		case VEXLOR_UDF_TYPE_INT64: p += sprintf ( p, "i%lld ", *(long long *)v ); break;
		case VEXLOR_UDF_TYPE_FLOAT: p += sprintf ( p, "f%g ", (double)*(float *)v ); break;
		case VEXLOR_UDF_TYPE_UINT32SET: p += sprintf ( p, "m%u ", v ? *(unsigned *)v : 0 ); break;
		case VEXLOR_UDF_TYPE_STRING:
		case VEXLOR_UDF_TYPE_JSON: p += sprintf ( p, "'%.*s' ", args->str_lengths[i], v ? (char *)v : "" ); break;
		}
	}
	return out;
}
long long fails ( vexlor_udf_init * init, vexlor_udf_args * args, char * error )
{
	*error = ++calls > 1;
	return calls;
}
)" ) );
	CVexString sError;
	// The type given here selects the C signature of the call, char * for STRINGPTR and long long
	// for BIGINT, so it has to agree with the source above.
	ASSERT_TRUE ( vexPluginCreate ( "udf.so", PLUGIN_FUNCTION, "show", VEX_ATTR_STRINGPTR, sError ) )
		<< sError.scstr ();
	ASSERT_TRUE ( vexPluginCreate ( "udf.so", PLUGIN_FUNCTION, "fails", VEX_ATTR_BIGINT, sError ) ) << sError.scstr ();

	ExprDocuments_c tDocs;
	// One quoted text per document. Integers arrive unsigned, hence 4294967295 for the last gid;
	// the m values show the first word of a set, which is its count, or 0 for a null set. Missing
	// JSON comes as null with length 0 and prints as ''.
	EXPECT_EQ ( "'u10 i-5 f1.5 m2 'alpha' '[1,5,3]' '10' ' 'u20 i7 f2.5 m0 '' '[]' '20' ' "
				"'u30 i-7 f9.5 m1 'a.b.c' '' '30' ' 'u4294967295 i0 f9 m2 '7 up' '' '4294967295' '",
		tDocs.Compute ( "show(gid,big,price,cats,tag,j.a,to_string(gid))" ) );
	// With one argument show_init returns 1, so the expression is refused and its message becomes
	// the error.
	EXPECT_EQ ( "show() needs more", tDocs.Compute ( "show(gid)" ) );
	// the second call sets the error flag, and there is no third
	EXPECT_EQ ( "1 0 0 0", tDocs.Compute ( "fails()" ) );
}

namespace
{
/// Stands for the ranker and the sorter of a search.
class SearchData_c : public IVexExtra
{
public:
	CVexMatch m_tWorst;
	// Handed out by its own address, one level above the match, so it has to be a member and not a
	// temporary.
	const CVexMatch * const m_pWorst = &m_tWorst;
	// The 4 counts the numbers that follow, which are pairs counted from zero: (0,2) and (1,0) are
	// printed as 1:3 and 2:1.
	vex::Vector_T<int> m_dSpans{ 4, 0, 2, 1, 0 };
	VexRankFactorsHash_t m_tTexts;
	VexFactorHash_t m_dBuckets{ 2 };
	/// One field with two words of the query, found 3 and 1 times.
	struct
	{
		uint32_t m_dWords[36];
		VexFactorHashEntry_t m_tEntry;
	} m_tPacked = {};
	CVexSchema m_tSchema;

	SearchData_c ()
	{
		m_tWorst.m_iWeight = 77;
		// Makes room for the slot written next. The weight set before it stays, as the expected 78
		// for min_top_weight()+1 shows.
		m_tWorst.Reset ( 2 );
		m_tWorst.m_pDynamic[1] = std::bit_cast<uint32_t> ( 2.5f );
		m_tTexts.Add ( "bm25=5", 1 );
		m_tSchema.AddField ( "title" );
		const uint32_t uHalf = std::bit_cast<uint32_t> ( 0.5f );
		// The parts have 8, 15, 9 and 4 words, 36 together; the assertion below holds the array to
		// that size.
		const uint32_t dWords[] = { 0, 5, 0, 1, 9, 1, 0, 0, /* field: */ 4, 0, 1, 2, 0, 0, 0, 0, 1, 1, 0, 0, 0, 0, 0,
			/* words: */ 2, 1, 1, 3, uHalf, 1, 2, 1, uHalf, /* counts: */ 3, 0, 3, 1 };
		static_assert ( sizeof ( dWords ) == sizeof ( m_tPacked.m_dWords ) );
		memcpy ( m_tPacked.m_dWords, dWords, sizeof ( dWords ) );
		// The block starts with its own size in bytes, 36 * 4 = 144.
		m_tPacked.m_dWords[0] = sizeof ( dWords );
		m_tPacked.m_tEntry.m_uDocID = 1;
		m_tPacked.m_tEntry.m_pPackedFactors = reinterpret_cast<uint8_t *> ( m_tPacked.m_dWords );
		m_dBuckets[0] = nullptr;
		m_dBuckets[1] = &m_tPacked.m_tEntry;
	}

private:
	bool ExtraDataImpl ( ExtraData_e eType, void ** ppResult ) override
	{
		switch ( eType )
		{
		case EXTRA_GET_DATA_ZONESPANS: *ppResult = &m_dSpans; return true;
		case EXTRA_GET_DATA_RANKFACTORS: *ppResult = &m_tTexts; return true;
		case EXTRA_GET_DATA_PACKEDFACTORS: *ppResult = &m_dBuckets; return true;
		case EXTRA_GET_QUEUE_WORST: *ppResult = const_cast<const CVexMatch **> ( &m_pWorst ); return true;
		// Not an address but the number 1 carried in the pointer: the sort value lies in slot 1 of
		// m_pDynamic, where the constructor put the bits of 2.5.
		case EXTRA_GET_QUEUE_SORTVAL: *ppResult = reinterpret_cast<void *> ( 1 ); return true;
		case EXTRA_GET_DATA_RANKER_STATE:
		{
			// Here the data flows the other way: *ppResult already points at the caller's
			// structure, which is filled in place instead of being replaced.
			ExtraRankerState_t & tState = *static_cast<ExtraRankerState_t *> ( *ppResult );
			tState.m_pSchema = &m_tSchema;
			tState.m_iTotalDocuments = 1;
			tState.m_iFields = 1;
			tState.m_iMaxQpos = 2;
			return true;
		}
		default: return false;
		}
	}
};
} // namespace

TEST ( RankingData, ComesFromTheSearch )
{
	ExprDocuments_c tDocs;
	SearchData_c tSearch;
	auto fnParse = [&] ( const char * sExpr, EVexAttr & eType )
	{
		CVexString sError;
		ExprPtr_t pExpr ( vexExprParse ( sExpr, tDocs.m_tSchema, &eType, nullptr, sError, nullptr ) );
		EXPECT_TRUE ( bool ( pExpr ) ) << sExpr << ": " << sError.scstr ();
		// Command takes a void *, which loses the type, so the pointer is first turned into that
		// of the base class the receiver works with.
		pExpr->Command ( VEX_EXPR_SET_EXTRA_DATA, static_cast<IVexExtra *> ( &tSearch ) );
		return pExpr;
	};
	// Each case is evaluated twice on one document, because rankfactors() hands its text over once
	// and is empty afterwards. In the last case the weight 2 doubles both counts: 6/6.3*0.5 +
	// 2/2.3*0.5 + 0.5 = 1.41097.
	const struct
	{
		const char * sExpr;
		const char * sFirst;
		const char * sSecond; ///< the same document again
	} dCases[] = {
		{ "min_top_weight()+1", "78", "78" },
		{ "min_top_sortval()+1", "3.5", "3.5" },
		{ "zonespanlist()", "' 1:3 2:1'", "' 1:3 2:1'" },
		{ "rankfactors()", "'bm25=5'", "''" },
		// 3/(1.2*0.25+3)*0.5 + 1/(1.2*0.25+1)*0.5 + 0.5
		{ "bm25f(1.2,0.75)", "1.33916", "1.33916" },
		{ "bm25f(1.2,0.75,{title=2})", "1.41097", "1.41097" },
	};
	for ( const auto & tCase : dCases )
	{
		EVexAttr eType = VEX_ATTR_NONE;
		ExprPtr_t pExpr = fnParse ( tCase.sExpr, eType );
		EXPECT_EQ ( tCase.sFirst, ExprDocuments_c::Print ( *pExpr, eType, tDocs.m_dMatches[0] ) ) << tCase.sExpr;
		EXPECT_EQ ( tCase.sSecond, ExprDocuments_c::Print ( *pExpr, eType, tDocs.m_dMatches[0] ) ) << tCase.sExpr;
	}

	EVexAttr eType = VEX_ATTR_NONE;
	ExprPtr_t pPacked = fnParse ( "packedfactors()", eType );
	EXPECT_EQ ( VEX_ATTR_FACTORS, eType );
	// The result is a copy that belongs to the caller, who releases it with delete[].
	const uint32_t * pCopy = pPacked->FactorEval ( tDocs.m_dMatches[0] );
	ASSERT_NE ( nullptr, pCopy );
	EXPECT_EQ ( 0, memcmp ( pCopy, tSearch.m_tPacked.m_dWords, sizeof ( tSearch.m_tPacked.m_dWords ) ) );
	delete[] pCopy;
	// The table has an entry for document 1 alone, so the second match yields null.
	EXPECT_EQ ( nullptr, pPacked->FactorEval ( tDocs.m_dMatches[1] ) );
}

// Checks what the parser reports through its output parameters, from which a search learns what it
// must prepare. The two options of packedfactors() turn the mask 3 into 5: bit 2 goes and bit 4
// comes.
TEST ( RankingData, IsAnnouncedToTheSearch )
{
	ExprDocuments_c tDocs;
	const struct
	{
		const char * sExpr;
		bool bWeight;
		bool bZones;
		uint32_t uFactors;
		EVexEvalStage eStage;
	} dCases[] = {
		{ "gid", false, false, 0, VEX_EVAL_FINAL },
		{ "weight()*2", true, false, 0, VEX_EVAL_FINAL },
		{ "zonespanlist()", false, true, 0, VEX_EVAL_PRESORT },
		{ "packedfactors()", false, false, 3, VEX_EVAL_FINAL },
		{ "packedfactors({no_atc=1, json=1})", false, false, 5, VEX_EVAL_FINAL },
		{ "bm25f(1.2,0.5)", false, false, 1, VEX_EVAL_FINAL },
	};
	for ( const auto & tCase : dCases )
	{
		CVexString sError;
		bool bWeight = false;
		bool bZones = false;
		uint32_t uFactors = 0;
		// A start value that no case expects, so a parse that leaves the stage unset is noticed.
		EVexEvalStage eStage = VEX_EVAL_STATIC;
		ExprPtr_t pExpr ( vexExprParse ( tCase.sExpr, tDocs.m_tSchema, nullptr, &bWeight, sError, nullptr,
			VEX_COLLATION_LIBC_CI, nullptr, &bZones, &uFactors, &eStage ) );
		EXPECT_TRUE ( bool ( pExpr ) ) << sError.scstr ();
		EXPECT_EQ ( tCase.bWeight, bWeight ) << tCase.sExpr;
		EXPECT_EQ ( tCase.bZones, bZones ) << tCase.sExpr;
		EXPECT_EQ ( tCase.uFactors, uFactors ) << tCase.sExpr;
		EXPECT_EQ ( tCase.eStage, eStage ) << tCase.sExpr;
	}
}
