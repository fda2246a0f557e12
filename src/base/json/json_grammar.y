/* The grammar of a JSON text. A value is written when the last bracket of the outermost one has come. */

%code requires {
#include "base/json/json_parse_state.h"
}

%code {
#include "base/bison_errors.h"
#include "base/whole_characters.h"

#define YYINITDEPTH 200
#define YYMAXDEPTH 200

int yy2lex ( int * pNode, void * pScanner );
void yy2lex_unhold ( void * pScanner );

static int yylex ( int * pNode, JsonParser_c * pParser )
{
	if ( !pParser->IsTooLong () )
		return yy2lex ( pNode, pParser->m_pScanner );
	// the text is refused anyway, and its nodes would take many times its size
	yy2lex_unhold ( pParser->m_pScanner );
	return YYerror;
}

void yyerror ( JsonParser_c * pParser, const char * sMessage )
{
	// the scanner keeps a zero byte behind the current token
	yy2lex_unhold ( pParser->m_pScanner );
	const char * sText = pParser->m_sLastToken;
	pParser->m_sError.Appendf ( "%s near '%.*s'", sMessage, vexCutLength ( sText, 100 ), sText );
}
}

%define api.pure full
%define api.value.type { int }
%define parse.error custom
%param { JsonParser_c * pParser }

%token TOK_IDENT TOK_INT TOK_FLOAT TOK_STRING TOK_TRUE TOK_FALSE TOK_NULL

%%

json:
	%empty
	| '{' key_value_list '}'		{ pParser->WriteObject ( $2 ); }
	| '[' value_list ']'			{ pParser->WriteArray ( $2 ); }
	;

value:
	TOK_INT
	| TOK_FLOAT
	| TOK_STRING					{ $$ = pParser->NumericFixup ( $1 ); }
	| TOK_TRUE
	| TOK_FALSE
	| TOK_NULL
	| '{' key_value_list '}'		{ $$ = $2; }
	| '[' value_list ']'			{ $$ = $2; }
	;

/* A rule for a key or for a member would cost a reduction for each of them. */
key_value_list:
	%empty								{ $$ = pParser->AddList ( VEX_JSON_OBJECT ); }
	| TOK_STRING ':' value				{ $$ = pParser->AddFirst ( VEX_JSON_OBJECT, $3, $1 ); }
	| TOK_IDENT ':' value				{ $$ = pParser->AddFirst ( VEX_JSON_OBJECT, $3, $1 ); }
	| key_value_list ',' TOK_STRING ':' value	{ $$ = pParser->AddNext ( $1, $5, $3 ); if ( $$ < 0 ) YYABORT; }
	| key_value_list ',' TOK_IDENT ':' value	{ $$ = pParser->AddNext ( $1, $5, $3 ); if ( $$ < 0 ) YYABORT; }
	;

value_list:
	%empty							{ $$ = pParser->AddList ( VEX_JSON_MIXED_VECTOR ); }
	| value							{ $$ = pParser->AddFirst ( VEX_JSON_MIXED_VECTOR, $1 ); }
	| value_list ',' value			{ $$ = pParser->AddNext ( $1, $3 ); if ( $$ < 0 ) YYABORT; }
	;

%%

static int yyreport_syntax_error ( const yypcontext_t * pContext, JsonParser_c * pParser )
{
	yyerror ( pParser, vexSyntaxError ( pContext ).cstr () );
	return 0;
}
