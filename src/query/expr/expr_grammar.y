/* The grammar of expressions. The codes of the tokens are those that messages and other tools know. */

%code requires {
#include "query/expr/expr_parser.h"
}

%code {
#include "base/bison_errors.h"

#define YYINITDEPTH 200
#define YYMAXDEPTH 10000

static int yyexprlex ( ExprValue_t * pValue, ExprParser_t * pParser )
{
	return pParser->GetToken ( pValue );
}

static void yyexprerror ( ExprParser_t * pParser, const char * sMessage )
{
	pParser->SyntaxError ( sMessage );
}
}

%define api.prefix {yyexpr}
%define api.pure full
%define api.value.type { ExprValue_t }
%define parse.error custom
%param { ExprParser_t * pParser }

%token <m_iInt>		TOK_CONST_INT 258
%token <m_fFloat>	TOK_CONST_FLOAT 259
%token <m_tSpan>	TOK_CONST_STRING 260 TOK_SUBKEY 261 TOK_DOT_NUMBER 262
%token <m_iAttr>	TOK_ATTR_INT 263 TOK_ATTR_BITS 264 TOK_ATTR_FLOAT 265 TOK_ATTR_MVA32 266 TOK_ATTR_MVA64 267
%token <m_iAttr>	TOK_ATTR_STRING 268 TOK_ATTR_FACTORS 269
%token <m_iId>		TOK_FUNC 270 TOK_FUNC_IN 271 TOK_FUNC_RAND 272 TOK_FUNC_REMAP 273 TOK_FUNC_PF 274 TOK_FUNC_JA 275
%token <m_iId>		TOK_USERVAR 276 TOK_UDF 277 TOK_HOOK_IDENT 278 TOK_HOOK_FUNC 279
%token <m_sName>	TOK_IDENT 280
%token <m_iAttr>	TOK_ATTR_JSON 281
%token TOK_ATID 282 TOK_ATWEIGHT 283 TOK_ID 284 TOK_GROUPBY 285 TOK_WEIGHT 286 TOK_COUNT 287 TOK_DISTINCT 288
/* only nodes have these */
%token TOK_CONST_LIST 289 TOK_ATTR_SINT 290 TOK_MAP_ARG 291
%token TOK_FOR 292
%token TOK_ITERATOR 293
%token TOK_IS 294 TOK_NULL 295
%token TOK_IS_NULL 296 TOK_IS_NOT_NULL 297
%token TOK_OR 298 TOK_AND 299 TOK_NE 300 TOK_EQ 301 TOK_GTE 302 TOK_LTE 303 TOK_MOD 304 TOK_DIV 305 TOK_NOT 306
%token TOK_NEG 307

%left TOK_OR
%left TOK_AND
%left '|'
%left '&'
%left TOK_EQ TOK_NE
%left '<' '>' TOK_LTE TOK_GTE
%left '+' '-'
%left '*' '/' '%' TOK_MOD TOK_DIV
%precedence TOK_NEG TOK_NOT

%type <m_iNode> attr expr maparg arg arglist constlist stringlist constlist_or_uservar function json_field json_expr
%type <m_iNode> subscript subkey for_loop iterator streq strval

%%

exprline:
	expr								{ pParser->m_iRoot = $1; }
	;

attr:
	TOK_ATTR_INT						{ $$ = pParser->AddNodeAttr ( TOK_ATTR_INT, $1 ); }
	| TOK_ATTR_BITS						{ $$ = pParser->AddNodeAttr ( TOK_ATTR_BITS, $1 ); }
	| TOK_ATTR_FLOAT					{ $$ = pParser->AddNodeAttr ( TOK_ATTR_FLOAT, $1 ); }
	| TOK_ATTR_JSON						{ $$ = pParser->AddNodeAttr ( TOK_ATTR_JSON, $1 ); }
	| TOK_ATTR_MVA32					{ $$ = pParser->AddNodeAttr ( TOK_ATTR_MVA32, $1 ); }
	| TOK_ATTR_MVA64					{ $$ = pParser->AddNodeAttr ( TOK_ATTR_MVA64, $1 ); }
	| '`' attr '`'						{ $$ = $2; }
	;

