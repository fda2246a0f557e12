/*
 * Turns sort keys that are texts or JSON values into columns of the sorter's schema.
 * SetupSortRemap takes a comparator state whose keys still refer to attributes, finds or adds a
 * prefixed column for those that need one, and points the key at it. Two expressions fill such
 * columns, one with an address in the string pool, the other with a text of its own; both get the
 * pool through Command, which has to come before they are evaluated. vexSortGetStringRemap uses
 * the same prefix to pair address columns with the texts of a result.
 */
#include "sort/sort_key_columns.h"

#include "index/expression.h"
#include "sort/group_sorter_base.h"
#include "sort/sort_clause.h"

#include <string>
#include <string_view>

namespace
{
constexpr std::string_view SORT_COLUMN_PREFIX = "@int_str2ptr_";

/// The address of a text in the pool of the index.
class ExprSortStringAttrFixup_c : public IVexExpr
{
public:
	explicit ExprSortStringAttrFixup_c ( const CVexAttrLocator & tLocator ) : m_tLocator ( tLocator ) {}
	float Eval ( const CVexMatch & ) const override { return 0.0f; }
	int64_t Int64Eval ( const CVexMatch & tMatch ) const override
	{
		// Offset 0 stands for no text and gives address 0, as does a pool that is not set yet.
		const uint64_t uOffset = tMatch.GetAttr ( m_tLocator );
		return m_pStrings && uOffset ? reinterpret_cast<int64_t> ( m_pStrings + uOffset ) : 0;
	}
	void FixupLocator ( const IVexSchema * pOldSchema, const IVexSchema * pNewSchema ) override
	{
		vexFixupLocator ( m_tLocator, pOldSchema, pNewSchema );
	}
	void Command ( EVexExprCommand eCommand, void * pArg ) override
	{
		if ( eCommand == VEX_EXPR_SET_STRING_POOL )
			m_pStrings = static_cast<const uint8_t *> ( pArg );
	}
	uint64_t GetHash ( const IVexSchema &, uint64_t, bool & ) override { return 0; }

private:
	const uint8_t * m_pStrings = nullptr;
	CVexAttrLocator m_tLocator;
};

/// The text of a value within a JSON attribute. Values without one are empty.
class ExprSortJson2StringPtr_c : public IVexExpr
{
public:
	ExprSortJson2StringPtr_c ( const CVexAttrLocator & tLocator, const CVexRefcountedPtr<IVexExpr> & pExpr )
		: m_tLocator ( tLocator ), m_pExpr ( pExpr )
	{
	}
	bool IsDataPtrAttr () const override { return true; }
	float Eval ( const CVexMatch & ) const override { return 0.0f; }
	int StringEval ( const CVexMatch & tMatch, const uint8_t ** ppText ) const override
	{
		*ppText = nullptr;
		// The inner expression packs two things into one number: bits 32 to 39 are the JSON type,
		// the low 32 bits the offset in the pool. So 0x500000064 is type 5 at offset 100.
		const uint64_t uValue = m_pStrings && m_pExpr ? uint64_t ( m_pExpr->Int64Eval ( tMatch ) ) : 0;
		std::string sText;
		if ( !GetText ( EVexJsonType ( uValue >> 32 & 0xFF ), m_pStrings + uint32_t ( uValue ), sText ) )
			return 0;
		// No pointer to the copy is kept here, so whoever receives the text has to free it. The
		// extra byte holds the closing zero, which the returned length leaves out.
		uint8_t * pCopy = new uint8_t[sText.size () + 1];
		memcpy ( pCopy, sText.c_str (), sText.size () + 1 );
		*ppText = pCopy;
		return int ( sText.size () );
	}
	void FixupLocator ( const IVexSchema * pOldSchema, const IVexSchema * pNewSchema ) override
	{
		vexFixupLocator ( m_tLocator, pOldSchema, pNewSchema );
		if ( m_pExpr )
			m_pExpr->FixupLocator ( pOldSchema, pNewSchema );
	}
	void Command ( EVexExprCommand eCommand, void * pArg ) override
	{
		if ( eCommand == VEX_EXPR_SET_STRING_POOL )
			m_pStrings = static_cast<const uint8_t *> ( pArg );
		if ( m_pExpr )
			m_pExpr->Command ( eCommand, pArg );
	}
	uint64_t GetHash ( const IVexSchema &, uint64_t, bool & ) override { return 0; }

private:
	const uint8_t * m_pStrings = nullptr;
	CVexAttrLocator m_tLocator;
	CVexRefcountedPtr<IVexExpr> m_pExpr;

