/*
 * Keeps the columns of a schema, decides which bits of a row each attribute takes, and finds
 * attributes by name. Attributes mostly come in through InsertAttr(), which has the helper choose
 * the place and then enters the name in a hash. That hash is used only from HASH_THRESH attributes
 * on; it holds indexes into m_dAttrs, so whatever moves attributes must shift or rebuild it. The
 * functions behind the class compare schemas, add and remove attributes, and carry locators from
 * one layout to another.
 */
#include "index/schema.h"

#include "base/checksum.h"
#include "index/expression.h"
#include "index/result_schema.h"

#include <cctype>
#include <strings.h>

CVexColumnInfo::CVexColumnInfo () = default;
CVexColumnInfo::CVexColumnInfo ( const CVexColumnInfo & rhs ) = default;
CVexColumnInfo::CVexColumnInfo ( CVexColumnInfo && rhs ) noexcept = default;
CVexColumnInfo & CVexColumnInfo::operator= ( const CVexColumnInfo & rhs ) = default;
CVexColumnInfo & CVexColumnInfo::operator= ( CVexColumnInfo && rhs ) noexcept = default;
CVexColumnInfo::~CVexColumnInfo () = default;

// Lowers the name, unlike a direct assignment to m_sName, which keeps its case.
CVexColumnInfo::CVexColumnInfo ( const char * sName, EVexAttr eType ) : m_sName ( sName ), m_eAttrType ( eType )
{
	if ( !m_sName.IsEmpty () )
		vexColumnToLowercase ( const_cast<char *> ( m_sName.cstr () ) );
}

// Works in place and ends at the first '[', ',' or '.', so what follows a column keeps its case:
// Data.Key becomes data.Key.
void vexColumnToLowercase ( char * sName )
{
	if ( !sName )
		return;
	bool bQuoted = false;
	for ( ; *sName && *sName != '[' && *sName != ',' && *sName != '.'; sName++ )
	{
		// Text in quotes keeps its case. Behind a backslash one more character is skipped, but not
		// the terminating zero, or the loop would run out of the string.
		if ( *sName == '\'' )
			bQuoted = !bQuoted;
		else if ( bQuoted )
			sName += *sName == '\\' && sName[1]; // an escaped quote ends nothing
		else
			*sName = char ( tolower ( (unsigned char)*sName ) );
	}
}

// Lowers a copy, so the caller's text stays as it is.
CVexString vexLowerColumn ( std::string_view sName )
{
	CVexString sColumn ( sName );
	if ( !sColumn.IsEmpty () )
		vexColumnToLowercase ( const_cast<char *> ( sColumn.cstr () ) );
	return sColumn;
}

// Forgets the layout but not the columns. Callers must empty or refill those too, or their
// locators would point to words that are given out again.
void CVexSchemaHelper::ResetDynamic ()
{
	m_dDataPtrAttrs.Reset ();
	m_dDynamicUsed.Reset ();
}

