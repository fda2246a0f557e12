// The fields and attributes that the section of a stream source declares. Streams of every kind share the keys but for
// their prefix, and the rules for the names.

#pragma once

#include "base/config_value.h"
#include "index/schema.h"

/// Reads the keys PREFIX_attr_uint, PREFIX_field and so on. Warnings start with sWarnPrefix.
[[nodiscard]] bool vexConfigureStreamSchema ( const CVexConfigSection & hSource, const char * sPrefix,
	const char * sWarnPrefix, CVexSchema & tSchema, CVexString & sError );

/// Adds an attribute whose values come with the document, after a check of its name.
[[nodiscard]] bool vexAddStreamAttr ( CVexSchema & tSchema, CVexColumnInfo tAttr, CVexString & sError );
[[nodiscard]] bool CheckDuplicateAttrs ( const CVexSchema & tSchema, CVexString & sError );
