// The base of every source that reads documents. A back end delivers rows, one a call, through NextDocument(); this
// class turns their texts into hits. What back ends share besides is here too.

#pragma once

#include "source/bad_values.h"
#include "source/source.h"
#include "text/word_positions.h"

class CVexAutofile;

/// What becomes of a document when a file that one of its fields names can't be read.
enum EVexFileFieldError : int
{
	VEX_FILE_FIELD_IGNORE = 0, ///< the field stays empty
	VEX_FILE_FIELD_SKIP_DOCUMENT = 1,
	VEX_FILE_FIELD_FAIL_INDEX = 2
};

class CVexSource_Document : public CVexSource
{
public:
	explicit CVexSource_Document ( const char * sName );
	~CVexSource_Document () override;

	void SetDumpRows ( FILE * pDump ) override { m_pDumpRows = pDump; }
	bool HasJoinedFields () override { return m_tSchema.GetFieldsCount () > m_iPlainFieldsLength; }
	bool IterateDocument ( CVexString & sError ) override;
	IVexHits * IterateHits ( CVexString & sError ) override;
	VexRange_t IterateFieldMVAStart ( int iAttr ) override;

protected:
	/// A hit that begins the next batch. Before that, the build may write its memory out and begin a new block of hits,
	/// where the word has another id.
	struct KeptHit_t
	{
		CVexWordHit m_tHit;
		CVexString m_sWord; ///< null where ids hold for good
	};

	/// How far the hits of the current document are built.
	struct CVexBuildHitsState_t
	{
		bool m_bProcessingHits = false; ///< the batch filled up inside a field; the next one goes on there
		bool m_bDocumentDone = false;
		uint8_t ** m_dFields = nullptr; ///< one zero-terminated text a field, from m_iStartField on
		vex::Vector_T<int> m_dFieldLengths;
		int m_iStartPos = 0;		  ///< the position before the first word
		WordPositions_c m_tPositions; ///< the place reached in the current field
		int m_iField = 0;
		int m_iStartField = 0;
		int m_iEndField = 0;
		int64_t m_iBlendedStart = -1; ///< the first hit of the blended token that the last word belongs to
		int64_t m_iPairs = -1; ///< the first pair that begins with the last word, while nothing else of it is stored
		vex::Vector_T<KeptHit_t> m_dKeptHits;

		/// Starts on the texts of the fields from iStartField to before iEndField; null for none.
		void Start ( int iStartField, int iEndField, uint8_t ** dFields, const int * dLengths );
	};

	IVexHits m_tHits;
	CVexBuildHitsState_t m_tState;
	int m_iMaxHits = MAX_SOURCE_HITS; ///< of one batch; 0 for no limit
	int m_iMaxFileBufferSize = 2 * 1024 * 1024;
	EVexFileFieldError m_eOnFileFieldError = VEX_FILE_FIELD_IGNORE;
	FILE * m_pDumpRows = nullptr;
	int m_iPlainFieldsLength = 0;	   ///< fields that come with the row: all but joined ones
	vex::Vector_T<uint64_t> m_dAllIds; ///< every document handed out, when there are joined fields
	bool m_bKnownEncoding = false;	   ///< texts need no check, unless they come from files

	/// Reads the next row: the id, the attributes, and one text a plain field, which may be changed in place and stay
	/// valid until the next call. Null with id 0 at the end, null with id 1 on failure.
	virtual uint8_t ** NextDocument ( CVexString & sError ) = 0;
	/// Of the texts last returned, in bytes.
	virtual const int * GetFieldLengths () const = 0;

	/// For Connect(), once the fields and attributes are known: adds the attributes for field lengths, finds out what
	/// is indexed of each field, and makes a row.
	[[nodiscard]] bool PrepareSchema ( CVexString & sError );
	[[nodiscard]] bool CheckFieldCount ( CVexString & sError ) const;
	/// For Disconnect(): an index may have hundreds of sources, which are read one after the other.
	void FreeBuffers ();
	/// Rows without a usable id are no documents; at the end somebody should hear of them.
	void WarnOfSkippedIDs ();
	/// Tells once for each column how many of its values were no numbers that fit.
	void WarnOfBadValues ();

