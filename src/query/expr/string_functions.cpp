/*
 * Compares, measures, converts and cuts texts as nodes of an expression tree, evaluated match by
 * match. The factories at the end build the nodes, which mostly read their arguments through
 * ExprText_c. A text result is either a new copy from vexGiveText or a view into the argument's
 * data, and IsDataPtrAttr tells the caller which, and so who releases it. Nodes that read raw JSON
 * must get the string pool through Command before they are evaluated. Collation, delimiter, count
 * and pattern are mixed into the hashes, so expressions that differ in them are kept apart.
 */
#include "query/expr/string_functions.h"

#include "base/json/bson_to_text.h"
#include "query/expr/arithmetic.h"
#include "query/expr/json_nodes.h"
#include "query/text_list.h"

#include <charconv>
#include <re2/re2.h>

/// Enough for any number; a longer run of digits is cut.
class BoundedNumber_c
{
public:
	// strtod and strtoll read up to a zero byte, which a view need not have. Up to 399 characters
	// are therefore copied and closed with one.
	explicit BoundedNumber_c ( std::string_view sText )
	{
		const size_t iLength = std::min ( sText.size (), sizeof ( m_sText ) - 1 );
		// An empty view may hold a null pointer, which memcpy must not get even for zero bytes.
		if ( iLength )
			memcpy ( m_sText, sText.data (), iLength );
		m_sText[iLength] = '\0';
	}
	const char * cstr () const { return m_sText; }

private:
	char m_sText[400];
};

// Text after the number is ignored and a text without one gives 0: "1e3x" is 1000 here, while
// vexLeadingInt stops at the e and gives 1.
double vexLeadingDouble ( std::string_view sText )
{
	return strtod ( BoundedNumber_c ( sText ).cstr (), nullptr );
}

// Base 10 is fixed, so a leading zero does not mean octal. Values out of range end at the limits
// of the type.
int64_t vexLeadingInt ( std::string_view sText )
{
	return strtoll ( BoundedNumber_c ( sText ).cstr (), nullptr, 10 );
}

const char * vexFindLastNumeric ( std::string_view sText )
{
	// Looks from the end for the last character that cannot be part of a number; the tail begins
	// right after it. "ab12" gives "12", "12 " gives the end of the text, and a wholly numeric or
	// empty text gives its start. The characters are not checked to form a valid number.
	const size_t iLast = sText.find_last_not_of ( "+-.0123456789Ee" );
	return sText.data () + ( iLast == std::string_view::npos ? 0 : iLast + 1 );
}

static bool AreEqual ( std::string_view a, std::string_view b, VexStringCmp_fn fnCollation )
{
	const auto fnBytes = [] ( std::string_view s ) { return reinterpret_cast<const uint8_t *> ( s.data () ); };
	// A collation returns 0 for equal texts, hence the negation. Lengths are passed along since
	// the texts need no closing zero.
	return !fnCollation ( fnBytes ( a ), fnBytes ( b ), StringSource_e::PLAIN, int ( a.size () ), int ( b.size () ) );
}

// Hashes the address of the collation function, not its name, so the result can be compared within
// one running process but not stored for another.
static uint64_t HashCollation ( VexStringCmp_fn fnCollation, bool bNot, uint64_t uHash )
{
	return vexFNV64 ( &bNot, 1, vexFNV64 ( &fnCollation, sizeof ( fnCollation ), uHash ) );
}

