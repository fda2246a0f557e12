// Cuts the texts of single documents into hits.

#pragma once

#include "source/document_source.h"

#include <memory>

struct CVexReconfigureSetup;

class CVexSource_StringVector : public CVexSource_Document
{
public:
	explicit CVexSource_StringVector ( const CVexSchema & tSchema );

	/// After Setup() and SetDict().
	void SetupFields ();
	/// One text a field of the schema; missing ones are empty. The hits stay valid until the next call; null with the
	/// reason on failure.
	const IVexHits * GetHits (
		uint64_t uDocID, VecTraits_T<const VecTraits_T<const char>> dFields, CVexString & sError );

	bool Connect ( CVexString & ) override { return true; }
	void Disconnect () override {}
	bool HasAttrsConfigured () override { return false; }
	bool IterateStart ( CVexString & ) override { return true; }
	bool IterateMultivaluedStart ( int, CVexString & ) override { return false; }
	bool IterateMultivaluedNext () override { return false; }
	VexRange_t IterateFieldMVAStart ( int ) override { return {}; }
	bool IterateKillListStart ( CVexString & ) override { return false; }
	bool IterateKillListNext ( uint64_t & ) override { return false; }

protected:
	uint8_t ** NextDocument ( CVexString & ) override;
	const int * GetFieldLengths () const override { return m_dLengths.Begin (); }

private:
	uint64_t m_uDocID = 0;
	vex::Vector_T<vex::Vector_T<uint8_t>> m_dTexts; ///< copies, since they are changed in place
	vex::Vector_T<uint8_t *> m_dFields;
	vex::Vector_T<int> m_dLengths;
};

/// For documents in memory; null with the reason. The tokenizer is copied, and the options are for its plugin.
std::unique_ptr<CVexSource_StringVector> vexCreateTextSource (
	const CVexReconfigureSetup & tSetup, const CVexString & sTokenFilterOptions, CVexString & sError );