	BadValues_c m_tBadIDs;	 ///< reads the ids of documents
	BadValues_c m_tBadKills; ///< reads those of a kill-list

	/// Of text in another encoding most words can't be found. Warns once, and of what to do about it.
	void CheckEncoding (
		std::string_view sText, const char * sAdvice = "texts and files are read as UTF-8; convert them" );

	/// Converts the text of an attribute, null for a missing one, into the current row.
	void SetAttrFromText ( int iAttr, const char * sText );
	/// Appends the numbers of a text as a list to the pool and returns its offset, 0 for an empty list. Clears
	/// bFits when the text has more than whole numbers that fit.
	static uint32_t ParseFieldMVA ( vex::Vector_T<uint32_t> & dMva, const char * sText, bool b64bit, bool & bFits );
	/// Notes a text of an attribute that was stored as something else.
	void AddBadValue ( int iAttr, const char * sText, const CVexString & sStored );

	/// Lets the field filter of the index, if any, change the texts that the state has just got.
	void FilterFields ();
	/// Fills the batch from the state's fields. Joined texts continue, so their last words get no end flag.
	void BuildHits ( bool bSkipEndMarker );

private:
	struct FieldRules_t;
	struct WaitingWords_t;

	vex::Vector_T<vex::Vector_T<uint8_t>> m_dFiltered; ///< what the field filter made of the texts, one a field
	vex::Vector_T<uint8_t *> m_dFilteredFields;		   ///< the texts with those in place
	vex::Vector_T<uint8_t> m_dFileText;
	vex::Vector_T<uint8_t> m_dFilteredFile;

	vex::Vector_T<BadValues_c> m_dBadValues; ///< of each attribute
	/// What the current row has.
	CVexString StoredText ( const CVexColumnInfo & tAttr ) const;

	vex::Vector_T<CVexString> m_dTwins; ///< names of two columns, warned about
	bool m_bWarnedOfEncoding = false;

	void WarnOfTwins ();
	/// Warns about a file that is missing or too large.
	bool OpenFieldFile ( CVexAutofile & tFile, const uint8_t * sPath, int64_t & iSize ) const;
	/// The first file that can't be indexed, or null.
	const uint8_t * FindBadFile () const;
	uint8_t * LoadFieldFile ( const uint8_t * sPath, int & iLength );

	/// Gives the text of the current field to the tokenizer; false for an empty field.
	bool StartField ();
	FieldRules_t GetFieldRules () const;
	int GetMaxHits ( EVexWordpart eWordpart, int iChars ) const;
	template <typename TOKENIZER>
	void BuildFieldHits ( TOKENIZER & tTokenizer, const FieldRules_t & tRules, bool bSkipEndMarker );
	bool AddHits ( WaitingWords_t & tWords );
	void LeavePlace ( uint32_t uNext );
	void SettlePairs ( bool bPair, int64_t iHits );
	int64_t CountSettledHits () const { return m_tState.m_iPairs >= 0 ? m_tState.m_iPairs : m_tHits.GetLength (); }
	// Both return false for a stopword
	bool AddWordForms ( const uint8_t * sToken, int iMorph, const FieldRules_t & tRules, uint32_t uPos );
	bool AddSubstrings ( const uint8_t * sToken, int iMorph, const FieldRules_t & tRules, uint32_t uPos );
	void AddMark ( IVexTokenizer & tTokenizer, uint8_t uMark, uint32_t uPos );
	void AddTextHit ( const uint8_t * pText, int iLength, bool bFilterStops, uint32_t uPos );
	int64_t FindLastWord () const;
	void KeepLastWord ();
	void AddKeptHits ();
	void MarkFieldEnd ();
};