namespace
{
class Expr_StrEq_c final : public Expr_Int_T<Expr_Binary_c>
{
public:
	Expr_StrEq_c ( ExprPtr_t pFirst, ExprPtr_t pSecond, VexStringCmp_fn fnCollation, bool bNot )
		: Expr_Int_T ( "Expr_StrEq_c", std::move ( pFirst ), std::move ( pSecond ) ), m_fnCollation ( fnCollation ),
		  m_bNot ( bNot )
	{
	}
	int IntEval ( const CVexMatch & tMatch ) const override
	{
		// Comparing with m_bNot turns the answer round: equal texts give 1 for a plain test and 0
		// for a negated one.
		return AreEqual ( ExprText_c ( *m_pFirst, tMatch ).View (), ExprText_c ( *m_pSecond, tMatch ).View (),
				   m_fnCollation ) != m_bNot;
	}
	uint64_t GetHash ( const IVexSchema & tSchema, uint64_t uPrevHash, bool & bDisable ) override
	{
		return Expr_Binary_c::GetHash ( tSchema, HashCollation ( m_fnCollation, m_bNot, uPrevHash ), bDisable );
	}

private:
	VexStringCmp_fn m_fnCollation;
	bool m_bNot;
};

// Both arguments give references, not values: a type and an offset that vexJsonDeref resolves
// against the string pool.
class Expr_JsonEq_c final : public Expr_Int_T<Expr_Binary_c>
{
public:
	Expr_JsonEq_c ( ExprPtr_t pFirst, ExprPtr_t pSecond, VexStringCmp_fn fnCollation, bool bNot )
		: Expr_Int_T ( "Expr_JsonEq_c", std::move ( pFirst ), std::move ( pSecond ) ), m_fnCollation ( fnCollation ),
		  m_bNot ( bNot )
	{
	}
	int IntEval ( const CVexMatch & tMatch ) const override
	{
		return AreSame ( vexJsonDeref ( m_pFirst->Int64Eval ( tMatch ), m_pStrings ),
				   vexJsonDeref ( m_pSecond->Int64Eval ( tMatch ), m_pStrings ) ) != m_bNot;
	}
	void Command ( EVexExprCommand eCmd, void * pArg ) override
	{
		// Keeps the pool for this node and still passes the command on, because the arguments may
		// need it too.
		if ( eCmd == VEX_EXPR_SET_STRING_POOL )
			m_pStrings = static_cast<const uint8_t *> ( pArg );
		Expr_Binary_c::Command ( eCmd, pArg );
	}
	uint64_t GetHash ( const IVexSchema & tSchema, uint64_t uPrevHash, bool & bDisable ) override
	{
		return Expr_Binary_c::GetHash ( tSchema, HashCollation ( m_fnCollation, m_bNot, uPrevHash ), bDisable );
	}

private:
	const uint8_t * m_pStrings = nullptr;
	VexStringCmp_fn m_fnCollation;
	bool m_bNot;

