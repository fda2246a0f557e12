// Extensions in shared libraries: expression functions, rankers, and token filters for indexing and for queries. A
// library exports the entry points of a plugin as functions named after it: filter "trim" has trim_push_token().
// Libraries are loaded once, and stay loaded while any plugin object from them is in use.

#pragma once

#include "base/attr_types.h"
#include "base/owned_string.h"
#include "base/refcount.h"
#include "base/vector.h"

#include <functional>

class CVexWriter;
class PluginLib_c;

enum PluginType_e : uint32_t
{
	PLUGIN_FUNCTION = 0,
	PLUGIN_RANKER = 1,
	PLUGIN_INDEX_TOKEN_FILTER = 2,
	PLUGIN_QUERY_TOKEN_FILTER = 3,
	PLUGIN_TOTAL ///< no such type
};

/// What a library exports for a plugin; optional entries can be null. Their users know the arguments.
using PluginEntry_fn = void ( * ) ();

class PluginDesc_c : public IVexRefcountedMT
{
public:
	struct Symbol_t
	{
		const char * m_sSuffix; ///< empty for a function with the plugin's own name
		bool m_bRequired;
		std::function<void ( void * )> m_fnSet;
	};

	virtual EVexAttr GetUdfRetType () const { return VEX_ATTR_NONE; }
	/// In the order in which they are looked up.
	virtual vex::Vector_T<Symbol_t> GetSymbols () = 0;
	const CVexString & GetLibName () const;
	const PluginLib_c & GetLib () const { return *m_pLib; }

protected:
	explicit PluginDesc_c ( PluginLib_c * pLib );
	~PluginDesc_c () override;

private:
	CVexRefcountedPtr<PluginLib_c> m_pLib;
};

class PluginUDF_c : public PluginDesc_c
{
public:
	PluginEntry_fn m_fnInit = nullptr;
	PluginEntry_fn m_fnDeinit = nullptr;
	PluginEntry_fn m_fnFunc = nullptr;

	PluginUDF_c ( PluginLib_c * pLib, EVexAttr eRetType ) : PluginDesc_c ( pLib ), m_eRetType ( eRetType ) {}
	EVexAttr GetUdfRetType () const override { return m_eRetType; }
	vex::Vector_T<Symbol_t> GetSymbols () override;

private:
	EVexAttr m_eRetType;
};

struct vexlor_ranker_init;
struct vexlor_ranker_hit;

class PluginRanker_c : public PluginDesc_c
{
public:
	/// The buffer for the text of an error; init returns 0 for success.
	static constexpr int ERROR_LEN = 256;

	int ( *m_fnInit ) ( void ** ppUser, vexlor_ranker_init * pInit, char * sError ) = nullptr;
	void ( *m_fnUpdate ) ( void * pUser, vexlor_ranker_hit * pHit ) = nullptr;
	unsigned int ( *m_fnFinalize ) ( void * pUser, int iMatchWeight ) = nullptr;
	int ( *m_fnDeinit ) ( void * pUser ) = nullptr;

	explicit PluginRanker_c ( PluginLib_c * pLib ) : PluginDesc_c ( pLib ) {}
	vex::Vector_T<Symbol_t> GetSymbols () override;
};

class PluginTokenFilter_c : public PluginDesc_c
{
public:
	/// The buffer for the text of an error; init and begin_document return 0 for success.
	static constexpr int ERROR_LEN = 256;

	int ( *m_fnInit ) (
		void ** ppUser, int iFields, const char ** ppFields, const char * sOptions, char * sError ) = nullptr;
	int ( *m_fnBeginDocument ) ( void * pUser, const char * sOptions, char * sError ) = nullptr;
	void ( *m_fnBeginField ) ( void * pUser, int iField ) = nullptr;
	char * ( *m_fnPushToken ) ( void * pUser, char * sToken, int * pExtra, int * pPositionDelta ) = nullptr;
	char * ( *m_fnGetExtraToken ) ( void * pUser, int * pPositionDelta ) = nullptr;
	int ( *m_fnEndField ) ( void * pUser ) = nullptr;
	void ( *m_fnDeinit ) ( void * pUser ) = nullptr;

	explicit PluginTokenFilter_c ( PluginLib_c * pLib ) : PluginDesc_c ( pLib ) {}
	vex::Vector_T<Symbol_t> GetSymbols () override;
};

class PluginQueryTokenFilter_c : public PluginDesc_c
{
public:
	/// The buffers of words that a plugin may rewrite, and of the text of an error.
	static constexpr int WORD_BUFFER = 142;
	static constexpr int ERROR_LEN = 256;

	/// 0 for success.
	int ( *m_fnInit ) ( void ** ppUser, int iMaxLen, const char * sOptions, char * sError ) = nullptr;
	void ( *m_fnPreMorph ) ( void * pUser, char * sToken, int * pStopword ) = nullptr;
	/// Not 0 to look the word up again without morphology.
	int ( *m_fnPostMorph ) ( void * pUser, char * sToken, int * pStopword ) = nullptr;
	/// The token to use, or null to end the query.
	char * ( *m_fnPushToken ) (
		void * pUser, char * sToken, int * pExtraPositions, const char * sTokenStart, int iTokenLen ) = nullptr;
	void ( *m_fnDeinit ) ( void * pUser ) = nullptr;

	explicit PluginQueryTokenFilter_c ( PluginLib_c * pLib ) : PluginDesc_c ( pLib ) {}
	vex::Vector_T<Symbol_t> GetSymbols () override;
};

struct PluginInfo_t
{
	PluginType_e m_eType;
	CVexString m_sName;
	CVexString m_sLib;
	int m_iUsers; ///< references outside the registry
	CVexString m_sExtra;
};

/// Plugins are off until there is a folder for them.
void vexPluginInit ( const char * sDir );
PluginType_e vexPluginGetType ( const CVexString & sType );
/// "library:name[:options]" as three parts; none for an empty text.
bool vexPluginParseSpec ( const CVexString & sSpec, vex::Vector_T<CVexString> & dParts, CVexString & sError );

bool vexPluginCreate (
	const char * szLib, PluginType_e eType, const char * sName, EVexAttr eUDFRetType, CVexString & sError );
/// The caller owns one reference; null on failure.
PluginDesc_c * vexPluginAcquire ( const char * szLib, PluginType_e eType, const char * szName, CVexString & sError );
PluginDesc_c * vexPluginGet ( PluginType_e eType, const char * szName );
bool vexPluginExists ( PluginType_e eType, const char * szName );
bool vexPluginDrop ( PluginType_e eType, const char * szName, CVexString & sError );
/// Loads all plugins of a library again from its changed file. All or none are replaced.
bool vexPluginReload ( const char * szLib, CVexString & sError );
/// How often plugins were dropped or replaced: a user who keeps one learns that there may be a newer one.
int64_t vexPluginGetChanges ();
void vexPluginList ( vex::Vector_T<PluginInfo_t> & dResult );
/// As statements that create the plugins again.
void vexPluginSaveState ( CVexWriter & tWriter );