// Gives the new column its place. dUsed has one entry for each 32-bit word of the row, the number
// of bits taken in it. Of the locator in tCol only the width counts, and even that not for types
// with a fixed one; the rest is replaced.
void CVexSchemaHelper::InsertAttr ( vex::Vector_T<CVexColumnInfo> & dAttrs, vex::Vector_T<int> & dUsed, int iPos,
	const CVexColumnInfo & tCol, bool bDynamic )
{
	dAttrs.Insert ( iPos, tCol );
	CVexColumnInfo & tNew = dAttrs[iPos];

	int iBits = tNew.m_tLocator.m_iBitCount > 0 ? tNew.m_tLocator.m_iBitCount : 32;
	if ( tNew.m_eAttrType == VEX_ATTR_BIGINT || tNew.m_eAttrType == VEX_ATTR_JSON_FIELD )
		iBits = 64;
	if ( tNew.m_eAttrType == VEX_ATTR_BOOL )
		iBits = 1;
	if ( tNew.IsDataPtr () )
	{
		iBits = 64;
		// The index of the first of the two words the pointer gets. It must be noted before they
		// are added below; with 64 bits they go to the end for certain.
		m_dDataPtrAttrs.Add ( int ( dUsed.GetLength () ) );
	}

	int iWord = int ( dUsed.GetLength () );
	int iUsedBefore = 0;
	if ( iBits >= 32 )
	{
		// Rounded up to whole words, so 64 bits take two. They count as full, which keeps bit
		// fields out of them.
		for ( int i = 0; i < ( iBits + 31 ) / 32; i++ )
			dUsed.Add ( 32 );
	}
	else
	{
		// bit fields go to the first word with enough room
		for ( iWord = 0; iWord < dUsed.GetLength () && dUsed[iWord] + iBits > 32; )
			iWord++;
		// No word had room, so the field opens a new one.
		if ( iWord == dUsed.GetLength () )
			dUsed.Add ( 0 );
		iUsedBefore = dUsed[iWord];
		dUsed[iWord] += iBits;
	}
	// Behind a 32-bit attribute and one bool, a second bool finds 1 bit used in word 1 and gets
	// offset 1 * 32 + 1 = 33.
	tNew.m_tLocator = { iWord * 32 + iUsedBefore, iBits, bDynamic };
}

CVexSchema::CVexSchema ( const char * sName ) : m_sName ( sName )
{
	// Bytes of -1 make each int -1, which stands for an empty bucket and the end of a chain.
	memset ( m_dBuckets, -1, sizeof ( m_dBuckets ) );
}

CVexSchema::CVexSchema ( const CVexSchema & rhs ) = default;
CVexSchema::CVexSchema ( CVexSchema && rhs ) noexcept = default;
CVexSchema & CVexSchema::operator= ( const CVexSchema & rhs ) = default;
CVexSchema & CVexSchema::operator= ( CVexSchema && rhs ) noexcept = default;

CVexSchema & CVexSchema::operator= ( const IVexSchema & rhs )
{
	// Empties this schema before anything is read, so rhs must be another one.
	Reset ();
	m_sName = rhs.GetName ();
	for ( int i = 0; i < rhs.GetAttrsCount (); i++ )
	{
		// Dynamic attributes are laid out anew, while static ones keep their locators, since these
		// describe rows that exist already.
		const CVexColumnInfo & tCol = rhs.GetAttr ( i );
		if ( tCol.m_tLocator.m_bDynamic )
			AddAttr ( tCol, true );
		else
			m_dAttrs.Add ( tCol );
	}
	for ( int i = 0; i < GetAttrsCount (); i++ )
		if ( m_dAttrs[i].m_eAttrType == VEX_ATTR_TOKENCOUNT )
		{
			m_iFirstFieldLenAttr = m_iFirstFieldLenAttr < 0 ? i : m_iFirstFieldLenAttr;
			m_iLastFieldLenAttr = i;
		}
	m_dFields = rhs.GetFields ();
	// Static attributes were added past InsertAttr(), so they are in no chain yet.
	RebuildHash ();
	return *this;
}

// Everything goes but the name of the schema.
void CVexSchema::Reset ()
{
	ResetDynamic ();
	m_dStaticUsed.Reset ();
	m_dFields.Reset ();
	m_dAttrs.Reset ();
	m_iFirstFieldLenAttr = m_iLastFieldLenAttr = -1;
	// The heads would otherwise point to attributes that are gone.
	memset ( m_dBuckets, -1, sizeof ( m_dBuckets ) );
}

void CVexSchema::AddField ( const CVexColumnInfo & tCol )
{
	m_dFields.Add ( tCol );
}

void CVexSchema::AddField ( const char * sName )
{
	CVexColumnInfo tCol;
	tCol.m_sName = sName;
	AddField ( tCol );
}

// The index isn't checked; it must be that of an existing field.
void CVexSchema::SetFieldWordpart ( int iField, EVexWordpart eWordpart )
{
	m_dFields[iField].m_eWordpart = eWordpart;
}

