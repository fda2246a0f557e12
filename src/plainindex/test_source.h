// Documents of a test: lines of tab-separated columns, the document id first.

#pragma once

#include "source/source.h"

#include <cstdlib>
#include <sstream>
#include <string>
#include <vector>

// Delivers documents from a string through the CVexSource interface. The constructor turns the
// column list into the schema and notes in which order the columns stand in a line. After
// Connect(), IterateDocument() reads one line at a time, sets the attributes and collects the
// hits, which IterateHits() then hands out. Joined texts, query lists and the kill list come from
// the public vectors and share m_uNext as their position, so one of them has to be read out before
// the next begins.
class TestSource_c : public CVexSource
{
public:
	std::string m_sLines;
	bool m_bBreak = false;									 ///< fails where the lines end
	std::vector<std::pair<uint64_t, uint32_t>> m_dQueryMvas; ///< what the query of "mvaquery" columns delivers
	std::vector<uint64_t> m_dKillList;
	std::vector<std::pair<uint64_t, std::string>> m_dJoined; ///< texts that a query adds to the last field
	uint32_t m_uJoinedPos = 1;								 ///< of their first words

	/// Columns as "title:field gid:uint" with the types that AddColumn() knows.
	TestSource_c ( const std::string & sColumns, const std::string & sLines )
		: CVexSource ( "test" ), m_sLines ( sLines )
	{
		std::istringstream tColumns ( sColumns );
		for ( std::string sColumn; tColumns >> sColumn; )
		{
			size_t uColon = sColumn.find ( ':' );
			AddColumn ( sColumn.substr ( 0, uColon ), sColumn.substr ( uColon + 1 ) );
		}
		// Has to follow the columns: the row, the strings and the ranges get their sizes from the
		// finished schema.
		m_tCurrentDoc.Reset ( m_tSchema.GetRowSize () );
		m_dDocStrings.Resize ( m_tSchema.GetAttrsCount () );
		m_dMvaRanges.resize ( size_t ( m_tSchema.GetAttrsCount () ) );
	}

	bool Connect ( CVexString & ) override
	{
		// Each connection starts over, so one object can deliver its lines several times. Joined
		// texts have no start call and count from the position set here.
		m_tLines = std::istringstream ( m_sLines );
		m_uNext = 0;
		return true;
	}
	void Disconnect () override {}
	bool HasAttrsConfigured () override { return m_tSchema.GetAttrsCount () > 0; }
	bool IterateStart ( CVexString & ) override { return true; }

	bool IterateDocument ( CVexString & sError ) override
	{
		std::string sLine;
		// Zero stays when the lines run out: success with id 0 is the end, unless m_bBreak makes
		// it an error. A line that doesn't start with a number gives 0, too.
		m_tCurrentDoc.m_uDocID = 0;
		if ( !std::getline ( m_tLines, sLine ) )
			return !m_bBreak || vexFail ( sError, "source broke" );
		std::istringstream tLine ( sLine );
		std::string sValue;
		std::getline ( tLine, sValue, '\t' );
		m_tCurrentDoc.m_uDocID = std::strtoull ( sValue.c_str (), nullptr, 10 );
		m_tStats.m_iTotalDocuments++;
		// Word 0 stays unused, so the lists of a line start at word 1 or later.
		m_dDocMva.Resize ( 1 );
		m_dHits.Resize ( 0 );
		m_bHits = true;
		for ( const Column_t & tColumn : m_dColumns )
		{
			// At the end of the stream getline() leaves the string as it was. Without clear() a
			// short line would repeat its last value in the missing columns; so they are empty, or
			// 0 for numbers.
			if ( !std::getline ( tLine, sValue, '\t' ) )
				sValue.clear ();
			if ( tColumn.m_bField )
				AddHits ( tColumn.m_iIndex, sValue );
			else
				SetAttr ( tColumn.m_iIndex, sValue );
		}
		return true;
	}
	// The hits of a document come in one batch: the first call clears the flag, and the next ones
	// return null until another line is read.
	IVexHits * IterateHits ( CVexString & ) override { return std::exchange ( m_bHits, false ) ? &m_dHits : nullptr; }
	bool HasJoinedFields () override { return !m_dJoined.empty (); }
	IVexHits * IterateJoinedHits ( CVexString & ) override
	{
		// One call collects the words of all joined texts. The position stays at the end, so
		// another call gives an empty batch and id 0.
		m_dHits.Resize ( 0 );
		for ( ; m_uNext < m_dJoined.size (); m_uNext++ )
		{
			m_tCurrentDoc.m_uDocID = m_dJoined[m_uNext].first;
			AddHits ( m_tSchema.GetFieldsCount () - 1, m_dJoined[m_uNext].second, m_uJoinedPos );
		}
		// as the source of SQL databases does: behind the last document the id only tells of hits
		m_tCurrentDoc.m_uDocID = !m_dHits.IsEmpty ();
		return &m_dHits;
	}
	VexRange_t IterateFieldMVAStart ( int iAttr ) override { return m_dMvaRanges[size_t ( iAttr )]; }

