// What strangers may send with a search but for its words, each on a line of its own, or an empty one for none: select
// list, condition, a value from 1 to 5, order, group, order of groups, what is counted distinct, condition on groups,
// how to weigh, and a number to update. It is asked of a live index with documents in a disk chunk and in memory, with
// words and without.

#include "index/query_modes.h"
#include "probe/asked_fixture.h"

#include <array>
#include <cctype>
#include <cstring>
#include <random>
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
class Searched_c : public AskedEngine_c
{
public:
	Searched_c () : AskedEngine_c ( { "i", "changed" }, COLUMNS )
	{
		for ( const char * sDocument : ON_DISK )
			Put ( "i", sDocument );
		Do ( "chunk", "i" );
		for ( const char * sDocument : IN_MEMORY )
			Put ( "i", sDocument );
		Put ( "changed", ON_DISK[0] );
		Do ( "chunk", "changed" );
		Put ( "changed", IN_MEMORY[1] );
	}
	/// The same number for a document on disk and one in memory.
	void Update ( const std::string & sName )
	{
		JsonObj_c tValues ( R"({"1":7,"6":7})" );
		JsonObj_c tNames;
		tNames.AddItem ( sName.c_str (), tValues );
		JsonObj_c tRequest ( R"({"do":"update","index":"changed"})" );
		tRequest.AddItem ( "values", tNames );
		(void)Ask ( tRequest );
		Do ( "search", "changed", R"(,"sort":"j.n desc")" );
	}

private:
	void Put ( const char * sIndex, const std::string & sDocument )
	{
		Do ( "replace", sIndex, ",\"doc\":{" + sDocument + "}" );
		Do ( "commit", sIndex );
	}
};

/// They take the place of others, and of parts of each other.
constexpr const char * PIECES[] = { "gid", "big", "price", "new", "added", "name", "cats", "wide", "j", "id", "title",
	"weight()", "@id", "@weight", "@count", "@groupby", "count(*)", "groupby()", "a", "b", "x", "-1", "0", "2.5",
	"'red'", "4294967296", "9223372036854775807", "j.n", "j.x", "j.s", "j.l", "j.none", "j[0]", "j.l[0]", "(j.n)",
	"(name)", "(gid)", "j.l[gid]", "j.l[id]", "j.l[greatest(cats)]", "j.l[j.n]", "j[name]", "j.o.a[0].n", "gid+big",
	"price*gid", "gid-1", "big%gid", "gid div 2", "gid=price", "name='Ann'", "j.n is null", "not gid", "gid and new",
	"if(gid,j.n,price)", "in(j.n,1,2)", "in(cats,1,2)", "in(name,'Ann','red')", "interval(gid,1,2)", "length(cats)",
	"least(wide)", "greatest(j.l)", "integer(j.n)", "double(j.x)", "to_string(gid)", "exist('gid',1)",
	"any(x>1 for x in j.l)", "indexof(x=1 for x in j.l)", "remap(gid,big,(1,2),(3,4))", "sum(gid)", "max(price)",
	"count(distinct name)", "group_concat(gid)", "geodist(price,gid,1,2)", "now()", "asc", "desc", "gid a", "j.n b" };

bool IsPartOfName ( char c )
{
	return isalnum ( uint8_t ( c ) ) || c == '_' || c == '.' || c == '@';
}
} // namespace

extern "C" [[gnu::weak]] size_t LLVMFuzzerMutate ( uint8_t * pData, size_t uSize, size_t uMax );

/// Puts a piece in the place of a name or number, or behind the end of a line. Without this nearly all inputs end in
/// the parser.
extern "C" size_t LLVMFuzzerCustomMutator ( uint8_t * pData, size_t uSize, size_t uMax, unsigned uSeed )
{
	std::minstd_rand tChance ( uSeed );
	if ( tChance () % 4 == 0 )
		return LLVMFuzzerMutate ( pData, uSize, uMax );
	std::string sText ( reinterpret_cast<const char *> ( pData ), uSize );
	size_t uFrom = tChance () % ( uSize + 1 );
	while ( uFrom && IsPartOfName ( sText[uFrom - 1] ) )
		uFrom--;
	size_t uEnd = uFrom;
	while ( uEnd < uSize && IsPartOfName ( sText[uEnd] ) )
		uEnd++;
	sText.replace ( uFrom, uEnd - uFrom, PIECES[tChance () % std::size ( PIECES )] );
	if ( sText.size () > uMax )
		return LLVMFuzzerMutate ( pData, uSize, uMax );
	memcpy ( pData, sText.data (), sText.size () );
	return sText.size ();
}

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
	std::array<std::string, 10> dLines;
	for ( std::string & sLine : dLines )
		std::getline ( tInput, sLine );
	const auto & [sSelect, sWhere, sInRange, sSort, sGroup, sGroupSort, sDistinct, sHaving, sFormula, sUpdated] =
		dLines;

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
		(void)tSearched.Ask ( tRequest );
	}
	if ( !sUpdated.empty () )
		tSearched.Update ( sUpdated );
	return 0;
}