void CVexSchema::AddAttr ( const CVexColumnInfo & tCol, bool bDynamic )
{
	InsertAttr ( GetAttrsCount (), tCol, bDynamic );
}

// Columns without a type and the document id are left out silently, so the count of attributes
// need not grow with each call.
void CVexSchema::InsertAttr ( int iPos, const CVexColumnInfo & tCol, bool bDynamic )
{
	if ( tCol.m_eAttrType == VEX_ATTR_NONE || tCol.m_tLocator.IsDocid () )
		return;
	// Attributes from iPos on move up by one, and the indexes in the hash with them. When one goes
	// to place 2 of 5, indexes 2, 3 and 4 become 3, 4 and 5. At the end nothing moves.
	if ( iPos != GetAttrsCount () )
		UpdateHash ( iPos - 1, 1 );

	CVexSchemaHelper::InsertAttr ( m_dAttrs, bDynamic ? m_dDynamicUsed : m_dStaticUsed, iPos, tCol, bDynamic );

	if ( tCol.m_eAttrType == VEX_ATTR_TOKENCOUNT )
	{
		if ( m_iFirstFieldLenAttr == -1 || m_iFirstFieldLenAttr >= iPos )
			m_iFirstFieldLenAttr = iPos;
		m_iLastFieldLenAttr = std::max ( m_iLastFieldLenAttr, iPos );
	}

	// The attribute that reaches the threshold brings all earlier ones into the hash; each later
	// one only links itself.
	if ( GetAttrsCount () == HASH_THRESH )
		RebuildHash ();
	else if ( GetAttrsCount () > HASH_THRESH )
	{
		int & iBucket = GetBucketPos ( m_dAttrs[iPos].m_sName.cstr () );
		// Becomes the head of its chain, with the former head, or -1, behind it.
		m_dAttrs[iPos].m_iNextHash = std::exchange ( iBucket, iPos );
	}
}

// Lays out all remaining attributes again, so places of others can change: without the second of
// three 32-bit attributes, the third moves from bit 64 to 32. All are added back as bDynamic says,
// so the schema should hold attributes of that kind only. An unknown name changes nothing.
void CVexSchema::RemoveAttr ( const char * sName, bool bDynamic )
{
	int iRemoved = GetAttrIndex ( sName );
	if ( iRemoved < 0 )
		return;

	vex::Vector_T<CVexColumnInfo> dOld;
	dOld.SwapData ( m_dAttrs );
	// Needed for static attributes too, because adding them back notes the places of pointers
	// again.
	ResetDynamic ();
	( bDynamic ? m_dDynamicUsed : m_dStaticUsed ).Reset ();
	// AddAttr() finds these anew. The buckets can keep old indexes, as they are cleared when the
	// count reaches the threshold and not read below it.
	m_iFirstFieldLenAttr = m_iLastFieldLenAttr = -1;
	for ( int i = 0; i < dOld.GetLength (); i++ )
		if ( i != iRemoved )
			AddAttr ( dOld[i], bDynamic );
}

// Gives -1 for a null or unknown name. Names should be unique: the plain search finds the first of
// equal ones, the hash the last.
int CVexSchema::GetAttrIndex ( const char * sName ) const
{
	if ( !sName )
		return -1;
	if ( GetAttrsCount () < HASH_THRESH )
	{
		for ( int i = 0; i < GetAttrsCount (); i++ )
			if ( m_dAttrs[i].m_sName == sName )
				return i;
		return -1;
	}
	// The mask works as a remainder only while HASH_BUCKETS is a power of two. GetBucketPos() must
	// choose the bucket in the same way.
	int i = m_dBuckets[vexCRC32 ( sName ) & ( HASH_BUCKETS - 1 )];
	// Different names can share a bucket, so each is compared; at the end of the chain i is -1,
	// which is also the answer for none.
	while ( i != -1 && !( m_dAttrs[i].m_sName == sName ) )
		i = m_dAttrs[i].m_iNextHash;
	return i;
}