	bool AreSame ( const BsonNode_t & a, const BsonNode_t & b ) const
	{
		// The collation matters for two strings only. A string against any other type goes on to
		// the comparison as numbers.
		if ( a.m_eType == VEX_JSON_STRING && b.m_eType == VEX_JSON_STRING )
			return AreEqual ( vexJsonText ( a.m_pValue ), vexJsonText ( b.m_pValue ), m_fnCollation );
		float fFirst;
		float fSecond;
		// The results of both conversions must agree first, so a number does not equal a value
		// that is none. The && makes sure that both calls are done before the floats are compared.
		return vexJsonNumber ( a, fFirst ) == vexJsonNumber ( b, fSecond ) && vexIsSame ( fFirst, fSecond );
	}
};

// Reads a column directly and has no argument node, so commands and locator changes must be
// forwarded to m_tColumn by hand.
class Expr_StrIn_c final : public Expr_Int_T<IVexExpr>
{
public:
	Expr_StrIn_c (
		const ExprLocatorTraits_t & tAttr, const std::vector<CVexString> & dValues, VexStringCmp_fn fnCollation )
		: m_tColumn ( tAttr ), m_tValues ( dValues, fnCollation ), m_fnCollation ( fnCollation )
	{
	}
	int IntEval ( const CVexMatch & tMatch ) const override
	{
		const uint8_t * pStr;
		const int iLength = m_tColumn.GetText ( tMatch, &pStr );
		return m_tValues.Has ( pStr, iLength );
	}
	void Command ( EVexExprCommand eCmd, void * pArg ) override { m_tColumn.HandleCommand ( eCmd, pArg ); }
	void FixupLocator ( const IVexSchema * pOldSchema, const IVexSchema * pNewSchema ) override
	{
		m_tColumn.FixupLocator ( pOldSchema, pNewSchema );
	}
	uint64_t GetHash ( const IVexSchema & tSchema, uint64_t uPrevHash, bool & bDisable ) override
	{
		// There is no negated form, so false fills the place that the equality nodes use for bNot.
		uint64_t uHash = HashCollation ( m_fnCollation, false, uPrevHash );
		// Without that zero the lists ("ab", "c") and ("a", "bc") would feed the same bytes to the
		// hash.
		for ( const std::string & sValue : m_tValues.GetTexts () )
			uHash = vexFNV64 ( sValue.c_str (), int ( sValue.size () ) + 1, uHash ); // with the zero between two texts
		return m_tColumn.HashColumn ( "Expr_StrIn_c", tSchema, uHash, bDisable );
	}

private:
	StringColumn_t m_tColumn;
	TextList_c m_tValues;
	VexStringCmp_fn m_fnCollation;
};

class Expr_StrLength_c final : public Expr_Int_T<Expr_Unary_c>
{
public:
	using Expr_Int_T::Expr_Int_T;
	int IntEval ( const CVexMatch & tMatch ) const override { return ExprText_c ( *m_pFirst, tMatch ).GetLength (); }
};

class Expr_Crc32_c final : public Expr_Int_T<Expr_Unary_c>
{
public:
	using Expr_Int_T::Expr_Int_T;
	int IntEval ( const CVexMatch & tMatch ) const override
	{
		const ExprText_c tText ( *m_pFirst, tMatch );
		return int ( vexCRC32 ( tText.Begin (), tText.GetLength () ) );
	}
	// Widens without the sign: a CRC with all bits set is -1 as an int but 4294967295 here.
	int64_t Int64Eval ( const CVexMatch & tMatch ) const override { return uint32_t ( IntEval ( tMatch ) ); }
};

// Each non-null result is a new text that the caller must release, even when the argument is a
// text already.
class Expr_ToString_c final : public Expr_Unary_c
{
public:
	Expr_ToString_c ( ExprPtr_t pArg, EVexAttr eType )
		: Expr_Unary_c ( "Expr_ToString_c", std::move ( pArg ) ), m_eType ( eType )
	{
	}
	float Eval ( const CVexMatch & ) const override { return 0; }
	bool IsDataPtrAttr () const override { return true; }
	int StringEval ( const CVexMatch & tMatch, const uint8_t ** ppStr ) const override
	{
		*ppStr = nullptr;
		switch ( m_eType )
		{
		// Plain integers are unsigned, so the stored bits of -1 print as 4294967295; BIGINT keeps
		// its sign.
		case VEX_ATTR_INTEGER: return GiveInt ( uint32_t ( m_pFirst->IntEval ( tMatch ) ), ppStr );
		case VEX_ATTR_BIGINT: return GiveInt ( m_pFirst->Int64Eval ( tMatch ), ppStr );
		case VEX_ATTR_FLOAT:
		{
			char sText[64];
			// Six decimals, 1.5 becoming "1.500000". The largest float has 39 digits before the
			// point, so 64 bytes are enough.
			const int iLength = snprintf ( sText, sizeof ( sText ), "%f", double ( m_pFirst->Eval ( tMatch ) ) );
			return vexGiveText ( { sText, size_t ( iLength ) }, ppStr );
		}
		case VEX_ATTR_STRINGPTR: return vexGiveText ( ExprText_c ( *m_pFirst, tMatch ).View (), ppStr );
		case VEX_ATTR_JSON_FIELD: return GiveJson ( m_pFirst->Int64Eval ( tMatch ), ppStr );
		case VEX_ATTR_UINT32SET:
		case VEX_ATTR_INT64SET: return GiveList ( m_pFirst->MvaEval ( tMatch ), ppStr );
		default: return 0;
		}
	}
	void Command ( EVexExprCommand eCmd, void * pArg ) override
	{
		if ( eCmd == VEX_EXPR_SET_STRING_POOL )
			m_pStrings = static_cast<const uint8_t *> ( pArg );
		Expr_Unary_c::Command ( eCmd, pArg );
	}

private:
	// Type of the argument, which decides by which method it is evaluated; a wrong one would read
	// the value in the wrong form.
	EVexAttr m_eType;
	const uint8_t * m_pStrings = nullptr;

