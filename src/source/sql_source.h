// Reads documents from a relational database with the queries of its configuration: the main query, whole or in steps
// over ranges of ids, and queries for multi-value attributes, joined fields and the kill-list. The drivers below it
// supply the connection and one result set at a time.

#pragma once

#include "source/document_source.h"

#include <initializer_list>
#include <string_view>
#include <utility>

/// Texts from a query of their own that become one more field of the documents with the same ids.
struct CVexJoinedField
{
	CVexString m_sName;
	CVexString m_sQuery;
	CVexString m_sRangeQuery;	///< not empty for a query in steps over a range of its own
	bool m_bPayload = false;	///< a third column gives the position of the words
	bool m_bRangedMain = false; ///< in steps over the range of the main query
};

/// What the configuration says. Texts that it lacks may be null.
struct CVexSourceParams_SQL
{
	CVexString m_sQuery;
	CVexString m_sQueryRange;
	CVexString m_sQueryKilllist;
	int64_t m_iRangeStep = 1024;
	bool m_bPrintQueries = false;
	vex::Vector_T<CVexString> m_dQueryPre;
	vex::Vector_T<CVexString> m_dQueryPost;
	vex::Vector_T<CVexString> m_dQueryPostIndex;
	vex::Vector_T<CVexColumnInfo> m_dAttrs; ///< those of sql_field_string have m_bIndexed set
	vex::Vector_T<CVexString> m_dFileFields;
	int m_iRangedThrottle = 0;	  ///< milliseconds before each step
	int m_iMaxFileBufferSize = 0; ///< 0 for the default
	EVexFileFieldError m_eOnFileFieldError = VEX_FILE_FIELD_IGNORE;
	vex::Vector_T<CVexJoinedField> m_dJoinedFields;

	CVexString m_sHost;
	CVexString m_sUser;
	CVexString m_sPass;
	CVexString m_sDB;
	int m_iPort = 0;

	CVexString m_sHookConnect;
	CVexString m_sHookQueryRange;
	CVexString m_sHookPostIndex;
};

class CVexSource_SQL : public CVexSource_Document
{
public:
	explicit CVexSource_SQL ( const char * sName ) : CVexSource_Document ( sName ) {}
	/// The scheme names the kind of database in messages.
	void Setup ( const CVexSourceParams_SQL & tParams, const char * sScheme );

	bool Connect ( CVexString & sError ) override;
	void Disconnect () override;
	bool HasAttrsConfigured () override { return !m_tParams.m_dAttrs.IsEmpty (); }
	bool IterateStart ( CVexString & sError ) override;
	bool IterateMultivaluedStart ( int iAttr, CVexString & sError ) override;
	bool IterateMultivaluedNext () override;
	bool IterateKillListStart ( CVexString & sError ) override;
	bool IterateKillListNext ( uint64_t & uDocid ) override;
	IVexHits * IterateJoinedHits ( CVexString & sError ) override;
	void PostIndex () override;

protected:
	CVexSourceParams_SQL m_tParams;
	CVexString m_sSqlDSN; ///< the connection for messages, without the password

	uint8_t ** NextDocument ( CVexString & sError ) override;
	const int * GetFieldLengths () const override { return m_dFieldLengths.Begin (); }

	// The driver
	virtual bool SqlConnect () = 0;
	/// Also ends a connection that failed; then and without a connection it does nothing.
	virtual void SqlDisconnect () = 0;
	/// Holds the result until SqlDismissResult().
	virtual bool SqlQuery ( const char * sQuery ) = 0;
	virtual void SqlDismissResult () = 0;
	/// The last fetch failed for another reason than the end of the rows.
	virtual bool SqlIsError () = 0;
	/// Never null.
	virtual const char * SqlError () = 0;
	/// -1 without a result.
	virtual int SqlNumFields () = 0;
	virtual const char * SqlFieldName ( int iColumn ) = 0;
	virtual bool SqlFetchRow () = 0;
	/// The texts of the current row; null for a missing value where the driver tells.
	virtual const char * SqlColumn ( int iColumn ) = 0;
	virtual int SqlColumnLength ( int iColumn ) = 0;

private:
	bool m_bSqlConnected = false;
	int m_iSqlFields = 0; ///< columns of the main query
	vex::Vector_T<uint8_t *> m_dFields;
	vex::Vector_T<int> m_dFieldLengths;
	uint64_t m_uMaxFetchedID = 0;

	bool m_bRangeDone = true;  ///< no step is left, or the query has none
	uint64_t m_uCurrentID = 0; ///< the start of the next step
	uint64_t m_uMaxID = 0;
	uint64_t m_uFirstDocument = 0; ///< the range of the main query
	uint64_t m_uLastDocument = 0;
	vex::Vector_T<CVexString> m_dStepColumns; ///< their names in the first step

	int m_iMultiAttr = -1; ///< whose values are read

	int m_iJoinedHitField = -1;	   ///< -1 before the first
	int64_t m_iJoinedDocument = 0; ///< of the last joined row, among all ids
	uint64_t m_uJoinedHitID = 0;
	uint32_t m_uJoinedHitPos = 0; ///< the position reached in the document

	bool SetupSchema ( CVexString & sError );
	bool AddColumn ( int iColumn, vex::Vector_T<bool> & dFound, CVexString & sError );
	bool AddSchemaAttr ( const CVexColumnInfo & tAttr, CVexString & sError );
	void AddJoinedFields ();
	void SetAttrs ();
	void RunPostQueries ();

	/// What a query in steps delivers. Only documents have a hook for their range.
	enum class Range_e
	{
		DOCUMENTS,
		VALUES_OF_DOCUMENTS, ///< over the range of the main query
		VALUES
	};
	/// Starts a query in steps over the range of ids that another query finds.
	bool SetupRanges ( const CVexString & sRangeQuery, const CVexString & sQuery, const char * sPrefix, Range_e eRange,
		CVexString & sError );
	bool FetchRange ( const CVexString & sRangeQuery, const char * sPrefix, CVexString & sError );
	bool RunQueryRangeHook ( CVexString & sError );
	/// False without an error text when no step is left.
	bool RunQueryStep ( const CVexString & sQuery, CVexString & sError );
	bool HasSameColumns ( uint64_t uStart, uint64_t uEnd );

	bool RunNextJoinedQuery ( CVexString & sError );
	bool StartJoinedField ( CVexString & sError );
	bool FindJoinedDocument ( uint64_t uDocID );
	/// False for a row of no document, and for a failure.
	bool StartJoinedRow ( CVexString & sError );

	void DumpHeader ();
	void DumpRow ();
};

/// Replaces the names of macros, such as "$start", by numbers.
CVexString SubstituteParams (
	const CVexString & sText, std::initializer_list<std::pair<std::string_view, uint64_t>> dMacros );