// Points into m_dAttrs, so it must not be used after attributes were added or removed.
const CVexColumnInfo * CVexSchema::GetAttr ( const char * sName ) const
{
	int iAttr = GetAttrIndex ( sName );
	return iAttr >= 0 ? &m_dAttrs[iAttr] : nullptr;
}

// Ignores case, since fields keep their names as given.
int CVexSchema::GetFieldIndex ( const char * sName ) const
{
	if ( sName )
		for ( int i = 0; i < GetFieldsCount (); i++ )
			if ( !strcasecmp ( m_dFields[i].m_sName.scstr (), sName ) )
				return i;
	return -1;
}

// The old columns go back to the caller. Chain links belong to the list they were made for, so
// they are made anew for the one that came in.
void CVexSchema::SwapAttrs ( vex::Vector_T<CVexColumnInfo> & dAttrs )
{
	m_dAttrs.SwapData ( dAttrs );
	RebuildHash ();
}

void CVexSchema::AssignTo ( CVexRsetSchema & tTarget ) const
{
	tTarget = *this;
}

// Returned by reference, so that callers can read the old head and put in a new one at once.
int & CVexSchema::GetBucketPos ( const char * sName )
{
	return m_dBuckets[vexCRC32 ( sName ) & ( HASH_BUCKETS - 1 )];
}

void CVexSchema::RebuildHash ()
{
	if ( GetAttrsCount () < HASH_THRESH )
		return;
	memset ( m_dBuckets, -1, sizeof ( m_dBuckets ) );
	// Each attribute goes to the front, so chains run from higher indexes to lower ones. Old links
	// are overwritten without being read.
	for ( int i = 0; i < GetAttrsCount (); i++ )
		m_dAttrs[i].m_iNextHash = std::exchange ( GetBucketPos ( m_dAttrs[i].m_sName.cstr () ), i );
}

// Adds iAddVal to all indexes above iStartIndex; -1 as start means all of them.
void CVexSchema::UpdateHash ( int iStartIndex, int iAddVal )
{
	if ( GetAttrsCount () < HASH_THRESH )
		return;
	auto fnShift = [=] ( int & iIndex )
	{
		// An end of chain must stay -1 and not become an index.
		if ( iIndex != -1 && iIndex > iStartIndex )
			iIndex += iAddVal;
	};
	// An attribute is reached either from a bucket or from the one before it in the chain, so both
	// kinds of index must move.
	for ( CVexColumnInfo & tCol : m_dAttrs )
		fnShift ( tCol.m_iNextHash );
	for ( int & iBucket : m_dBuckets )
		fnShift ( iBucket );
}

// Case doesn't matter; the token must not be null.
bool CVexSchema::IsReserved ( const char * sToken )
{
	static const char * const dReserved[] = { "AND", "AS", "BY", "DIV", "DEBUG", "FACET", "FALSE", "FROM", "ID", "IN",
		"INDEXES", "IS", "JOIN", "LIMIT", "LOGS", "MOD", "NOT", "NULL", "OR", "ORDER", "REGEX", "RELOAD", "SELECT",
		"SYSFILTERS", "TRUE", "WAIT_TIMEOUT" };
	return std::any_of ( std::begin ( dReserved ), std::end ( dReserved ),
		[=] ( const char * sReserved ) { return !strcasecmp ( sReserved, sToken ); } );
}

// For messages: the part price:32@64 means 32 bits from bit 64 on.
static CVexString DescribeAttr ( const CVexColumnInfo & tCol )
{
	return vexFormat ( "%s %s:%d@%d", vexTypeName ( tCol.m_eAttrType ), tCol.m_sName.scstr (),
		tCol.m_tLocator.m_iBitCount, tCol.m_tLocator.m_iBitOffset );
}

