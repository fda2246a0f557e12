// Five documents, and a scan over them that treats a sorter as an index does: columns are computed stage by stage, and
// in the end the matches leave the index.

#pragma once

#include "base/json/test_json_text.h"
#include "index/expression.h"
#include "index/packed_attrs.h"
#include "sort/match_conversion.h"
#include "sort/test_search_cases.h"

#include <limits>

// Keeps the rows, strings and lists that matches point into, so it has to outlive any sorter that
// has scanned it but has not yet been made standalone. Values that don't fit a row are stored in
// the two pools, and the row holds their offset.
class SortedDocuments_c : public SearchedDocuments_i
{
public:
	static constexpr int COUNT = 5;
	CVexSchema m_tSchema;
	vex::Vector_T<uint8_t> m_dStrings;
	vex::Vector_T<uint32_t> m_dMva;

	SortedDocuments_c ()
	{
		for ( const auto & [sName, eType] : std::initializer_list<std::pair<const char *, EVexAttr>>{
				  { "gid", VEX_ATTR_INTEGER }, { "price", VEX_ATTR_FLOAT }, { "cats", VEX_ATTR_UINT32SET },
				  { "name", VEX_ATTR_STRING }, { "j", VEX_ATTR_JSON } } )
			m_tSchema.AddAttr ( { sName, eType }, false );
		// Both pools start with a filler, so no real entry has offset 0. Set stores 0 for an empty
		// list, which thus can't be mistaken for the first one.
		m_dStrings.Add ( 0 );
		m_dMva.Add ( 0 );
		const float fNan = std::numeric_limits<float>::quiet_NaN ();
		Set ( 0, 1, -2.5f, { 3, 7 }, "pear-green", "{\"kind\":\"b\",\"n\":5,\"tags\":[\"x\",\"y\"]}" );
		Set ( 1, 2, 4, { 7 }, "apple-red", "{\"kind\":\"a\",\"n\":50000000,\"tags\":[\"y\"]}" );
		Set ( 2, 1, 1.5f, {}, "pear-yellow", "{\"kind\":\"c\",\"n\":-1,\"flag\":true}" );
		// A price that is not a number, so that orders and aggregates meet one as well.
		Set ( 3, 2, fNan, { 3 }, "fig", "{\"kind\":\"a\",\"n\":7,\"tags\":[\"x\",\"y\",\"x\"]}" );
		Set ( 4, 1, -7, { 7, 9 }, "apple-green", "{\"n\":0,\"flag\":false,\"Größe, m\":1}" );
	}

	std::string Search ( const CVexQuery & tQuery, const std::vector<const char *> & dColumns = {},
		const CVexFilterSettings * pHaving = nullptr ) override
	{
		CVexString sError;
		// The settings get sError, which is read after vexCreateQueue has returned null. The text
		// is then the result of the search, so a test can compare errors like any other output.
		VexQueueSettings_t tSettings ( tQuery, m_tSchema, sError );
		tSettings.m_pAggrFilter = pHaving;
		const CVexScopedPtr<IVexMatchSorter> pSorter ( vexCreateQueue ( tSettings ) );
		if ( !pSorter )
			return sError.scstr ();
		Scan ( *pSorter );
		// Comes after the scan, since the final columns are computed with the schema that this
		// replaces.
		MakeStandalone ( *pSorter );
		return Print ( *pSorter, dColumns );
	}

	void Scan ( IVexMatchSorter & tSorter )
	{
		const IVexSchema & tSchema = *tSorter.GetSchema ();
		// Expressions read strings and lists through these pools, so they must have them before
		// the first match is computed.
		ExprMvaPool_t tMva{ m_dMva.Begin (), 0, true };
		for ( int i = 0; i < tSchema.GetAttrsCount (); i++ )
			if ( const auto & pExpr = tSchema.GetAttr ( i ).m_pExpr )
			{
				pExpr->Command ( VEX_EXPR_SET_MVA_POOL, &tMva );
				pExpr->Command ( VEX_EXPR_SET_STRING_POOL, m_dStrings.Begin () );
			}
		tSorter.SetMVAPool ( m_dMva.Begin (), true );
		tSorter.SetStringPool ( m_dStrings.Begin () );

		CVexMatch tMatch;
		for ( int i = 0; i < COUNT; i++ )
		{
			tMatch.Reset ( tSchema.GetDynamicSize () );
			tMatch.m_uDocID = uint64_t ( i + 1 );
			tMatch.m_iWeight = 1;
			tMatch.m_iTag = -1;
			// The match borrows the row, which isn't copied here.
			tMatch.m_pStatic = m_dRows[i].data ();
			// One match serves the whole loop, so pointers left from the last round are released
			// before new values overwrite them.
			tSchema.FreeDataPtrs ( tMatch );
			// The final stage is left out, as it has to run just for the matches that the sorter
			// still hands to Final_t.
			Compute ( tSchema, tMatch, VEX_EVAL_PREFILTER, VEX_EVAL_PRESORT );
			tSorter.Push ( tMatch );
		}
		tSchema.FreeDataPtrs ( tMatch );

		struct Final_t : IVexMatchProcessor
		{
			const IVexSchema & m_tSchema;
			explicit Final_t ( const IVexSchema & tSchema ) : m_tSchema ( tSchema ) {}
			void Process ( CVexMatch * pMatch ) override
			{
				Compute ( m_tSchema, *pMatch, VEX_EVAL_FINAL, VEX_EVAL_FINAL );
			}
		} tFinal ( tSchema );
		tSorter.Finalize ( tFinal, false );
	}

