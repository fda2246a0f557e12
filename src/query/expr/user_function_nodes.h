// Calls of functions that plugins add. vexlorudf.h is what their writers see.

#pragma once

#include "base/plugin_host.h"
#include "index/vexlorudf.h"
#include "query/expr/node_bases.h"

#include <memory>

class CVexQueryProfile;

/// One call in an expression: the function and what it gets. Tells the function when it is over.
class UdfCall_t
{
public:
	/// Takes over the reference.
	explicit UdfCall_t ( PluginUDF_c * pUdf );
	~UdfCall_t ();
	UdfCall_t ( const UdfCall_t & ) = delete;
	UdfCall_t & operator= ( const UdfCall_t & ) = delete;

	/// False for a type that functions can't take.
	[[nodiscard]] bool AddArg ( EVexAttr eType );
	/// Once, after all arguments. The function may refuse them.
	[[nodiscard]] bool Init ( CVexString & sError );
	EVexAttr GetRetType () const { return m_pUdf->GetUdfRetType (); }

private:
	friend class Expr_Udf_c;

	CVexRefcountedPtr<PluginUDF_c> m_pUdf;
	vexlor_udf_init m_tInit = {};
	vexlor_udf_args m_tArgs = {};
	bool m_bInitialized = false;
	std::vector<int> m_dTypes;
	std::vector<char *> m_dValues;
	std::vector<int> m_dLengths;
};

/// Null for a function that returns another type than a number or a text.
ExprPtr_t vexCreateUdf ( std::unique_ptr<UdfCall_t> pCall, std::vector<ExprPtr_t> dArgs, CVexQueryProfile * pProfile );