// Width and offset must agree in both modes. Beyond that, bFull compares whether both are dynamic,
// otherwise the word parts are compared.
static bool IsSameAttr ( const CVexColumnInfo & a, const CVexColumnInfo & b, bool bFull )
{
	return a.m_sName == b.m_sName && a.m_eAttrType == b.m_eAttrType &&
		   a.m_tLocator.m_iBitCount == b.m_tLocator.m_iBitCount &&
		   a.m_tLocator.m_iBitOffset == b.m_tLocator.m_iBitOffset &&
		   ( bFull ? a.m_tLocator.m_bDynamic == b.m_tLocator.m_bDynamic : a.m_eWordpart == b.m_eWordpart );
}

// Order counts, as columns are compared place by place. The first difference ends the comparison
// and is described in sError. Counts are compared first, so that each index exists on both sides.
bool CVexSchema::CompareTo ( const CVexSchema & rhs, CVexString & sError, bool bFullComparison ) const
{
	const char * sMe = m_sName.scstr ();
	const char * sIn = rhs.m_sName.scstr ();
	if ( GetAttrsCount () != rhs.GetAttrsCount () )
		return vexFail ( sError, "attribute count mismatch (me=%s, in=%s, myattrs=%d, inattrs=%d)", sMe, sIn,
			GetAttrsCount (), rhs.GetAttrsCount () );
	for ( int i = 0; i < GetAttrsCount (); i++ )
		if ( !IsSameAttr ( m_dAttrs[i], rhs.m_dAttrs[i], bFullComparison ) )
			return vexFail ( sError, "attribute mismatch (me=%s, in=%s, idx=%d, myattr=%s, inattr=%s)", sMe, sIn, i,
				DescribeAttr ( m_dAttrs[i] ).cstr (), DescribeAttr ( rhs.m_dAttrs[i] ).cstr () );

	if ( GetFieldsCount () != rhs.GetFieldsCount () )
		return vexFail ( sError, "fulltext fields count mismatch (me=%s, in=%s, myfields=%d, infields=%d)", sMe, sIn,
			GetFieldsCount (), rhs.GetFieldsCount () );
	for ( int i = 0; i < GetFieldsCount (); i++ )
		if ( m_dFields[i].m_sName != rhs.m_dFields[i].m_sName )
			return vexFail ( sError, "fulltext field mismatch (me=%s, myfield=%s, idx=%d, in=%s, infield=%s)", sMe,
				m_dFields[i].m_sName.scstr (), i, sIn, rhs.m_dFields[i].m_sName.scstr () );
	return true;
}

// Gives each field an attribute for its length: title gets title_len. When a name is taken by
// another type, lengths of earlier fields may have been added already.
bool AddFieldLens ( CVexSchema & tSchema, bool bDynamic, CVexString & sError )
{
	for ( const CVexColumnInfo & tField : tSchema.GetFields () )
	{
		CVexString sName = vexFormat ( "%s_len", tField.m_sName.scstr () );
		if ( const CVexColumnInfo * pExisting = tSchema.GetAttr ( sName.cstr () ) )
		{
			// One length that exists is taken as a sign that all were added before.
			if ( pExisting->m_eAttrType == VEX_ATTR_TOKENCOUNT )
				return true;
			return vexFail (
				sError, "attribute %s conflicts with index_field_lengths=1; remove it", pExisting->m_sName.cstr () );
		}
		tSchema.AddAttr ( CVexColumnInfo ( sName.cstr (), VEX_ATTR_TOKENCOUNT ), bDynamic );
	}
	return true;
}

