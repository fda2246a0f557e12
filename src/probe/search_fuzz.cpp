// What strangers may send with a search but for its words, each on a line of its own, or an empty one for none: select
// list, condition, a value from 1 to 5, order, group, order of groups, what is counted distinct, condition on groups,
// and how to weigh. It is asked of a live index with documents in a disk chunk and in memory, with words and without.

#include "base/test_folder.h"
#include "index/query_modes.h"
#include "probe/operations.h"
#include "text/charset_parser.h"

#include <array>
#include <cstdlib>
#include <memory>
#include <sstream>
#include <utility>

static constexpr const char * COLUMNS = R"(
rt_field = title
rt_attr_uint = gid
rt_attr_bigint = big
rt_attr_float = price
rt_attr_bool = new
rt_attr_timestamp = added
rt_attr_string = name
rt_attr_multi = cats
rt_attr_multi_64 = wide
rt_attr_json = j
index_field_lengths = 1
)";

static constexpr const char * ON_DISK[] = {
	R"("id":1,"title":"red fox","gid":1,"price":1.5,"name":"Ann","j":{"n":1,"x":1.5,"s":"red","o":{"a":[{"n":5},"x"]}})",
	R"("id":2,"title":"common dog","gid":2,"new":1,"name":"bob","cats":[2],"added":86400,"j":{"n":"2","l":["a","b"]})",
	R"("id":3,"title":"common fox fox","gid":2,"price":-2,"name":"Ann","wide":[-1,9000000000],"j":[1.5,2.5])",
	R"("id":4,"title":"common","gid":4000000000,"big":9000000000000000000,"j":{"n":null,"s":true,"l":[]})",
};
static constexpr const char * IN_MEMORY[] = {
	R"("id":5,"title":"common red dog","gid":3,"price":7,"name":"","cats":[5,3,1],"j":{"l":[1,"a",{"n":1}]})",
	R"("id":6,"title":"fox","gid":1,"big":-5,"cats":[1,2],"wide":[7],"j":{"n":1,"big":10000000000,"l":[1,2,3]})",
	R"("id":3000000000000,"title":"common cat","gid":1,"added":1700000000,"name":"Zoë","j":{"n":7,"x":-0.5})",
};

namespace
{
class Searched_c
{
public:
	Searched_c ()
	{
		const std::string sConfig = "index i\n{\ntype = rt\npath = " + m_tFolder.Folder () + "/i" + COLUMNS + "}\n";
		CVexString sError;
		if ( !vexInitCharsetAliasTable ( sError ) || !m_tParser.Parse ( "i.conf", sConfig.c_str () ) )
			abort ();
		m_pEngine = std::make_unique<Engine_c> ( m_tParser.m_tConfig, "i.conf" );
		for ( const char * sDocument : ON_DISK )
			Insert ( sDocument );
		MustDo ( R"({"do":"chunk","index":"i"})" );
		for ( const char * sDocument : IN_MEMORY )
			Insert ( sDocument );
	}
	JsonObj_c Ask ( const JsonObj_c & tRequest ) { return AnswerRequest ( *m_pEngine, tRequest ); }

private:
	const TestFolder_c m_tFolder;
	CVexConfigParser m_tParser;
	std::unique_ptr<Engine_c> m_pEngine;

	void MustDo ( const std::string & sRequest )
	{
		if ( Ask ( JsonObj_c ( sRequest.c_str () ) ).HasItem ( "error" ) )
			abort ();
	}
	void Insert ( const std::string & sDocument )
	{
		MustDo ( R"({"do":"insert","index":"i","doc":{)" + sDocument + "}}" );
		MustDo ( R"({"do":"commit","index":"i"})" );
	}
};
} // namespace

static void AddCondition (
	JsonObj_c & tParent, const char * sField, const char * sCondition, const std::string & sAttr )
{
	if ( sAttr.empty () )
		return;
	JsonObj_c tCondition ( sCondition );
	tCondition.AddStr ( "attr", sAttr.c_str () );
	tParent.AddItem ( sField, tCondition );
}

extern "C" int LLVMFuzzerTestOneInput ( const uint8_t * pData, size_t uSize )
{
	static Searched_c tSearched;
	std::istringstream tInput ( std::string ( reinterpret_cast<const char *> ( pData ), uSize ) );
	std::array<std::string, 9> dLines;
	for ( std::string & sLine : dLines )
		std::getline ( tInput, sLine );
	const auto & [sSelect, sWhere, sInRange, sSort, sGroup, sGroupSort, sDistinct, sHaving, sFormula] = dLines;

	for ( const std::string sWords : { "", "common | fox" } )
	{
		JsonObj_c tRequest ( R"({"do":"search","index":"i"})" );
		const std::pair<const char *, const std::string &> dTexts[] = { { "query", sWords }, { "select", sSelect },
			{ "sort", sSort }, { "group", sGroup }, { "group_sort", sGroupSort }, { "distinct", sDistinct },
			{ "ranker_expr", sFormula } };
		for ( const auto & [sField, sText] : dTexts )
			if ( !sText.empty () )
				tRequest.AddStr ( sField, sText.c_str () );
		if ( !sFormula.empty () )
			tRequest.AddStr ( "ranker", "expr" );
		if ( sGroup.find ( ',' ) != std::string::npos )
			tRequest.AddNum ( "group_func", VEX_GROUPBY_MULTIPLE );
		JsonObj_c tFilters ( true );
		AddCondition ( tFilters, nullptr, R"({"expr":true})", sWhere );
		AddCondition ( tFilters, nullptr, R"({"range":[1,5]})", sInRange );
		tRequest.AddItem ( "filters", tFilters );
		AddCondition ( tRequest, "having", R"({"range":[1,5]})", sHaving );
		(void)tSearched.Ask ( tRequest ).AsString ();
	}
	return 0;
}
