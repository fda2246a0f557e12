/*
 * Lets expressions call functions from plugins through a C interface. The caller adds the argument
 * types to a UdfCall_t, runs its Init and then hands it to vexCreateUdf. Each evaluation fills the
 * shared argument arrays, calls the function and frees what was made for the call. Because those
 * arrays and the error flag belong to the node, one node must not be evaluated by two threads at
 * once.
 */
#include "query/expr/user_function_nodes.h"

#include "base/json/bson_to_text.h"
#include "base/query_profile.h"

// Plugins must allocate their text results with this, as they are released with delete[] on
// uint8_t.
static void * UdfMalloc ( int iSize )
{
	return new uint8_t[size_t ( iSize )];
}

UdfCall_t::UdfCall_t ( PluginUDF_c * pUdf ) : m_pUdf ( pUdf )
{
	m_tArgs.fn_malloc = UdfMalloc;
}

UdfCall_t::~UdfCall_t ()
{
	// Deinit runs only after a successful Init, so a plugin that refused its arguments must clean
	// up by itself.
	if ( m_bInitialized && m_pUdf->m_fnDeinit )
		reinterpret_cast<void ( * ) ( vexlor_udf_init * )> ( m_pUdf->m_fnDeinit ) ( &m_tInit );
}

// Timestamps and booleans travel as 32-bit integers. A 0 marks a type that cannot be passed, which
// AddArg reports as false.
static int UdfType ( EVexAttr eType )
{
	switch ( eType )
	{
	case VEX_ATTR_INTEGER:
	case VEX_ATTR_TIMESTAMP:
	case VEX_ATTR_BOOL: return VEXLOR_UDF_TYPE_UINT32;
	case VEX_ATTR_UINT32SET: return VEXLOR_UDF_TYPE_UINT32SET;
	case VEX_ATTR_BIGINT: return VEXLOR_UDF_TYPE_INT64;
	case VEX_ATTR_FLOAT: return VEXLOR_UDF_TYPE_FLOAT;
	case VEX_ATTR_STRING:
	case VEX_ATTR_STRINGPTR: return VEXLOR_UDF_TYPE_STRING;
	case VEX_ATTR_INT64SET: return VEXLOR_UDF_TYPE_INT64SET;
	case VEX_ATTR_FACTORS: return VEXLOR_UDF_TYPE_FACTORS;
	case VEX_ATTR_JSON_FIELD: return VEXLOR_UDF_TYPE_JSON;
	default: return 0;
	}
}

bool UdfCall_t::AddArg ( EVexAttr eType )
{
	m_dTypes.push_back ( UdfType ( eType ) );
	return m_dTypes.back () != 0;
}

// The arrays get their final size before their addresses are given out. An AddArg after this could
// move them and leave the plugin with stale pointers.
bool UdfCall_t::Init ( CVexString & sError )
{
	m_dValues.resize ( m_dTypes.size () );
	m_dLengths.resize ( m_dTypes.size () );
	m_tArgs.arg_count = int ( m_dTypes.size () );
	m_tArgs.arg_types = m_dTypes.data ();
	m_tArgs.arg_values = m_dValues.data ();
	m_tArgs.str_lengths = m_dLengths.data ();

	char sMessage[VEXLOR_UDF_ERROR_LEN] = "";
	using Init_fn = int ( * ) ( vexlor_udf_init *, vexlor_udf_args *, char * );
	// A nonzero return means refusal. A plugin without an init function accepts any arguments.
	if ( m_pUdf->m_fnInit && reinterpret_cast<Init_fn> ( m_pUdf->m_fnInit ) ( &m_tInit, &m_tArgs, sMessage ) )
	{
		// The plugin may have filled the whole buffer, so the end is set here.
		sMessage[VEXLOR_UDF_ERROR_LEN - 1] = '\0';
		return vexFail ( sError, "%s", sMessage );
	}
	m_bInitialized = true;
	return true;
}

class Expr_Udf_c final : public Expr_Args_c
{
public:
	Expr_Udf_c ( std::unique_ptr<UdfCall_t> pCall, std::vector<ExprPtr_t> dArgs, CVexQueryProfile * pProfile )
		: Expr_Args_c ( "Expr_Udf_c", std::move ( dArgs ) ), m_pCall ( std::move ( pCall ) ),
		  m_dSlots ( m_dArgs.size () ), m_pProfile ( pProfile )
	{
	}

