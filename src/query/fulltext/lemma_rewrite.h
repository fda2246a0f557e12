// The forms under which an index that keeps all lemmas stores a word.

#pragma once

class CVexDict;
struct CVexIndexSettings;

/// False for stopwords: a text leaves no trace of them. The word is a token.
bool vexIsWordStored ( const char * sWord, CVexDict & tDict, const CVexIndexSettings & tSettings );
