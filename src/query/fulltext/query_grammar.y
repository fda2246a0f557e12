/* The full-text query language. A field or zone limit holds for the words behind it: the parser applies it before it
   asks for the next token, because it takes default reductions without looking ahead. */

%code requires {
#include "query/fulltext/query_lexer.h"
}

%code {
#include "base/bison_errors.h"

static int yylex ( XQToken_t * pToken, XQParser_t * pParser )
{
	return pParser->GetToken ( *pToken );
}

static void yyerror ( XQParser_t * pParser, const char * sMessage )
{
	pParser->SyntaxError ( sMessage );
}
}

%define api.pure full
%define api.prefix {xq}
%define api.value.type { XQToken_t }
%define parse.error custom
%param { XQParser_t * pParser }

%token TOK_KEYWORD 258
%token TOK_NEAR 259
%token TOK_INT 260
%token TOK_FLOAT 261
%token TOK_FIELDLIMIT 262
%token TOK_ZONE 263
%token TOK_ZONESPAN 264
%token TOK_BEFORE 265
%token TOK_SENTENCE 266
%token TOK_PARAGRAPH 267
%token TOK_MAYBE 268
%token TOK_NOTNEAR 269
%token TOK_PIECE 270

%left TOK_NOTNEAR
%precedence TOK_PIECE

%%

query:
	expr							{ pParser->SetRoot ( $1 ); }
	;

expr:
	beforelist
	| expr beforelist				{ $$ = pParser->AddOp ( VEX_QUERY_AND, $1, $2 ); }
	;

tok_limiter:
	%empty							{ $$ = {}; }
	| TOK_FIELDLIMIT				{ pParser->SetFieldLimit ( $1.m_iValue ); }
	| TOK_ZONE						{ pParser->SetZoneVec ( $1.m_iValue, false ); }
	| TOK_ZONESPAN					{ pParser->SetZoneVec ( $1.m_iValue, true ); }
	;

beforelist:
	orlistf
	| beforelist TOK_BEFORE orlistf	{ $$ = pParser->AddOp ( VEX_QUERY_BEFORE, $1, $3 ); }
	| beforelist TOK_NEAR orlistf
		{ $$ = pParser->AddOp ( VEX_QUERY_NEAR, $1, $3, $2.m_iValue ); }
	;

orlistf:
	orlist
	| tok_limiter '-' orlist		{ $$ = pParser->AddNot ( $3 ); }
	| tok_limiter '!' orlist		{ $$ = pParser->AddNot ( $3 ); }
	;

orlist:
	tok_limiter atom				{ $$ = $2; }
	| orlist '|' tok_limiter atom	{ $$ = pParser->AddOp ( VEX_QUERY_OR, $1, $4 ); }
	| orlist TOK_MAYBE tok_limiter atom
		{ $$ = pParser->AddOp ( VEX_QUERY_MAYBE, $1, $4 ); }
	;

atom:
	keyword
	| sentence
	| paragraph
	| '"' '"'						{ $$ = {}; }
	| '"' '"' '~' TOK_INT			{ $$ = {}; }
	| '"' '"' '/' TOK_INT			{ $$ = {}; }
	| '"' '"' '/' TOK_FLOAT			{ $$ = {}; }
	| '"' phrase '"'				{ $$.m_pNode = pParser->SetWordsOp ( $2.m_pNode, VEX_QUERY_PHRASE ); }
	| '"' phrase '"' '~' TOK_INT
		{ $$.m_pNode = pParser->SetWordsOp ( $2.m_pNode, VEX_QUERY_PROXIMITY, $5.m_iValue ); }
	| '"' phrase '"' '/' TOK_INT
		{ $$.m_pNode = pParser->SetWordsOp ( $2.m_pNode, VEX_QUERY_QUORUM, $5.m_iValue ); }
	| '"' phrase '"' '/' TOK_FLOAT
		{ $$.m_pNode = pParser->SetWordsOp ( $2.m_pNode, VEX_QUERY_QUORUM, pParser->GetPercentage ( $5 ), true ); }
	| '(' expr ')'					{ $$ = pParser->CloseBrackets ( $2 ); }
	| '=' '"' phrase '"'
		{ $$.m_pNode = pParser->SetExact ( pParser->SetWordsOp ( $3.m_pNode, VEX_QUERY_PHRASE ) ); }
	| atom TOK_NOTNEAR atom
		{ $$ = pParser->AddOp ( VEX_QUERY_NOTNEAR, $1, $3, $2.m_iValue ); }
	| atom TOK_PIECE				{ $$ = pParser->AddPiece ( $1, $2 ); }
	;

/* Numbers are only thresholds, and signs in quotes are text, but for '='. What the lexer never gives here stands for the
   messages of errors: they name what may follow when it is little. */
keyword:
	TOK_KEYWORD
	| TOK_INT						{ $$ = {}; }
	| TOK_FLOAT						{ $$ = {}; }
	| '=' keyword					{ $$.m_pNode = pParser->SetExact ( $2.m_pNode ); }
	;

sentence:
	sp_item TOK_SENTENCE sp_item	{ $$ = pParser->AddOp ( VEX_QUERY_SENTENCE, $1, $3 ); }
	| atom TOK_PIECE TOK_SENTENCE sp_item
		{ $$ = pParser->AddPiece ( $1, pParser->AddOp ( VEX_QUERY_SENTENCE, $2, $4 ) ); }
	| sentence TOK_SENTENCE sp_item	{ $$ = pParser->AddOp ( VEX_QUERY_SENTENCE, $1, $3 ); }
	;

paragraph:
	sp_item TOK_PARAGRAPH sp_item	{ $$ = pParser->AddOp ( VEX_QUERY_PARAGRAPH, $1, $3 ); }
	| atom TOK_PIECE TOK_PARAGRAPH sp_item
		{ $$ = pParser->AddPiece ( $1, pParser->AddOp ( VEX_QUERY_PARAGRAPH, $2, $4 ) ); }
	| paragraph TOK_PARAGRAPH sp_item
		{ $$ = pParser->AddOp ( VEX_QUERY_PARAGRAPH, $1, $3 ); }
	;

sp_item:
	keyword
	| '"' phrase '"'				{ $$.m_pNode = pParser->SetWordsOp ( $2.m_pNode, VEX_QUERY_PHRASE ); }
	;

phrase:
	phrasetoken
	| phrase phrasetoken			{ $$.m_pNode = pParser->AddKeyword ( $1.m_pNode, $2.m_pNode ); }
	;

phrasetoken:
	keyword
	| '('							{ $$ = {}; }
	| ')'							{ $$ = {}; }
	| '-'							{ $$ = {}; }
	| '|'							{ $$ = {}; }
	| '~'							{ $$ = {}; }
	| '/'							{ $$ = {}; }
	;

%%

static int yyreport_syntax_error ( const yypcontext_t * pContext, XQParser_t * pParser )
{
	yyerror ( pParser, vexSyntaxError ( pContext ).cstr () );
	return 0;
}