	float Eval ( const CVexMatch & tMatch ) const override
	{
		switch ( m_pCall->GetRetType () )
		{
		case VEX_ATTR_FLOAT: return float ( Call<double> ( tMatch ) );
		case VEX_ATTR_STRINGPTR: return 0;
		default: return float ( Call<long long> ( tMatch ) );
		}
	}
	int IntEval ( const CVexMatch & tMatch ) const override
	{
		// Goes through Eval for float functions, and for text functions too, where it gives 0
		// without a call.
		return IsInt () ? int ( Call<long long> ( tMatch ) ) : vexFloatToInt ( Eval ( tMatch ) );
	}
	int64_t Int64Eval ( const CVexMatch & tMatch ) const override
	{
		return IsInt () ? int64_t ( Call<long long> ( tMatch ) ) : vexFloatToInt64 ( Eval ( tMatch ) );
	}
	int StringEval ( const CVexMatch & tMatch, const uint8_t ** ppStr ) const override
	{
		*ppStr = nullptr;
		if ( !IsDataPtrAttr () )
			return 0;
		char * sResult = Call<char *> ( tMatch );
		// A plugin can set the error and still return a text, which is released here as nobody
		// else will see it.
		if ( m_cError )
		{
			delete[] reinterpret_cast<uint8_t *> ( sResult );
			return 0;
		}
		*ppStr = reinterpret_cast<uint8_t *> ( sResult );
		// The length is found by strlen, so a result must end in a zero byte and is cut at the
		// first one.
		return sResult ? int ( strlen ( sResult ) ) : 0;
	}
	bool IsDataPtrAttr () const override { return m_pCall->GetRetType () == VEX_ATTR_STRINGPTR; }

	void Command ( EVexExprCommand eCmd, void * pArg ) override
	{
		if ( eCmd == VEX_EXPR_GET_UDF )
		{
			*static_cast<bool *> ( pArg ) = true;
			return;
		}
		if ( eCmd == VEX_EXPR_SET_STRING_POOL )
			m_pStrings = static_cast<const uint8_t *> ( pArg );
		Expr_Args_c::Command ( eCmd, pArg );
	}
	uint64_t GetHash ( const IVexSchema &, uint64_t, bool & bDisable ) override
	{
		// The same arguments need not give the same result in a plugin, so nothing may be reused
		// by hash.
		bDisable = true;
		return 0;
	}

private:
	std::unique_ptr<UdfCall_t> m_pCall;
	mutable std::vector<int64_t> m_dSlots; ///< numbers, which the values point at
	// Set by the plugin through its last argument and not cleared here, so later calls give 0 or
	// null.
	mutable char m_cError = 0;
	CVexQueryProfile * m_pProfile;
	const uint8_t * m_pStrings = nullptr;

	bool IsInt () const
	{
		return m_pCall->GetRetType () != VEX_ATTR_FLOAT && m_pCall->GetRetType () != VEX_ATTR_STRINGPTR;
	}

	/// After its first error the function is not called any more.
	template <typename T> T Call ( const CVexMatch & tMatch ) const
	{
		if ( m_cError )
			return {};
		CVexScopedProfile tProfile ( m_pProfile, VEX_QSTATE_EVAL_UDF );
		for ( size_t i = 0; i < m_dArgs.size (); i++ )
			FillArg ( i, tMatch );
		using Func_fn = T ( * ) ( vexlor_udf_init *, vexlor_udf_args *, char * );
		T tResult =
			reinterpret_cast<Func_fn> ( m_pCall->m_pUdf->m_fnFunc ) ( &m_pCall->m_tInit, &m_pCall->m_tArgs, &m_cError );
		for ( size_t i = 0; i < m_dArgs.size (); i++ )
			FreeArg ( i );
		// A pointer is returned even after an error, so that StringEval can release it; a number
		// is replaced by 0.
		if constexpr ( !std::is_pointer_v<T> )
			if ( m_cError )
				return {};
		return tResult;
	}

