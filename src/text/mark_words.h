// The words that indexes have where sentences and paragraphs end. Each takes a place like any word.

#pragma once

constexpr const char * MAGIC_WORD_SENTENCE = "\3sentence";
constexpr const char * MAGIC_WORD_PARAGRAPH = "\3paragraph";
