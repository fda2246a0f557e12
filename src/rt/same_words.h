// Whether two indexes cut a text into the same words.

#pragma once

class CVexDict;
class CVexIndex;
class IVexFieldFilter;
class IVexTokenizer;
struct CVexFieldFilterSettings;

bool SameWords ( const IVexTokenizer & tA, const IVexTokenizer & tB );
bool SameWords ( const CVexDict & tA, const CVexDict & tB );
/// Null for none.
bool SameWords ( const IVexFieldFilter * pFilter, const CVexFieldFilterSettings & tSettings );
/// All of these and the settings around them. How the words are stored does not matter.
bool SameWords ( const CVexIndex & tA, const CVexIndex & tB );