	void FillArg ( size_t i, const CVexMatch & tMatch ) const
	{
		const IVexExpr & tArg = *m_dArgs[i];
		char *& pValue = m_pCall->m_dValues[i];
		int & iLength = m_pCall->m_dLengths[i];
		int64_t & iSlot = m_dSlots[i];
		iSlot = 0;
		iLength = 0;
		// Numbers are passed by address, so the value points at the slot unless a case below
		// replaces it.
		pValue = reinterpret_cast<char *> ( &iSlot );
		switch ( m_pCall->m_dTypes[i] )
		{
		case VEXLOR_UDF_TYPE_UINT32: iSlot = uint32_t ( tArg.IntEval ( tMatch ) ); break;
		case VEXLOR_UDF_TYPE_INT64: iSlot = tArg.Int64Eval ( tMatch ); break;
		// Stores the bits of the float, not its value as an integer, since the plugin reads the
		// slot as a float.
		case VEXLOR_UDF_TYPE_FLOAT: iSlot = std::bit_cast<uint32_t> ( tArg.Eval ( tMatch ) ); break;
		case VEXLOR_UDF_TYPE_STRING:
		{
			const uint8_t * pStr;
			iLength = tArg.StringEval ( tMatch, &pStr );
			pValue = reinterpret_cast<char *> ( const_cast<uint8_t *> ( pStr ) );
			break;
		}
		case VEXLOR_UDF_TYPE_UINT32SET:
		case VEXLOR_UDF_TYPE_INT64SET:
			pValue = reinterpret_cast<char *> ( const_cast<uint32_t *> ( tArg.MvaEval ( tMatch ) ) );
			break;
		case VEXLOR_UDF_TYPE_FACTORS:
			pValue = reinterpret_cast<char *> ( const_cast<uint32_t *> ( tArg.FactorEval ( tMatch ) ) );
			break;
		default: FillJson ( tArg.Int64Eval ( tMatch ), pValue, iLength );
		}
	}

	void FillJson ( int64_t iValue, char *& pValue, int & iLength ) const
	{
		pValue = nullptr;
		// Bits 32 to 39 hold the type and the low 32 bits an offset into the string pool, where 0
		// means no value. For 0x500000010 the type is 5 and the offset 16.
		const EVexJsonType eType = EVexJsonType ( iValue >> 32 & 0xFF );
		if ( !m_pStrings || !uint32_t ( iValue ) || eType == VEX_JSON_END || eType == VEX_JSON_NULL )
			return;
		JsonEscapedBuilder_c tText;
		vexJsonFieldFormat ( tText, m_pStrings + uint32_t ( iValue ), eType );
		iLength = tText.GetLength ();
		// The buffer now belongs to this call, and FreeArg deletes it.
		pValue = tText.Leak ();
	}

	// Frees JSON texts, which FillJson made, and texts or factors that the argument node made
	// anew. Numbers point into m_dSlots and must not be deleted.
	void FreeArg ( size_t i ) const
	{
		char *& pValue = m_pCall->m_dValues[i];
		const int iType = m_pCall->m_dTypes[i];
		if ( iType == VEXLOR_UDF_TYPE_JSON )
			delete[] pValue;
		else if ( m_dArgs[i]->IsDataPtrAttr () && iType == VEXLOR_UDF_TYPE_STRING )
			delete[] reinterpret_cast<uint8_t *> ( pValue );
		else if ( m_dArgs[i]->IsDataPtrAttr () && iType == VEXLOR_UDF_TYPE_FACTORS )
			delete[] reinterpret_cast<uint32_t *> ( pValue );
		pValue = nullptr;
	}
};

// Other return types give null, and then the call and the arguments are released with the
// parameters.
ExprPtr_t vexCreateUdf ( std::unique_ptr<UdfCall_t> pCall, std::vector<ExprPtr_t> dArgs, CVexQueryProfile * pProfile )
{
	switch ( pCall->GetRetType () )
	{
	case VEX_ATTR_INTEGER:
	case VEX_ATTR_BIGINT:
	case VEX_ATTR_FLOAT:
	case VEX_ATTR_STRINGPTR: return ExprPtr_t ( new Expr_Udf_c ( std::move ( pCall ), std::move ( dArgs ), pProfile ) );
	default: return {};
	}
}
