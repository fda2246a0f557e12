/* The grammar of select lists. It follows that of expressions only so far that it finds where each item ends. */

%code requires {
#include "query/select_parser.h"
}

%code {
#include "base/bison_errors.h"

/* deeper nesting is refused */
#define YYINITDEPTH 200
#define YYMAXDEPTH 200
/* the parser frees its stack only when it has grown, which this one's never does */
#pragma GCC diagnostic ignored "-Wfree-nonheap-object"

#define YYLLOC_DEFAULT( CURRENT, RHS, N )                                                                              \
	( ( CURRENT ).m_iStart = ( N ) ? YYRHSLOC ( RHS, 1 ).m_iStart : YYRHSLOC ( RHS, 0 ).m_iEnd,                       \
		( CURRENT ).m_iEnd = YYRHSLOC ( RHS, N ).m_iEnd )

static int yyselectlex ( int *, SelectBounds_t * pBounds, SelectParser_t * pParser )
{
	return pParser->GetToken ( pBounds );
}

static void yyselecterror ( SelectBounds_t *, SelectParser_t * pParser, const char * sMessage )
{
	pParser->SyntaxError ( sMessage );
}
}

%define api.prefix {yyselect}
%define api.pure full
%define api.value.type {int}
%define api.location.type {SelectBounds_t}
%define parse.error custom
%locations
%param { SelectParser_t * pParser }

%token SEL_TOKEN 258 SEL_ID 259 SEL_AS 260 SEL_AVG 261 SEL_MAX 262 SEL_MIN 263 SEL_SUM 264 SEL_GROUP_CONCAT 265
%token SEL_GROUPBY 266 SEL_COUNT 267 SEL_WEIGHT 268 SEL_DISTINCT 269 SEL_OPTION 270 SEL_COMMENT_OPEN 271
%token SEL_COMMENT_CLOSE 272 TOK_DIV 273 TOK_MOD 274 TOK_NEG 275 TOK_LTE 276 TOK_GTE 277 TOK_EQ 278 TOK_NE 279
%token TOK_CONST_STRING 280 TOK_OR 281 TOK_AND 282 TOK_NOT 283 TOK_IS 284 TOK_NULL 285 TOK_FOR 286 TOK_FUNC_IN 287
%token TOK_FUNC_RAND 288

%left TOK_OR
%left TOK_AND
%left '|'
%left '&'
%left TOK_EQ TOK_NE
%left '<' '>' TOK_LTE TOK_GTE
%left '+' '-'
%left '*' '/' '%' TOK_MOD TOK_DIV
%precedence TOK_NEG TOK_NOT

%%

select:
	select_list
	| select_list comment
	| comment
	;

select_list:
	select_item
	| select_list ',' select_item
	;

select_item:
	'*'									{ pParser->AddItem ( "*", @1 ); }
	| select_expr opt_alias
	;

opt_alias:
	%empty
	| SEL_TOKEN							{ pParser->AliasLastItem ( @1 ); }
	| SEL_AS SEL_TOKEN					{ pParser->AliasLastItem ( @2 ); }
	;

select_expr:
	expr								{ pParser->AddItem ( @1, VEX_AGGR_NONE, @1 ); }
	| SEL_AVG '(' expr ')'				{ pParser->AddItem ( @3, VEX_AGGR_AVG, @$ ); }
	| SEL_MAX '(' expr ')'				{ pParser->AddItem ( @3, VEX_AGGR_MAX, @$ ); }
	| SEL_MIN '(' expr ')'				{ pParser->AddItem ( @3, VEX_AGGR_MIN, @$ ); }
	| SEL_SUM '(' expr ')'				{ pParser->AddItem ( @3, VEX_AGGR_SUM, @$ ); }
	| SEL_GROUP_CONCAT '(' expr ')'		{ pParser->AddItem ( @3, VEX_AGGR_CAT, @$ ); }
	| SEL_GROUPBY '(' ')'				{ pParser->AddItem ( "groupby()", @$ ); }
	| SEL_COUNT '(' '*' ')'				{ pParser->AddItem ( "count(*)", @$ ); }
	| SEL_COUNT '(' SEL_DISTINCT SEL_TOKEN ')'	{ pParser->AddItem ( "@distinct", @$ ); }
	;

expr:
	select_atom
	| '`' select_atom '`'
	| '-' expr %prec TOK_NEG
	| TOK_NOT expr
	| expr '+' expr
	| expr '-' expr
	| expr '*' expr
	| expr '/' expr
	| expr '<' expr
	| expr '>' expr
	| expr '&' expr
	| expr '|' expr
	| expr '%' expr
	| expr TOK_DIV expr
	| expr TOK_MOD expr
	| expr TOK_LTE expr
	| expr TOK_GTE expr
	| expr TOK_EQ expr
	| expr TOK_NE expr
	| expr TOK_AND expr
	| expr TOK_OR expr
	| '(' expr ')'
	| '{' consthash '}'
	| function
	| json_expr
	| json_field TOK_IS TOK_NULL
	| json_field TOK_IS TOK_NOT TOK_NULL
	| expr TOK_EQ TOK_CONST_STRING
	;

select_atom:
	SEL_ID
	| SEL_TOKEN
	;

function:
	SEL_TOKEN '(' arglist ')'
	| SEL_TOKEN '(' ')'
	| SEL_MIN '(' expr ',' expr ')'
	| SEL_MAX '(' expr ',' expr ')'
	| SEL_WEIGHT '(' ')'
	| SEL_TOKEN '(' expr for_loop ')'
	| TOK_FUNC_IN '(' arglist ')'
	| TOK_FUNC_RAND '(' ')'
	| TOK_FUNC_RAND '(' arglist ')'
	;

arglist:
	arg
	| arglist ',' arg
	;

consthash:
	hash_word TOK_EQ hash_word
	| consthash ',' hash_word TOK_EQ hash_word
	;

hash_word:
	SEL_TOKEN
	| TOK_FUNC_IN
	;

arg:
	expr
	| TOK_CONST_STRING
	;

comment:
	SEL_COMMENT_OPEN SEL_OPTION SEL_TOKEN TOK_EQ SEL_TOKEN SEL_COMMENT_CLOSE	{ pParser->AddOption ( @3, @5 ); }
	;

json_field:
	json_expr
	| ident
	;

json_expr:
	SEL_TOKEN subscript
	;

subscript:
	subkey
	| subscript subkey
	;

/* keywords may be keys and loop variables */
ident:
	SEL_TOKEN | SEL_ID | SEL_AS | SEL_AVG | SEL_MAX | SEL_MIN | SEL_SUM | SEL_GROUP_CONCAT | SEL_GROUPBY | SEL_COUNT
	| SEL_WEIGHT | SEL_DISTINCT | SEL_OPTION | TOK_DIV | TOK_MOD | TOK_NEG | TOK_LTE | TOK_GTE | TOK_EQ | TOK_NE
	| TOK_OR | TOK_AND | TOK_NOT | TOK_NULL
	;

subkey:
	'.' ident
	| '[' expr ']'
	| '[' TOK_CONST_STRING ']'
	;

for_loop:
	TOK_FOR ident TOK_FUNC_IN json_field
	;

%%

static int yyreport_syntax_error ( const yypcontext_t * pContext, SelectParser_t * pParser )
{
	pParser->SyntaxError ( vexSyntaxError ( pContext ).cstr () );
	return 0;
}
