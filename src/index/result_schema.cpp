/*
 * Puts a thin layer over an index schema: calls about fields and stored attributes go on to it
 * through a borrowed pointer, while hidden and computed attributes are kept here. Visible
 * attributes of the index come first in the numbering and computed ones follow. Hiding an
 * attribute therefore moves the numbers of all behind it.
 */
#include "index/result_schema.h"

CVexRsetSchema & CVexRsetSchema::operator= ( const CVexSchema & rhs )
{
	Reset ();
	CVexSchemaHelper::operator= ( rhs );
	m_pIndexSchema = &rhs;
	return *this;
}

CVexRsetSchema & CVexRsetSchema::operator= ( const IVexSchema & rhs )
{
	// The virtual call finds the real type of rhs, which then picks the fitting assignment.
	rhs.AssignTo ( *this );
	return *this;
}

void CVexRsetSchema::Reset ()
{
	ResetDynamic ();
	m_dExtraAttrs.Reset ();
	m_dRemoved.Reset ();
	m_pIndexSchema = nullptr;
}

void CVexRsetSchema::AssignTo ( CVexRsetSchema & tTarget ) const
{
	tTarget = *this;
}

// With 1 and 3 hidden, visible 1 becomes 2 and visible 2 becomes 4. This works only while
// m_dRemoved is ascending.
int CVexRsetSchema::GetIndexAttr ( int iVisible ) const
{
	for ( int iHidden : m_dRemoved )
	{
		if ( iVisible < iHidden )
			break;
		iVisible++;
	}
	return iVisible;
}

void CVexRsetSchema::RemoveStaticAttr ( int iAttr )
{
	// Later attributes move down at once: removing 1 twice from a, b, c hides b and c.
	m_dRemoved.Add ( GetIndexAttr ( iAttr ) );
	m_dRemoved.Uniq ();
}

void CVexRsetSchema::AddAttr ( const CVexColumnInfo & tCol, bool )
{
	// Columns without a type and those located at the document id are dropped silently.
	if ( tCol.m_eAttrType != VEX_ATTR_NONE && !tCol.m_tLocator.IsDocid () )
		InsertAttr ( m_dExtraAttrs, m_dDynamicUsed, int ( m_dExtraAttrs.GetLength () ), tCol, true );
}

const char * CVexRsetSchema::GetName () const
{
	return m_pIndexSchema ? m_pIndexSchema->GetName () : nullptr;
}

int CVexRsetSchema::GetRowSize () const
{
	return GetStaticSize () + GetDynamicSize ();
}

int CVexRsetSchema::GetStaticSize () const
{
	return m_pIndexSchema ? m_pIndexSchema->GetStaticSize () : 0;
}

int CVexRsetSchema::GetAttrsCount () const
{
	int iVisible = m_pIndexSchema ? m_pIndexSchema->GetAttrsCount () - int ( m_dRemoved.GetLength () ) : 0;
	return iVisible + int ( m_dExtraAttrs.GetLength () );
}

int CVexRsetSchema::GetFieldsCount () const
{
	return m_pIndexSchema ? m_pIndexSchema->GetFieldsCount () : 0;
}

// Needs an index schema, unlike GetFieldsCount(), which returns 0 without one.
const CVexColumnInfo & CVexRsetSchema::GetField ( int i ) const
{
	return m_pIndexSchema->GetField ( i );
}

const vex::Vector_T<CVexColumnInfo> & CVexRsetSchema::GetFields () const
{
	return m_pIndexSchema->GetFields ();
}

int CVexRsetSchema::GetFieldIndex ( const char * sName ) const
{
	return m_pIndexSchema ? m_pIndexSchema->GetFieldIndex ( sName ) : -1;
}

int CVexRsetSchema::GetAttrIndex ( const char * sName ) const
{
	int iVisible = GetAttrsCount () - int ( m_dExtraAttrs.GetLength () );
	// Computed attributes are searched first, so they win over stored ones of the same name.
	for ( int i = 0; i < m_dExtraAttrs.GetLength (); i++ )
		if ( m_dExtraAttrs[i].m_sName == sName )
			return iVisible + i;
	int iAttr = m_pIndexSchema ? m_pIndexSchema->GetAttrIndex ( sName ) : -1;
	if ( iAttr < 0 || m_dRemoved.Contains ( iAttr ) )
		return -1;
	// The reverse of GetIndexAttr(): with 1 and 3 hidden, index attribute 4 is visible as 2.
	return iAttr -
		   int ( std::count_if ( m_dRemoved.begin (), m_dRemoved.end (), [=] ( int i ) { return i < iAttr; } ) );
}

const CVexColumnInfo & CVexRsetSchema::GetAttr ( int i ) const
{
	int iVisible = GetAttrsCount () - int ( m_dExtraAttrs.GetLength () );
	return i < iVisible ? m_pIndexSchema->GetAttr ( GetIndexAttr ( i ) ) : m_dExtraAttrs[i - iVisible];
}

const CVexColumnInfo * CVexRsetSchema::GetAttr ( const char * sName ) const
{
	for ( const CVexColumnInfo & tCol : m_dExtraAttrs )
		if ( tCol.m_sName == sName )
			return &tCol;
	return m_pIndexSchema ? m_pIndexSchema->GetAttr ( sName ) : nullptr;
}

int CVexRsetSchema::GetAttrId_FirstFieldLen () const
{
	return m_pIndexSchema->GetAttrId_FirstFieldLen ();
}

int CVexRsetSchema::GetAttrId_LastFieldLen () const
{
	return m_pIndexSchema->GetAttrId_LastFieldLen ();
}

void CVexRsetSchema::SwapAttrs ( vex::Vector_T<CVexColumnInfo> & dAttrs )
{
	m_dExtraAttrs.SwapData ( dAttrs );
	// Only the swapped columns remain. GetAttrsCount() ignores m_dRemoved without an index schema,
	// so that list can stay.
	m_pIndexSchema = nullptr;
}