	void MakeStandalone ( IVexMatchSorter & tSorter )
	{
		// All matches come from the same documents, so the pools are the same whichever match is
		// asked about.
		class Conversion_c : public MatchesToNewSchema_c
		{
		public:
			Conversion_c ( const IVexSchema * pOld, const IVexSchema * pNew, SortedDocuments_c & tDocuments )
				: MatchesToNewSchema_c ( pOld, pNew ), m_tDocuments ( tDocuments )
			{
			}

		protected:
			VecTraits_T<const uint32_t> GetMVAPool ( const CVexMatch * ) override { return m_tDocuments.m_dMva; }
			VecTraits_T<const uint8_t> GetStringPool ( const CVexMatch * ) override { return m_tDocuments.m_dStrings; }
			bool GetArenaProhibitFlag ( const CVexMatch * ) override { return true; }

		private:
			SortedDocuments_c & m_tDocuments;
		};
		// Takes the schema over from the sorter. It has to stay alive through the conversion,
		// which reads by its locators, and is freed on return, when the sorter has the new one.
		const CVexScopedPtr<IVexSchema> pOld ( const_cast<IVexSchema *> ( tSorter.GetSchema () ) );
		CVexSchema * pNew = vexCreateStandaloneSchema ( *pOld );
		Conversion_c tConversion ( pOld.Ptr (), pNew, *this );
		tSorter.Finalize ( tConversion, false );
		tSorter.SetSchema ( pNew, true );
	}

private:
	std::vector<uint32_t> m_dRows[COUNT];

	static void Compute ( const IVexSchema & tSchema, CVexMatch & tMatch, EVexEvalStage eFirst, EVexEvalStage eLast )
	{
		// Stages are the outer loop, so a column can read any column of an earlier stage. Within a
		// stage the schema order counts, and a column sees those before it.
		for ( EVexEvalStage eStage = eFirst; eStage <= eLast; eStage = EVexEvalStage ( eStage + 1 ) )
			for ( int i = 0; i < tSchema.GetAttrsCount (); i++ )
			{
				const CVexColumnInfo & tCol = tSchema.GetAttr ( i );
				if ( !tCol.m_pExpr || tCol.m_eStage != eStage )
					continue;
				if ( tCol.m_eAttrType == VEX_ATTR_FLOAT )
					tMatch.SetAttrFloat ( tCol.m_tLocator, tCol.m_pExpr->Eval ( tMatch ) );
				else if ( tCol.m_eAttrType == VEX_ATTR_STRINGPTR )
				{
					// The string that the match holds is freed before its pointer is overwritten,
					// or it would leak.
					vexDeallocatePacked ( reinterpret_cast<const uint8_t *> ( tMatch.GetAttr ( tCol.m_tLocator ) ) );
					tMatch.SetAttr (
						tCol.m_tLocator, reinterpret_cast<uint64_t> ( tCol.m_pExpr->StringEvalPacked ( tMatch ) ) );
				}
				else if ( tCol.m_eAttrType == VEX_ATTR_BIGINT || tCol.m_eAttrType == VEX_ATTR_JSON_FIELD )
					tMatch.SetAttr ( tCol.m_tLocator, uint64_t ( tCol.m_pExpr->Int64Eval ( tMatch ) ) );
				else
					tMatch.SetAttr ( tCol.m_tLocator, uint32_t ( tCol.m_pExpr->IntEval ( tMatch ) ) );
			}
	}

	// Stores a packed length followed by the bytes, and returns the offset of the length: "fig"
	// becomes the prefix for 3 and then three bytes. The offset is taken before anything is
	// appended.
	uint32_t AddBytes ( const void * pData, int iLength )
	{
		const uint32_t uOffset = uint32_t ( m_dStrings.GetLength () );
		uint8_t dLength[3];
		const int iBytes = vexPackStrlen ( dLength, iLength );
		m_dStrings.Append ( { dLength, iBytes } );
		m_dStrings.Append ( { static_cast<const uint8_t *> ( pData ), iLength } );
		return uOffset;
	}

	void Set ( int i, uint32_t uGid, float fPrice, const std::vector<uint32_t> & dCats, const char * sName,
		const char * sJson )
	{
		uint32_t uCats = 0;
		if ( !dCats.empty () )
		{
			// A list is its length followed by its values. The first document's { 3, 7 } makes the
			// pool 0, 2, 3, 7 and its offset 1.
			uCats = uint32_t ( m_dMva.GetLength () );
			m_dMva.Add ( uint32_t ( dCats.size () ) );
			for ( uint32_t uCat : dCats )
				m_dMva.Add ( uCat );
		}
		const auto dBlob = ParseJson ( sJson );
		// The values stand in the order in which the constructor adds the attributes, and the loop
		// below matches them by position. The price goes in as the bits of the float.
		const uint64_t dValues[] = { uGid, std::bit_cast<uint32_t> ( fPrice ), uCats,
			AddBytes ( sName, int ( strlen ( sName ) ) ), AddBytes ( dBlob.Begin (), int ( dBlob.GetLength () ) ) };
		m_dRows[i].resize ( size_t ( m_tSchema.GetStaticSize () ) );
		for ( int iAttr = 0; iAttr < m_tSchema.GetAttrsCount (); iAttr++ )
			vexSetRowAttr ( m_dRows[i].data (), m_tSchema.GetAttr ( iAttr ).m_tLocator, dValues[iAttr] );
	}
};