	static int GiveInt ( int64_t iValue, const uint8_t ** ppStr )
	{
		// The longest 64-bit number takes 20 characters with its sign. to_chars writes no closing
		// zero, so the length comes from the end pointer.
		char sText[24];
		const char * pEnd = std::to_chars ( sText, sText + sizeof ( sText ), iValue ).ptr;
		return vexGiveText ( { sText, size_t ( pEnd - sText ) }, ppStr );
	}
	int GiveJson ( int64_t iRef, const uint8_t ** ppStr ) const
	{
		const BsonNode_t tNode = vexJsonDeref ( iRef, m_pStrings );
		// A missing value and a JSON null both give no text at all rather than the word null.
		if ( tNode.m_eType == VEX_JSON_END || tNode.m_eType == VEX_JSON_NULL )
			return 0;
		JsonEscapedBuilder_c tText;
		vexJsonFieldFormat ( tText, tNode.m_pValue, tNode.m_eType, false );
		return vexGiveText ( { tText.cstr (), size_t ( tText.GetLength () ) }, ppStr );
	}
	int GiveList ( const uint32_t * pList, const uint8_t ** ppStr ) const
	{
		if ( !pList )
			return 0;
		std::string sText;
		// The first word of a list counts 32-bit words, not values, and a 64-bit value takes two
		// of them. With a count of 4 the loop reads at 1 and 3 and stops at 5, giving two values.
		const uint32_t uStep = m_eType == VEX_ATTR_INT64SET ? 2 : 1;
		for ( uint32_t i = 1; i + uStep <= *pList + 1; i += uStep )
		{
			char sValue[24];
			const int64_t iValue = uStep == 2 ? vexMva64 ( pList + i ) : int64_t ( pList[i] );
			if ( !sText.empty () )
				sText += ',';
			sText.append ( sValue, std::to_chars ( sValue, sValue + sizeof ( sValue ), iValue ).ptr );
		}
		return vexGiveText ( sText, ppStr );
	}
};

// Gives the text before the n-th delimiter for a positive count, and the text after the n-th from
// the end for a negative one. The numeric methods read the number at the start of that piece.
class Expr_SubstringIndex_c final : public Expr_Unary_c
{
public:
	Expr_SubstringIndex_c ( ExprPtr_t pArg, const CVexString & sDelimiter, int iCount )
		: Expr_Unary_c ( "Expr_SubstringIndex_c", std::move ( pArg ) ), m_sDelimiter ( sDelimiter ), m_iCount ( iCount )
	{
	}
	float Eval ( const CVexMatch & tMatch ) const override
	{
		const ExprText_c tText ( *m_pFirst, tMatch );
		return float ( vexLeadingDouble ( Cut ( tText.View () ) ) );
	}
	int IntEval ( const CVexMatch & tMatch ) const override { return int ( Int64Eval ( tMatch ) ); }
	int64_t Int64Eval ( const CVexMatch & tMatch ) const override
	{
		const ExprText_c tText ( *m_pFirst, tMatch );
		return vexLeadingInt ( Cut ( tText.View () ) );
	}
	int StringEval ( const CVexMatch & tMatch, const uint8_t ** ppStr ) const override
	{
		const ExprText_c tText ( *m_pFirst, tMatch );
		const std::string_view sResult = Cut ( tText.View () );
		// When the argument makes a new text for each call, a view into it would not outlive
		// tText, so the piece is copied. Otherwise the view points into data that stays, and no
		// copy is needed.
		if ( IsDataPtrAttr () )
			return vexGiveText ( sResult, ppStr );
		*ppStr = reinterpret_cast<const uint8_t *> ( sResult.data () );
		return int ( sResult.size () );
	}
	// Must agree with the choice in StringEval, since the caller releases the text by this answer.
	bool IsDataPtrAttr () const override { return m_pFirst->IsDataPtrAttr (); }
	uint64_t GetHash ( const IVexSchema & tSchema, uint64_t uPrevHash, bool & bDisable ) override
	{
		uint64_t uHash = vexFNV64 ( m_sDelimiter.scstr (), m_sDelimiter.Length (), uPrevHash );
		uHash = vexFNV64 ( &m_iCount, sizeof ( m_iCount ), uHash );
		return HashOver ( tSchema, uHash, bDisable );
	}

private:
	CVexString m_sDelimiter;
	int m_iCount;

