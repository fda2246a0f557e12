// For tests: a source of texts.

#pragma once

#include "source/document_source.h"

#include <string>
#include <vector>

/// Documents with the given texts as fields.
class TextSource_c : public CVexSource_Document
{
public:
	// The pointers are taken from m_dTexts after the move, as a short string may keep its bytes
	// inside itself. They hold while m_dTexts stays unchanged, and a copy of this object would
	// still point into the first one.
	explicit TextSource_c ( std::vector<std::string> dTexts, int iMaxHits = MAX_SOURCE_HITS )
		: CVexSource_Document ( "texts" ), m_dTexts ( std::move ( dTexts ) )
	{
		m_iMaxHits = iMaxHits;
		for ( size_t i = 0; i < m_dTexts.size (); i++ )
		{
			m_tSchema.AddField ( vexFormat ( "f%zu", i ).cstr () );
			m_dFields.push_back ( reinterpret_cast<uint8_t *> ( m_dTexts[i].data () ) );
			m_dLengths.push_back ( int ( m_dTexts[i].size () ) );
		}
	}

	bool Connect ( CVexString & sError ) override { return PrepareSchema ( sError ); }
	void Disconnect () override {}
	bool HasAttrsConfigured () override { return false; }
	bool IterateStart ( CVexString & ) override
	{
		// All fields are plain ones, so none is left to be read as a joined field.
		m_iPlainFieldsLength = m_tSchema.GetFieldsCount ();
		return true;
	}
	bool IterateMultivaluedStart ( int, CVexString & ) override { return false; }
	bool IterateMultivaluedNext () override { return false; }
	bool IterateKillListStart ( CVexString & ) override { return false; }
	bool IterateKillListNext ( uint64_t & ) override { return false; }

private:
	std::vector<std::string> m_dTexts;
	std::vector<uint8_t *> m_dFields;
	std::vector<int> m_dLengths;

	uint8_t ** NextDocument ( CVexString & ) override
	{
		// The ID goes from 0 to 1 for the single document, then back to 0, which tells the reader
		// that the data has ended. One more call would begin again.
		m_tCurrentDoc.m_uDocID = !m_tCurrentDoc.m_uDocID;
		return m_dFields.data ();
	}
	const int * GetFieldLengths () const override { return m_dLengths.data (); }
};