expr:
	attr
	| function
	| TOK_CONST_INT						{ $$ = pParser->AddNodeInt ( $1 ); }
	| TOK_CONST_FLOAT					{ $$ = pParser->AddNodeFloat ( $1 ); }
	| TOK_DOT_NUMBER					{ $$ = pParser->AddNodeDotNumber ( $1 ); }
	| TOK_ATID							{ $$ = pParser->AddNodeSpecial ( TOK_ID ); }
	| TOK_ATWEIGHT						{ $$ = pParser->AddNodeSpecial ( TOK_WEIGHT ); }
	| TOK_ID							{ $$ = pParser->AddNodeSpecial ( TOK_ID ); }
	| TOK_WEIGHT '(' ')'				{ $$ = pParser->AddNodeSpecial ( TOK_WEIGHT ); }
	| TOK_HOOK_IDENT					{ $$ = pParser->AddNodeHookIdent ( $1 ); }
	| '-' expr %prec TOK_NEG			{ $$ = pParser->AddNodeOp ( TOK_NEG, $2, -1 ); if ( $$ < 0 ) YYABORT; }
	| TOK_NOT expr						{ $$ = pParser->AddNodeOp ( TOK_NOT, $2, -1 ); if ( $$ < 0 ) YYABORT; }
	| expr '+' expr						{ $$ = pParser->AddNodeOp ( '+', $1, $3 ); if ( $$ < 0 ) YYABORT; }
	| expr '-' expr						{ $$ = pParser->AddNodeOp ( '-', $1, $3 ); if ( $$ < 0 ) YYABORT; }
	| expr '*' expr						{ $$ = pParser->AddNodeOp ( '*', $1, $3 ); if ( $$ < 0 ) YYABORT; }
	| expr '/' expr						{ $$ = pParser->AddNodeOp ( '/', $1, $3 ); if ( $$ < 0 ) YYABORT; }
	| expr '<' expr						{ $$ = pParser->AddNodeOp ( '<', $1, $3 ); if ( $$ < 0 ) YYABORT; }
	| expr '>' expr						{ $$ = pParser->AddNodeOp ( '>', $1, $3 ); if ( $$ < 0 ) YYABORT; }
	| expr '&' expr						{ $$ = pParser->AddNodeOp ( '&', $1, $3 ); if ( $$ < 0 ) YYABORT; }
	| expr '|' expr						{ $$ = pParser->AddNodeOp ( '|', $1, $3 ); if ( $$ < 0 ) YYABORT; }
	| expr '%' expr						{ $$ = pParser->AddNodeOp ( '%', $1, $3 ); if ( $$ < 0 ) YYABORT; }
	| expr TOK_DIV expr
		{
			$$ = pParser->AddNodeFunc ( FUNC_IDIV, pParser->AddNodeOp ( ',', $1, $3 ) );
			if ( $$ < 0 )
				YYABORT;
		}
	| expr TOK_MOD expr					{ $$ = pParser->AddNodeOp ( '%', $1, $3 ); if ( $$ < 0 ) YYABORT; }
	| expr TOK_LTE expr					{ $$ = pParser->AddNodeOp ( TOK_LTE, $1, $3 ); if ( $$ < 0 ) YYABORT; }
	| expr TOK_GTE expr					{ $$ = pParser->AddNodeOp ( TOK_GTE, $1, $3 ); if ( $$ < 0 ) YYABORT; }
	| expr TOK_EQ expr					{ $$ = pParser->AddNodeOp ( TOK_EQ, $1, $3 ); if ( $$ < 0 ) YYABORT; }
	| expr TOK_NE expr					{ $$ = pParser->AddNodeOp ( TOK_NE, $1, $3 ); if ( $$ < 0 ) YYABORT; }
	| expr TOK_AND expr					{ $$ = pParser->AddNodeOp ( TOK_AND, $1, $3 ); if ( $$ < 0 ) YYABORT; }
	| expr TOK_OR expr					{ $$ = pParser->AddNodeOp ( TOK_OR, $1, $3 ); if ( $$ < 0 ) YYABORT; }
	| '(' expr ')'						{ $$ = $2; }
	| json_expr
	| iterator
	| streq
	| json_field TOK_IS TOK_NULL			{ $$ = pParser->AddNodeOp ( TOK_IS_NULL, $1, -1 ); if ( $$ < 0 ) YYABORT; }
	| json_field TOK_IS TOK_NOT TOK_NULL	{ $$ = pParser->AddNodeOp ( TOK_IS_NOT_NULL, $1, -1 ); if ( $$ < 0 ) YYABORT; }
	;