	bool IterateMultivaluedStart ( int, CVexString & ) override
	{
		// The attribute number isn't looked at: with several "mvaquery" columns each gets the same
		// pairs.
		m_uNext = 0;
		return true;
	}
	bool IterateMultivaluedNext () override
	{
		if ( m_uNext == m_dQueryMvas.size () )
			return false;
		// Low word first, as SetAttr() stores 64-bit values. The high one is 0 because the pairs
		// hold 32 bits.
		m_dDocMva.Resize ( 2 );
		m_dDocMva[1] = 0;
		std::tie ( m_tCurrentDoc.m_uDocID, m_dDocMva[0] ) = m_dQueryMvas[m_uNext++];
		return true;
	}
	bool IterateKillListStart ( CVexString & ) override
	{
		m_uNext = 0;
		return !m_dKillList.empty ();
	}
	bool IterateKillListNext ( uint64_t & uDocid ) override
	{
		if ( m_uNext == m_dKillList.size () )
			return false;
		uDocid = m_dKillList[m_uNext++];
		return true;
	}

private:
	// The index counts within its own kind: "title:field gid:uint body:field" gives field 0,
	// attribute 0 and field 1.
	struct Column_t
	{
		bool m_bField;
		int m_iIndex;
	};
	std::vector<Column_t> m_dColumns;
	std::vector<VexRange_t> m_dMvaRanges;
	std::istringstream m_tLines;
	IVexHits m_dHits;
	bool m_bHits = false;
	size_t m_uNext = 0;

	void AddColumn ( const std::string & sName, const std::string & sType )
	{
		if ( sType == "field" )
		{
			m_dColumns.push_back ( { true, m_tSchema.GetFieldsCount () } );
			m_tSchema.AddField ( sName.c_str () );
			return;
		}
		const struct
		{
			const char * sName;
			EVexAttr eType;
			int iBits;
		} dTypes[] = { { "uint", VEX_ATTR_INTEGER, -1 }, { "uint3", VEX_ATTR_INTEGER, 3 },
			{ "timestamp", VEX_ATTR_TIMESTAMP, -1 }, { "bool", VEX_ATTR_BOOL, -1 }, { "float", VEX_ATTR_FLOAT, -1 },
			{ "bigint", VEX_ATTR_BIGINT, -1 }, { "string", VEX_ATTR_STRING, -1 }, { "json", VEX_ATTR_JSON, -1 },
			{ "mva", VEX_ATTR_UINT32SET, -1 }, { "mva64", VEX_ATTR_INT64SET, -1 },
			{ "mvaquery", VEX_ATTR_UINT32SET, -1 }, { "length", VEX_ATTR_TOKENCOUNT, -1 } };
		for ( const auto & tType : dTypes )
		{
			if ( sType != tType.sName )
				continue;
			CVexColumnInfo tAttr ( sName.c_str (), tType.eType );
			tAttr.m_tLocator.m_iBitCount = tType.iBits;
			// A "mvaquery" column differs from "mva" only by this source. It still takes a place
			// in each line.
			if ( vexIsMvaAttr ( tType.eType ) )
				tAttr.m_eSrc = sType == "mvaquery" ? VEX_ATTRSRC_QUERY : VEX_ATTRSRC_FIELD;
			m_dColumns.push_back ( { false, m_tSchema.GetAttrsCount () } );
			m_tSchema.AddAttr ( tAttr, true );
		}
	}

	// Positions count up from uPos, one for each token. The document id comes from m_tCurrentDoc,
	// so it must be set before.
	void AddHits ( int iField, const std::string & sText, uint32_t uPos = 1 )
	{
		m_tStats.m_iTotalBytes += int64_t ( sText.size () );
		m_pTokenizer->SetBuffer ( reinterpret_cast<const uint8_t *> ( sText.c_str () ), int ( sText.size () ) );
		int64_t iBefore = m_dHits.GetLength ();
		for ( ; const uint8_t * sToken = m_pTokenizer->GetToken (); uPos++ )
		{
			uint8_t sWord[VEX_WORD_BUFFER];
			strcpy ( reinterpret_cast<char *> ( sWord ), reinterpret_cast<const char *> ( sToken ) );
			m_dHits.AddHit ( m_tCurrentDoc.m_uDocID, m_pDict->GetWordID ( sWord ), HitPos::Create ( iField, uPos ) );
		}
		// A text without tokens adds nothing; the flag would then land on the last hit of an
		// earlier field.
		if ( m_dHits.GetLength () > iBefore )
			m_dHits.Last ().m_uWordPos |= HitPos::END_FLAG;
	}

	void SetAttr ( int iAttr, const std::string & sValue )
	{
		const CVexColumnInfo & tAttr = m_tSchema.GetAttr ( iAttr );
		if ( tAttr.m_eAttrType == VEX_ATTR_STRING || tAttr.m_eAttrType == VEX_ATTR_JSON )
			m_dDocStrings[iAttr] = sValue.c_str ();
		else if ( vexIsMvaAttr ( tAttr.m_eAttrType ) )
		{
			// The range counts words, not values: "5,6" as the first list gives start 1 and length
			// 2 for "mva", but length 4 for "mva64".
			int iStart = int ( m_dDocMva.GetLength () );
			std::istringstream tValues ( sValue );
			for ( std::string sOne; std::getline ( tValues, sOne, ',' ); )
			{
				int64_t iOne = std::strtoll ( sOne.c_str (), nullptr, 10 );
				m_dDocMva.Add ( uint32_t ( iOne ) );
				if ( tAttr.m_eAttrType == VEX_ATTR_INT64SET )
					m_dDocMva.Add ( uint32_t ( iOne >> 32 ) );
			}
			m_dMvaRanges[size_t ( iAttr )] = { iStart, int ( m_dDocMva.GetLength () ) - iStart };
		}
		else if ( tAttr.m_eAttrType == VEX_ATTR_FLOAT )
			m_tCurrentDoc.SetAttrFloat ( tAttr.m_tLocator, std::strtof ( sValue.c_str (), nullptr ) );
		else
			m_tCurrentDoc.SetAttr ( tAttr.m_tLocator, uint64_t ( std::strtoll ( sValue.c_str (), nullptr, 10 ) ) );
	}
};