	static bool GetText ( EVexJsonType eType, const uint8_t * pValue, std::string & sText )
	{
		auto fnAddString = [&]
		{
			// Unpacking the length also moves pValue on to the bytes of the text. The step past
			// them below leaves it at the next string of a vector.
			const uint32_t uLength = vexJsonUnpackInt ( &pValue );
			sText.append ( reinterpret_cast<const char *> ( pValue ), uLength );
			pValue += uLength;
		};
		switch ( eType )
		{
		case VEX_JSON_INT32: sText = std::to_string ( vexJsonLoad<int32_t> ( pValue ) ); return true;
		case VEX_JSON_INT64: sText = std::to_string ( vexJsonLoad<int64_t> ( pValue ) ); return true;
		// Six decimals are written, so 1.5 becomes "1.500000". Numbers made into texts no longer
		// order by value: byte by byte, "10" comes before "9".
		case VEX_JSON_DOUBLE: sText = std::to_string ( vexJsonLoad<double> ( pValue ) ); return true;
		case VEX_JSON_STRING: fnAddString (); return true;
		case VEX_JSON_STRING_VECTOR:
			// The first packed number is stepped over, the second is the count. Strings "a" and
			// "b" give "a b"; an empty vector gives an empty text.
			vexJsonUnpackInt ( &pValue );
			for ( uint32_t i = 0, uCount = vexJsonUnpackInt ( &pValue ); i < uCount; i++ )
			{
				if ( i )
					sText += ' ';
				fnAddString ();
			}
			return true;
		default: return false;
		}
	}
};
} // namespace

bool vexIsSortStringInternal ( const char * sColumn )
{
	return std::string_view ( sColumn ).starts_with ( SORT_COLUMN_PREFIX );
}

void SetupSortRemap ( CVexRsetSchema & tSchema, CVexMatchComparatorState & tState, bool bOfGroups )
{
	for ( int i = 0; i < CVexMatchComparatorState::MAX_ATTRS; i++ )
	{
		const CVexString & sSubKey = tState.m_tSubKeys[i].m_sKey;
		const bool bSubKey = !sSubKey.IsEmpty ();
		// Keys that are neither a value within JSON nor a string are left as they are.
		if ( !bSubKey && tState.m_eKeypart[i] != VEX_KEYPART_STRING )
			continue;

		// the name is taken as it is: paths differ by case
		CVexColumnInfo tCol;
		tCol.m_sName = vexFormat ( "%s%s", SORT_COLUMN_PREFIX.data (),
			bSubKey ? sSubKey.cstr () : tSchema.GetAttr ( tState.m_dAttrs[i] ).m_sName.cstr () );
		// A column of that name is shared: when matches and groups are both ordered by "title",
		// the second call finds "@int_str2ptr_title" and adds nothing.
		int iColumn = tSchema.GetAttrIndex ( tCol.m_sName.cstr () );
		if ( iColumn < 0 )
		{
			iColumn = tSchema.GetAttrsCount ();
			tCol.m_eStage = VEX_EVAL_PRESORT;
			if ( !bSubKey )
			{
				tCol.m_eAttrType = VEX_ATTR_BIGINT;
				tCol.m_pExpr = new ExprSortStringAttrFixup_c ( tState.m_tLocator[i] );
			}
			else if ( tState.m_dIsExpr[i] )
			{
				tCol.m_eAttrType = tState.m_tSubType[i];
				tCol.m_pExpr = tState.m_tSubExpr[i];
				tCol.m_bAggregates = bOfGroups && vexReadsAggregates ( tSchema, *tCol.m_pExpr );
				// The final stage stays only if the column is computed from aggregates. Other
				// expressions can be ready before sorting.
				tCol.m_eStage = VEX_EVAL_FINAL;
				if ( !vexIsComputedFromAggregates ( tSchema, tCol ) )
					tCol.m_eStage = VEX_EVAL_PRESORT;
			}
			else
			{
				tCol.m_eAttrType = VEX_ATTR_STRINGPTR;
				tCol.m_pExpr = new ExprSortJson2StringPtr_c ( tState.m_tLocator[i], tState.m_tSubExpr[i] );
				// of a group's value there is a text when there is a group
				if ( tSchema.GetAttr ( tState.m_dAttrs[i] ).m_eStage == VEX_EVAL_SORTER )
					tCol.m_eStage = VEX_EVAL_SORTER;
			}
			tSchema.AddAttr ( tCol, true );
		}
		if ( tState.m_dIsExpr[i] )
			tState.m_eKeypart[i] = Attr2Keypart ( tState.m_tSubType[i] );
		// This has to follow the making of the column, whose expression takes the attribute's
		// locator from this same key.
		tState.m_tLocator[i] = tSchema.GetAttr ( iColumn ).m_tLocator;
		tState.m_dAttrs[i] = iColumn;
	}
}

bool vexSortGetStringRemap (
	const IVexSchema & tSorterSchema, const IVexSchema & tResultSchema, vex::Vector_T<VexStringSorterRemap_t> & dRemap )
{
	dRemap.Reset ();
	for ( int i = 0; i < tSorterSchema.GetAttrsCount (); i++ )
	{
		const CVexColumnInfo & tCol = tSorterSchema.GetAttr ( i );
		// Columns of type STRINGPTR carry their own text, so there is nothing to point at.
		if ( !vexIsSortStringInternal ( tCol.m_sName.scstr () ) || tCol.m_eAttrType == VEX_ATTR_STRINGPTR )
			continue;
		// Without its prefix, "@int_str2ptr_title" is looked up as "title". If the result has no
		// such column, the pair is left out.
		if ( const CVexColumnInfo * pText =
				 tResultSchema.GetAttr ( tCol.m_sName.cstr () + SORT_COLUMN_PREFIX.size () ) )
			dRemap.Add ( { pText->m_tLocator, tCol.m_tLocator } );
	}
	return !dRemap.IsEmpty ();
}