maparg:
	TOK_IDENT TOK_EQ TOK_CONST_INT				{ $$ = pParser->AddNodeMapArg ( $1, nullptr, $3 ); }
	| TOK_IDENT TOK_EQ TOK_IDENT				{ $$ = pParser->AddNodeMapArg ( $1, $3, 0 ); }
	| maparg ',' TOK_IDENT TOK_EQ TOK_CONST_INT	{ $$ = $1; pParser->AppendToMapArg ( $$, $3, nullptr, $5 ); }
	| maparg ',' TOK_IDENT TOK_EQ TOK_IDENT		{ $$ = $1; pParser->AppendToMapArg ( $$, $3, $5, 0 ); }
	;

arg:
	expr
	| '{' maparg '}'					{ $$ = $2; }
	| TOK_ATTR_STRING					{ $$ = pParser->AddNodeAttr ( TOK_ATTR_STRING, $1 ); }
	| TOK_ATTR_FACTORS					{ $$ = pParser->AddNodeAttr ( TOK_ATTR_FACTORS, $1 ); }
	| TOK_CONST_STRING					{ $$ = pParser->AddNodeString ( TOK_CONST_STRING, $1 ); }
	;

arglist:
	arg
	| arglist ',' arg					{ $$ = pParser->AddNodeOp ( ',', $1, $3 ); if ( $$ < 0 ) YYABORT; }
	;

constlist:
	TOK_CONST_INT						{ $$ = pParser->AddNodeConstlist (); pParser->GetList ( $$ ).Add ( $1 ); }
	| '-' TOK_CONST_INT
		{
			$$ = pParser->AddNodeConstlist ();
			pParser->GetList ( $$ ).Add ( int64_t ( 0 - uint64_t ( $2 ) ) );
		}
	| TOK_CONST_FLOAT					{ $$ = pParser->AddNodeConstlist (); pParser->GetList ( $$ ).Add ( $1 ); }
	| '-' TOK_CONST_FLOAT				{ $$ = pParser->AddNodeConstlist (); pParser->GetList ( $$ ).Add ( -$2 ); }
	| constlist ',' TOK_CONST_INT		{ $$ = $1; pParser->GetList ( $$ ).Add ( $3 ); }
	| constlist ',' '-' TOK_CONST_INT	{ $$ = $1; pParser->GetList ( $$ ).Add ( int64_t ( 0 - uint64_t ( $4 ) ) ); }
	| constlist ',' TOK_CONST_FLOAT		{ $$ = $1; pParser->GetList ( $$ ).Add ( $3 ); }
	| constlist ',' '-' TOK_CONST_FLOAT	{ $$ = $1; pParser->GetList ( $$ ).Add ( -$4 ); }
	;

stringlist:
	TOK_CONST_STRING
		{
			$$ = pParser->AddNodeConstlist ();
			pParser->GetList ( $$ ).Add ( pParser->GetUnescaped ( $1 ) );
		}
	| stringlist ',' TOK_CONST_STRING	{ $$ = $1; pParser->GetList ( $$ ).Add ( pParser->GetUnescaped ( $3 ) ); }
	;

constlist_or_uservar:
	constlist
	| stringlist
	| TOK_USERVAR						{ $$ = pParser->AddNodeUservar ( $1 ); }
	;