	std::string_view Cut ( std::string_view sText ) const
	{
		const std::string_view sDelimiter = m_sDelimiter.View ();
		if ( sText.empty () || sDelimiter.empty () || !m_iCount )
			return {};
		// always from the left: overlapping delimiters show the difference
		int64_t iWant = m_iCount;
		// Turns a count from the end into one from the left. "a.b.c" has two delimiters, so -1
		// becomes -1 + 2 + 1 = 2 and gives "c", and -2 becomes 1 and gives "b.c". In "aaa" the
		// delimiter "aa" is found once, at 0, so -1 gives "a".
		if ( m_iCount < 0 )
		{
			int64_t iFound = 0;
			for ( size_t i = 0; ( i = sText.find ( sDelimiter, i ) ) != std::string_view::npos;
				  i += sDelimiter.size () )
				iFound++;
			iWant += iFound + 1;
			// Fewer delimiters than asked for: -3 on "a.b.c" becomes 0, and the whole text is the
			// answer.
			if ( iWant <= 0 )
				return sText;
		}
		size_t iPos = 0;
		// Ends at the wanted delimiter or when none is left; the latter gives the whole text. For
		// "a.b.c" and 2 the second hit is at 3, so the result is "a.b".
		for ( ;; )
		{
			const size_t iFound = sText.find ( sDelimiter, iPos );
			if ( iFound == std::string_view::npos )
				return sText;
			iPos = iFound + sDelimiter.size ();
			if ( !--iWant )
				return m_iCount > 0 ? sText.substr ( 0, iFound ) : sText.substr ( iPos );
		}
	}
};

class Expr_Regex_c final : public Expr_Int_T<Expr_Unary_c>
{
public:
	Expr_Regex_c ( ExprPtr_t pArg, std::unique_ptr<RE2> pPattern )
		: Expr_Int_T ( "Expr_Regex_c", std::move ( pArg ) ), m_pPattern ( std::move ( pPattern ) )
	{
	}
	int IntEval ( const CVexMatch & tMatch ) const override
	{
		const ExprText_c tText ( *m_pFirst, tMatch );
		const std::string_view sText = tText.View ();
		// The pattern may match anywhere in the text, and no groups are asked for. Pointer and
		// length are passed, so zero bytes do not end the text.
		return RE2::PartialMatchN ( re2::StringPiece ( sText.data (), sText.size () ), *m_pPattern, nullptr, 0 );
	}
	uint64_t GetHash ( const IVexSchema & tSchema, uint64_t uPrevHash, bool & bDisable ) override
	{
		const std::string & sPattern = m_pPattern->pattern ();
		// The pattern is enough to tell two nodes apart, as vexCreateRegex gives the same options
		// to all.
		return HashOver ( tSchema, vexFNV64 ( sPattern.data (), int64_t ( sPattern.size () ), uPrevHash ), bDisable );
	}

private:
	std::unique_ptr<RE2> m_pPattern;
};
} // namespace

ExprPtr_t vexCreateTextEq ( ExprPtr_t pFirst, ExprPtr_t pSecond, VexStringCmp_fn fnCollation, bool bNot )
{
	return ExprPtr_t ( new Expr_StrEq_c ( std::move ( pFirst ), std::move ( pSecond ), fnCollation, bNot ) );
}

ExprPtr_t vexCreateJsonEq ( ExprPtr_t pFirst, ExprPtr_t pSecond, VexStringCmp_fn fnCollation, bool bNot )
{
	return ExprPtr_t ( new Expr_JsonEq_c ( std::move ( pFirst ), std::move ( pSecond ), fnCollation, bNot ) );
}

ExprPtr_t vexCreateTextIn (
	const ExprLocatorTraits_t & tAttr, const std::vector<CVexString> & dValues, VexStringCmp_fn fnCollation )
{
	return ExprPtr_t ( new Expr_StrIn_c ( tAttr, dValues, fnCollation ) );
}

ExprPtr_t vexCreateStrLength ( ExprPtr_t pArg )
{
	return ExprPtr_t ( new Expr_StrLength_c ( "Expr_StrLength_c", std::move ( pArg ) ) );
}

ExprPtr_t vexCreateCrc32 ( ExprPtr_t pArg )
{
	return ExprPtr_t ( new Expr_Crc32_c ( "Expr_Crc32_c", std::move ( pArg ) ) );
}

ExprPtr_t vexCreateToString ( ExprPtr_t pArg, EVexAttr eType )
{
	return ExprPtr_t ( new Expr_ToString_c ( std::move ( pArg ), eType ) );
}

ExprPtr_t vexCreateSubstringIndex ( ExprPtr_t pArg, const CVexString & sDelimiter, int iCount )
{
	return ExprPtr_t ( new Expr_SubstringIndex_c ( std::move ( pArg ), sDelimiter, iCount ) );
}

// Compiles the pattern once, so that evaluation merely runs it. On failure the argument node is
// released with the parameter and sError holds the reason.
ExprPtr_t vexCreateRegex ( ExprPtr_t pArg, const CVexString & sPattern, CVexString & sError )
{
	RE2::Options tOptions;
	tOptions.set_case_sensitive ( false );
	// Parentheses then only group, which spares the work for captures that nobody reads.
	tOptions.set_never_capture ( true );
	tOptions.set_log_errors ( false ); // the caller gets the message
	// Limits the memory of one compiled pattern to 8 MiB; a pattern that needs more fails to
	// compile and is reported below.
	tOptions.set_max_mem ( 8 << 20 );
	auto pPattern = std::make_unique<RE2> ( sPattern.scstr (), tOptions );
	if ( !pPattern->ok () )
	{
		vexFail ( sError, "REGEX() argument 2: %s", pPattern->error ().c_str () );
		return {};
	}
	return ExprPtr_t ( new Expr_Regex_c ( std::move ( pArg ), std::move ( pPattern ) ) );
}
