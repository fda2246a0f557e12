// The definitions behind the alphabets that a charset may name.

#pragma once

#include <span>

struct CharsetDefinition_t
{
	const char * m_sName;
	const char * m_sDefinition;
};

std::span<const CharsetDefinition_t> vexGetCharsetDefinitions ();
