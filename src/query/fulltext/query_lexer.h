// Reads the query language: a lexer over the index's own tokenizer, so that words of queries are cut like those of
// documents, and the actions of the grammar.

#pragma once

#include "base/plugin_host.h"
#include "query/fulltext/parse_fixups.h"
#include "text/word_positions.h"

class CVexQuery;

/// The value of a token or of a part of the grammar.
struct XQToken_t
{
	XQNode_t * m_pNode; ///< may be null: nothing to search for
	int m_iHeight;		///< levels of operators above the words of the node
	bool m_bClosed;		///< the node takes no more operands
	bool m_bPieces;		///< an AND of the pieces of one word, such as "e-mail"
	int m_iValue;		///< a distance, or the number of a list of zones or of a field limit
	float m_fValue;
};

class XQParser_t final : public XQParseHelper_c
{
public:
	~XQParser_t () override;

	/// On success the tree is in tParsed.
	[[nodiscard]] bool Parse ( XQQuery_t & tParsed, const char * sQuery, const CVexQuery * pQuery,
		const IVexTokenizer * pTokenizer, const CVexSchema * pSchema, CVexDict * pDict,
		const CVexIndexSettings & tSettings );
	/// The text held no token at all.
	bool IsEmpty () const { return m_bEmpty; }

	/// The next token: a code of the grammar, 0 at the end, -1 after an error.
	int GetToken ( XQToken_t & tToken );

	// What the grammar does
	void SetRoot ( const XQToken_t & tRoot ) { m_tRoot = tRoot; }
	void SyntaxError ( const char * sMessage );
	void SetFieldLimit ( int iLimit );
	void SetZoneVec ( int iList, bool bSpan );
	XQNode_t * AddKeyword ( XQNode_t * pLeft, XQNode_t * pRight );
	/// Operators that look at places take the nearest piece of a word, others the whole word.
	XQToken_t AddOp ( XQOperator_e eOp, const XQToken_t & tLeft, const XQToken_t & tRight, int iArg = 0 );
	XQToken_t AddPiece ( const XQToken_t & tWord, const XQToken_t & tPiece );
	XQToken_t AddNot ( const XQToken_t & tNegated );
	static XQToken_t CloseBrackets ( XQToken_t tInside );
	static XQNode_t * SetWordsOp ( XQNode_t * pNode, XQOperator_e eOp, int iArg = 0, bool bPercent = false );
	static XQNode_t * SetExact ( XQNode_t * pNode );
	/// Of a threshold between 0 and 1.
	static int GetPercentage ( const XQToken_t & tThreshold );

private:
	struct FieldLimit_t
	{
		FieldMask_t m_tFields;
		int m_iMaxPos;
	};

	const CVexIndexSettings * m_pSettings = nullptr;
	CVexString m_sText;
	const char * m_pTextEnd = nullptr;
	const char * m_pLastTokenStart = nullptr; ///< with the blanks before it, for messages
	XQToken_t m_tRoot = {};
	bool m_bEmpty = true;

	// what lies before the next token
	WordPositions_c m_tPositions;
	bool m_bLeftOut = false; ///< words that are too short: for the grammar one without text stands for them
	bool m_bGoesOn = false;	 ///< the next token is a piece of the word before it
	int m_iPartsBefore = 0;	 ///< of the blended word that was the last one
	int m_iLast = 0;		 ///< the last token of the grammar
	bool m_bInQuotes = false;

	int m_iPending = -1; ///< a token that waits for m_bLeftOut; -1 for none
	XQToken_t m_tPending = {};

	vex::Vector_T<vex::Vector_T<int>> m_dZoneLists;
	vex::Vector_T<FieldLimit_t> m_dFieldLimits;
	vex::Vector_T<XQLimitSpec_t> m_dLimits; ///< one for each open bracket; the last one holds for new words

	CVexRefcountedPtr<PluginQueryTokenFilter_c> m_pPlugin;
	void * m_pPluginData = nullptr;

	bool StartPlugin ( const CVexQuery * pQuery );
	void StopPlugin ();
	void Cleanup () override;

	XQToken_t TakeLastPiece ( XQToken_t & tWord );
	XQToken_t AddChildren ( XQOperator_e eOp, const XQToken_t & tLeft, const XQToken_t & tRight, int iArg );

	/// Says whether the next token is a piece of the word before it.
	bool FindPieces ( const char * pText, const char * pEnd, bool bBeforeWord );
	void TakePlace ( int iExtra );
	/// False at the end of the text, and after an error.
	bool ReadToken ( XQToken_t & tToken, int & iToken );
	int ReadEnd ( const char * pText, XQToken_t & tToken );
	bool ReadNumber ( const char * pText, XQToken_t & tToken, int & iToken );
	bool ReadOperator ( XQToken_t & tToken, int & iToken );
	enum class Special_e
	{
		TOKEN,
		SKIP,
		MODIFIER,
		FAIL
	};
	Special_e ReadSpecial ( char cSpecial, XQToken_t & tToken, int & iToken );
	XQNode_t * ReadWord ( const uint8_t * sToken );
	int ReadBlendedParts ();
	bool IsStopword ( const uint8_t * sToken );
	XQNode_t * AddKeyword ( const char * sWord, int iSkippedBefore );

	int AddZoneName ( const char * sName, int iLength );
	int ParseZone ( const char * pText );
};
