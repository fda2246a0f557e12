// The fields and attributes of an index or a result set, and the place of every attribute in a row. Attribute names are
// lower-case and match exactly; field names match in any case.

#pragma once

#include "base/owned_string.h"
#include "base/refcount.h"
#include "base/vector.h"
#include "index/match.h"
#include "index/query_modes.h"
#include "text/index_settings.h"

class CVexRsetSchema;
class IVexExpr;

/// Where the values of a multi-value attribute or a joined field come from.
enum EVexValueSource : int
{
	VEX_ATTRSRC_NONE = 0,
	VEX_ATTRSRC_FIELD = 1, ///< the document row
	VEX_ATTRSRC_QUERY = 2, ///< a query of its own
	VEX_ATTRSRC_RANGEDQUERY = 3,
	VEX_ATTRSRC_RANGEDMAINQUERY = 4
};

/// One field or attribute.
struct CVexColumnInfo
{
	CVexString m_sName;
	EVexAttr m_eAttrType = VEX_ATTR_NONE; ///< none for a plain field
	EVexWordpart m_eWordpart = VEX_WORDPART_WHOLE;
	bool m_bIndexed = false;
	int m_iIndex = -1; ///< column number in the data source
	CVexAttrLocator m_tLocator;
	EVexValueSource m_eSrc = VEX_ATTRSRC_NONE;
	CVexString m_sQuery;
	CVexString m_sQueryRange;
	CVexRefcountedPtr<IVexExpr> m_pExpr;
	EVexAggrFunc m_eAggrFunc = VEX_AGGR_NONE;
	EVexEvalStage m_eStage = VEX_EVAL_STATIC;
	bool m_bPayload = false;
	bool m_bFilename = false; ///< the value names a file whose contents are indexed
	// What follows from its expression and the earlier columns that this reads
	bool m_bWeight = false;		///< has no value before the document is ranked
	bool m_bAggregates = false; ///< or before its group is whole
	uint64_t m_uExprHash = 0;	///< 0 for a value that can be another one next time
	int m_iNextHash = -1;		///< next attribute in the same bucket of the name hash

	CVexColumnInfo ();
	/// The name is lower-cased.
	CVexColumnInfo ( const char * sName, EVexAttr eType = VEX_ATTR_NONE );
	CVexColumnInfo ( const CVexColumnInfo & rhs );
	CVexColumnInfo ( CVexColumnInfo && rhs ) noexcept;
	CVexColumnInfo & operator= ( const CVexColumnInfo & rhs );
	CVexColumnInfo & operator= ( CVexColumnInfo && rhs ) noexcept;
	~CVexColumnInfo ();

	bool IsDataPtr () const { return vexIsDataPtrAttr ( m_eAttrType ); }
};

/// Lower-cases a column name up to the first '[', ',' or '.', leaving text in single quotes alone.
void vexColumnToLowercase ( char * sName );
/// The same with a copy: schemas know columns by these names, whatever the case in a query.
CVexString vexLowerColumn ( std::string_view sName );

class IVexSchema
{
public:
	virtual ~IVexSchema () = default;

	virtual void AssignTo ( CVexRsetSchema & tTarget ) const = 0;
	virtual const char * GetName () const = 0;
	virtual void AddAttr ( const CVexColumnInfo & tCol, bool bDynamic ) = 0;
	// sizes in 32-bit words
	virtual int GetRowSize () const = 0;
	/// Of a row as an index stores it, with the document id.
	int GetStride () const { return GetRowSize () + ROW_ID_WORDS; }
	virtual int GetStaticSize () const = 0;
	virtual int GetDynamicSize () const = 0;
	virtual int GetAttrsCount () const = 0;
	virtual int GetFieldsCount () const = 0;
	virtual const CVexColumnInfo & GetField ( int i ) const = 0;
	virtual const vex::Vector_T<CVexColumnInfo> & GetFields () const = 0;
	/// -1 when there is none.
	virtual int GetAttrIndex ( const char * sName ) const = 0;
	virtual const CVexColumnInfo & GetAttr ( int i ) const = 0;
	/// Null when there is none.
	virtual const CVexColumnInfo * GetAttr ( const char * sName ) const = 0;
	virtual int GetAttrId_FirstFieldLen () const = 0;
	virtual int GetAttrId_LastFieldLen () const = 0;
	/// Frees what the pointers in a match's dynamic row own.
	virtual void FreeDataPtrs ( CVexMatch & tMatch ) const = 0;
	/// A deep copy.
	virtual void CloneMatch ( CVexMatch & tTo, const CVexMatch & tFrom ) const = 0;
	virtual void SwapAttrs ( vex::Vector_T<CVexColumnInfo> & dAttrs ) = 0;
	virtual int GetFieldIndex ( const char * sName ) const = 0;
};

/// The dynamic row: its size, and which of its words hold pointers that the match owns.
class CVexSchemaHelper : public IVexSchema
{
public:
	int GetDynamicSize () const override { return int ( m_dDynamicUsed.GetLength () ); }
	void FreeDataPtrs ( CVexMatch & tMatch ) const override;
	void CloneMatch ( CVexMatch & tTo, const CVexMatch & tFrom ) const override;

