// A result set's view of an index schema: without the attributes it hides, and with computed ones of its own.

#pragma once

#include "index/schema.h"

class CVexRsetSchema : public CVexSchemaHelper
{
public:
	CVexRsetSchema () = default;
	CVexRsetSchema ( const CVexRsetSchema & ) = default;
	CVexRsetSchema & operator= ( const CVexRsetSchema & ) = default;
	/// The index schema is not copied: it must outlive this one.
	CVexRsetSchema & operator= ( const CVexSchema & rhs );
	CVexRsetSchema & operator= ( const IVexSchema & rhs );

	void Reset ();
	/// Hides an attribute of the index schema by its visible index.
	void RemoveStaticAttr ( int iAttr );

	void AssignTo ( CVexRsetSchema & tTarget ) const override;
	const char * GetName () const override;
	/// Always into the dynamic part.
	void AddAttr ( const CVexColumnInfo & tCol, bool bDynamic ) override;
	int GetRowSize () const override;
	int GetStaticSize () const override;
	int GetAttrsCount () const override;
	int GetFieldsCount () const override;
	const CVexColumnInfo & GetField ( int i ) const override;
	const vex::Vector_T<CVexColumnInfo> & GetFields () const override;
	/// Hidden attributes are not found here, though GetAttr ( name ) finds them.
	int GetAttrIndex ( const char * sName ) const override;
	const CVexColumnInfo & GetAttr ( int i ) const override;
	const CVexColumnInfo * GetAttr ( const char * sName ) const override;
	int GetAttrId_FirstFieldLen () const override;
	int GetAttrId_LastFieldLen () const override;
	void SwapAttrs ( vex::Vector_T<CVexColumnInfo> & dAttrs ) override;
	int GetFieldIndex ( const char * sName ) const override;

private:
	const CVexSchema * m_pIndexSchema = nullptr;
	vex::Vector_T<CVexColumnInfo> m_dExtraAttrs;
	vex::Vector_T<int> m_dRemoved; ///< hidden attributes of the index schema, ascending

	/// The place in the index schema of a visible attribute.
	int GetIndexAttr ( int iVisible ) const;
};