function:
	TOK_FUNC '(' ')'					{ $$ = pParser->AddNodeFunc0 ( $1 ); if ( $$ < 0 ) YYABORT; }
	| TOK_FUNC '(' arglist ')'			{ $$ = pParser->AddNodeFunc ( $1, $3 ); if ( $$ < 0 ) YYABORT; }
	| TOK_UDF '(' arglist ')'			{ $$ = pParser->AddNodeUdf ( $1, $3 ); if ( $$ < 0 ) YYABORT; }
	| TOK_UDF '(' ')'					{ $$ = pParser->AddNodeUdf ( $1, -1 ); if ( $$ < 0 ) YYABORT; }
	| TOK_FUNC_IN '(' arg ',' constlist_or_uservar ')'		{ $$ = pParser->AddNodeIn ( $3, $5 ); }
	| json_field TOK_FUNC_IN '(' constlist_or_uservar ')'	{ $$ = pParser->AddNodeIn ( $1, $4 ); }
	| TOK_HOOK_FUNC '(' arglist ')'		{ $$ = pParser->AddNodeHookFunc ( $1, $3 ); if ( $$ < 0 ) YYABORT; }
	| TOK_FUNC_JA '(' expr for_loop ')'	{ $$ = pParser->AddNodeFor ( $1, $3, $4 ); }
	| TOK_FUNC_REMAP '(' expr ',' expr ',' '(' constlist ')' ',' '(' constlist ')' ')'
		{
			$$ = pParser->AddNodeRemap ( $3, $5, $8, $12 );
			if ( $$ < 0 )
				YYABORT;
		}
	| TOK_FUNC_PF '(' ')'				{ $$ = pParser->AddNodePF ( $1, -1 ); if ( $$ < 0 ) YYABORT; }
	| TOK_FUNC_PF '(' arg ')'			{ $$ = pParser->AddNodePF ( $1, $3 ); if ( $$ < 0 ) YYABORT; }
	| TOK_FUNC_RAND '(' ')'				{ $$ = pParser->AddNodeRand ( -1 ); if ( $$ < 0 ) YYABORT; }
	| TOK_FUNC_RAND '(' arglist ')'		{ $$ = pParser->AddNodeRand ( $3 ); if ( $$ < 0 ) YYABORT; }
	;

json_field:
	json_expr
	| attr
	;

json_expr:
	TOK_ATTR_JSON subscript				{ $$ = pParser->AddNodeJsonField ( $1, $2 ); }
	;

subscript:
	subkey
	| subscript subkey					{ $$ = pParser->AddNodeOp ( ',', $1, $2 ); if ( $$ < 0 ) YYABORT; }
	;

subkey:
	'[' expr ']'						{ $$ = $2; }
	| TOK_SUBKEY						{ $$ = pParser->AddNodeString ( TOK_SUBKEY, $1 ); }
	| TOK_DOT_NUMBER					{ $$ = pParser->AddNodeString ( TOK_SUBKEY, $1 ); }
	| '[' TOK_CONST_STRING ']'			{ $$ = pParser->AddNodeString ( TOK_CONST_STRING, $2 ); }
	| '[' TOK_ATTR_STRING ']'			{ $$ = pParser->AddNodeAttr ( TOK_ATTR_STRING, $2 ); }
	;

for_loop:
	TOK_FOR TOK_IDENT TOK_FUNC_IN json_field	{ $$ = pParser->AddNodeIdent ( $2, $4 ); }
	;

iterator:
	TOK_IDENT							{ $$ = pParser->AddNodeIdent ( $1, -1 ); }
	| TOK_IDENT subscript				{ $$ = pParser->AddNodeIdent ( $1, $2 ); }
	;

streq:
	expr TOK_EQ strval					{ $$ = pParser->AddNodeOp ( TOK_EQ, $1, $3 ); if ( $$ < 0 ) YYABORT; }
	| strval TOK_EQ expr				{ $$ = pParser->AddNodeOp ( TOK_EQ, $3, $1 ); if ( $$ < 0 ) YYABORT; }
	| strval TOK_EQ strval				{ $$ = pParser->AddNodeOp ( TOK_EQ, $1, $3 ); if ( $$ < 0 ) YYABORT; }
	;

strval:
	TOK_CONST_STRING					{ $$ = pParser->AddNodeString ( TOK_CONST_STRING, $1 ); }
	| TOK_ATTR_STRING					{ $$ = pParser->AddNodeAttr ( TOK_ATTR_STRING, $1 ); }
	;

%%

static int yyreport_syntax_error ( const yypcontext_t * pContext, ExprParser_t * pParser )
{
	yyexprerror ( pParser, vexSyntaxError ( pContext ).cstr () );
	return 0;
}