	/// The same over a list of word offsets.
	static void FreeDataSpecial ( CVexMatch & tMatch, const vex::Vector_T<int> & dOffsets );
	static void CopyPtrsSpecial ( CVexMatch & tTo, const uint32_t * pFromRow, const vex::Vector_T<int> & dOffsets );
	void CloneMatchSpecial ( CVexMatch & tTo, const CVexMatch & tFrom, const vex::Vector_T<int> & dOffsets ) const;
	void CopyPtrs ( CVexMatch & tTo, const CVexMatch & tFrom ) const;
	/// Sorts the list and returns the pointer offsets that are not in it.
	vex::Vector_T<int> SubsetPtrs ( vex::Vector_T<int> & dOffsets ) const;

protected:
	vex::Vector_T<int> m_dDataPtrAttrs; ///< word offsets in the dynamic row
	vex::Vector_T<int> m_dDynamicUsed;	///< used bits of each word of the dynamic row

	void ResetDynamic ();
	/// Places the attribute at a position of the list and finds its bits in the static or the dynamic part.
	void InsertAttr ( vex::Vector_T<CVexColumnInfo> & dAttrs, vex::Vector_T<int> & dUsed, int iPos,
		const CVexColumnInfo & tCol, bool bDynamic );
};

/// The schema that owns its columns.
class CVexSchema : public CVexSchemaHelper
{
public:
	explicit CVexSchema ( const char * sName = "(nameless)" );
	CVexSchema ( const CVexSchema & rhs );
	CVexSchema ( CVexSchema && rhs ) noexcept;
	CVexSchema & operator= ( const CVexSchema & rhs );
	CVexSchema & operator= ( CVexSchema && rhs ) noexcept;
	/// Dynamic attributes get new places, static ones keep theirs.
	CVexSchema & operator= ( const IVexSchema & rhs );

	/// Forgets the columns and keeps the name.
	void Reset ();
	/// The field is stored as given.
	void AddField ( const CVexColumnInfo & tCol );
	void AddField ( const char * sName );
	void SetFieldWordpart ( int iField, EVexWordpart eWordpart );
	void InsertAttr ( int iPos, const CVexColumnInfo & tCol, bool bDynamic );
	/// Lays all other attributes out anew, in the named part.
	void RemoveAttr ( const char * sName, bool bDynamic );

	/// Partial comparison looks past the dynamic flag.
	[[nodiscard]] bool CompareTo ( const CVexSchema & rhs, CVexString & sError, bool bFullComparison = true ) const;
	/// A word of the query language.
	static bool IsReserved ( const char * sToken );
	/// A deep copy of a match whose row holds both parts.
	void CloneWholeMatch ( CVexMatch & tTo, const CVexMatch & tFrom ) const;

	void AssignTo ( CVexRsetSchema & tTarget ) const override;
	const char * GetName () const override { return m_sName.cstr (); }
	void AddAttr ( const CVexColumnInfo & tCol, bool bDynamic ) override;
	int GetRowSize () const override { return GetStaticSize () + GetDynamicSize (); }
	int GetStaticSize () const override { return int ( m_dStaticUsed.GetLength () ); }
	int GetAttrsCount () const override { return int ( m_dAttrs.GetLength () ); }
	int GetFieldsCount () const override { return int ( m_dFields.GetLength () ); }
	const CVexColumnInfo & GetField ( int i ) const override { return m_dFields[i]; }
	const vex::Vector_T<CVexColumnInfo> & GetFields () const override { return m_dFields; }
	/// They point into the schema.
	vex::Vector_T<const char *> GetFieldNames () const;
	int GetAttrIndex ( const char * sName ) const override;
	const CVexColumnInfo & GetAttr ( int i ) const override { return m_dAttrs[i]; }
	const CVexColumnInfo * GetAttr ( const char * sName ) const override;
	int GetAttrId_FirstFieldLen () const override { return m_iFirstFieldLenAttr; }
	int GetAttrId_LastFieldLen () const override { return m_iLastFieldLenAttr; }
	void SwapAttrs ( vex::Vector_T<CVexColumnInfo> & dAttrs ) override;
	int GetFieldIndex ( const char * sName ) const override;

private:
	static constexpr int HASH_BUCKETS = 128;
	/// Shorter lists are scanned.
	static constexpr int HASH_THRESH = 32;

	int m_dBuckets[HASH_BUCKETS];
	CVexString m_sName;
	int m_iFirstFieldLenAttr = -1;
	int m_iLastFieldLenAttr = -1;
	vex::Vector_T<CVexColumnInfo> m_dFields;
	vex::Vector_T<CVexColumnInfo> m_dAttrs;
	vex::Vector_T<int> m_dStaticUsed; ///< used bits of each word of the static row

	int & GetBucketPos ( const char * sName );
	void RebuildHash ();
	void UpdateHash ( int iStartIndex, int iAddVal );
};

/// Adds one token-count attribute "FIELD_len" for each field.
[[nodiscard]] bool AddFieldLens ( CVexSchema & tSchema, bool bDynamic, CVexString & sError );
/// For an index with documents: adds an attribute, or removes the one of that name. On false nothing has changed.
[[nodiscard]] bool vexAddRemoveAttr (
	CVexSchema & tSchema, bool bAdd, const CVexString & sName, EVexAttr eType, CVexString & sError );
/// Points a locator of the old schema at the attribute of the same name in the new one.
void vexFixupLocator ( CVexAttrLocator & tLocator, const IVexSchema * pOldSchema, const IVexSchema * pNewSchema );
/// A schema in which every attribute is dynamic and owns its value. The caller owns the result.
CVexSchema * vexCreateStandaloneSchema ( const IVexSchema & tSchema );
