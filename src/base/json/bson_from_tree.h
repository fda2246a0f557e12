// JSON trees (json_tree.h) as binary JSON. Unlike those of the text parser, these blobs have no zero byte behind them,
// and a number or a literal may stand alone.

#pragma once

#include "base/json/bson_view.h"
#include "base/json/json_object.h"

namespace bson
{
/// Converted numbers and lower-case keys stay so in the tree. False and an empty dOut for no tree and for one that
/// holds raw texts.
bool cJsonToBson (
	cJSON * pRoot, vex::Vector_T<uint8_t> & dOut, bool bConvertNumbers = false, bool bLowercaseKeys = false );
bool JsonObjToBson (
	JsonObj_c & tRoot, vex::Vector_T<uint8_t> & dOut, bool bConvertNumbers = false, bool bLowercaseKeys = false );

/// Reads a text by way of a tree. It has no value after a failure.
class BsonContainer2_c : public Bson_c
{
public:
	explicit BsonContainer2_c ( const char * sText, bool bConvertNumbers = false, bool bLowercaseKeys = false );

private:
	vex::Vector_T<uint8_t> m_dBson;
};
} // namespace bson