// All checks come before the first change, so a refused call leaves the schema as it was. Messages
// show the name as the caller wrote it, while the lookup uses the lowered one.
bool vexAddRemoveAttr ( CVexSchema & tSchema, bool bAdd, const CVexString & sName, EVexAttr eType, CVexString & sError )
{
	const CVexString sColumn = vexLowerColumn ( sName.View () );
	const CVexColumnInfo * pColumn = tSchema.GetAttr ( sColumn.scstr () );
	if ( bAdd && pColumn )
		return vexFail ( sError, "duplicate attribute name: %s", sName.scstr () );
	// these would hide what searches compute
	if ( bAdd && ( sName.IsEmpty () || sName.Begins ( "@" ) ) )
		return vexFail ( sError, "an attribute can not be named '%s'", sName.scstr () );
	if ( !bAdd && !pColumn )
		return vexFail ( sError, "attribute '%s' not found", sName.scstr () );
	if ( !bAdd && pColumn->m_eAttrType == VEX_ATTR_TOKENCOUNT )
		return vexFail ( sError, "attribute '%s' holds the length of a field and can not be removed", sName.scstr () );
	if ( !bAdd )
	{
		tSchema.RemoveAttr ( sColumn.scstr (), false );
		return true;
	}
	// builds have the lengths of fields behind all others, and indexes merge only when they are alike
	vex::Vector_T<CVexColumnInfo> dLengths;
	// Takes the lengths out one by one, in their order, until none is left. Each is copied first,
	// because RemoveAttr() builds the list of columns anew. With price and title_len, adding size
	// thus gives price, size, title_len.
	for ( int iAttr; ( iAttr = tSchema.GetAttrId_FirstFieldLen () ) >= 0; )
	{
		dLengths.Add ( tSchema.GetAttr ( iAttr ) );
		tSchema.RemoveAttr ( dLengths.Last ().m_sName.cstr (), false );
	}
	tSchema.AddAttr ( CVexColumnInfo ( sName.scstr (), eType ), false );
	for ( const CVexColumnInfo & tLength : dLengths )
		tSchema.AddAttr ( tLength, false );
	return true;
}

// Turns a place in rows of the old schema into the place of the same attribute in the new one: if
// price was at bit 32 and is now at 0, the locator moves to 0. It stays as it is without an old
// schema, with a negative offset, or when either schema lacks the attribute.
void vexFixupLocator ( CVexAttrLocator & tLocator, const IVexSchema * pOldSchema, const IVexSchema * pNewSchema )
{
	if ( !pOldSchema || tLocator.m_iBitOffset < 0 )
		return;
	for ( int i = 0; i < pOldSchema->GetAttrsCount (); i++ )
	{
		const CVexColumnInfo & tOld = pOldSchema->GetAttr ( i );
		if ( !( tOld.m_tLocator == tLocator ) )
			continue;
		if ( const CVexColumnInfo * pNew = pNewSchema->GetAttr ( tOld.m_sName.cstr () ) )
			tLocator = pNew->m_tLocator;
		return;
	}
}

// Makes a schema whose attributes are all dynamic and laid out from the start of the row. The
// caller owns the result and must delete it.
CVexSchema * vexCreateStandaloneSchema ( const IVexSchema & tSchema )
{
	CVexSchema * pResult = new CVexSchema ( "standalone" );
	for ( const CVexColumnInfo & tField : tSchema.GetFields () )
		pResult->AddField ( tField );
	for ( int i = 0; i < tSchema.GetAttrsCount (); i++ )
	{
		CVexColumnInfo tCol = tSchema.GetAttr ( i );
		tCol.m_eAttrType = vexPlainAttrToPtrAttr ( tCol.m_eAttrType );
		// The old place means nothing in the new rows, and InsertAttr() would take over the old
		// width, though the type may have changed.
		tCol.m_tLocator = CVexAttrLocator ();
		pResult->AddAttr ( tCol, true );
	}
	// Waits until all attributes are in, since an expression may read one that comes after its
	// own.
	for ( int i = 0; i < pResult->GetAttrsCount (); i++ )
		if ( const auto & pExpr = pResult->GetAttr ( i ).m_pExpr )
			pExpr->FixupLocator ( &tSchema, pResult );
	return pResult;
}

// The pointers are to the schema's own strings, so they hold only while its fields stay unchanged.
vex::Vector_T<const char *> CVexSchema::GetFieldNames () const
{
	vex::Vector_T<const char *> dNames;
	for ( const CVexColumnInfo & tField : m_dFields )
		dNames.Add ( tField.m_sName.scstr () );
	return dNames;
}
