/* The grammar of a JSON text. A value is written when the last bracket of the outermost one has come. */

%code requires {
#include "base/json/json_parse_state.h"
}

%code {
#include "base/bison_errors.h"

#define YYINITDEPTH 200
#define YYMAXDEPTH 200

int yy2lex ( JsonNode_t * pValue, void * pScanner );
void yy2lex_unhold ( void * pScanner );

static int yylex ( JsonNode_t * pValue, JsonParser_c * pParser )
{
	return yy2lex ( pValue, pParser->m_pScanner );
}

void yyerror ( JsonParser_c * pParser, const char * sMessage )
{
	// the scanner keeps a zero byte behind the current token
	yy2lex_unhold ( pParser->m_pScanner );
	pParser->m_sError.Appendf ( "%s near '%s'", sMessage, pParser->m_sLastToken );
}
}

%define api.pure full
%define api.value.type { JsonNode_t }
%define parse.error custom
%param { JsonParser_c * pParser }

%token TOK_IDENT TOK_INT TOK_FLOAT TOK_STRING TOK_TRUE TOK_FALSE TOK_NULL

%%

json:
	%empty
	| '{' key_value_list '}'		{ pParser->WriteRoot ( $2 ); }
	| '[' value_list ']'			{ pParser->WriteNode ( $2 ); }
	;

key:
	TOK_STRING
	| TOK_IDENT
	;

value:
	TOK_INT							{ $$ = $1; pParser->NumericFixup ( $$ ); }
	| TOK_FLOAT
	| TOK_STRING					{ $$ = $1; pParser->NumericFixup ( $$ ); }
	| TOK_TRUE
	| TOK_FALSE
	| TOK_NULL
	| '{' key_value_list '}'		{ $$ = $2; }
	| '[' value_list ']'			{ $$ = $2; }
	;

key_value_list:
	%empty							{ $$ = JsonParser_c::EmptyList ( VEX_JSON_OBJECT ); }
	| member						{ $$ = JsonParser_c::EmptyList ( VEX_JSON_OBJECT ); pParser->AddMember ( $$, $1 ); }
	| key_value_list ',' member		{ $$ = $1; if ( !pParser->AddNextMember ( $$, $3 ) ) YYABORT; }
	;

member:
	key ':' value					{ $$ = $3; $$.m_tKey = $1.m_tToken; }
	;

value_list:
	%empty							{ $$ = JsonParser_c::EmptyList ( VEX_JSON_MIXED_VECTOR ); }
	| value							{ $$ = JsonParser_c::EmptyList ( VEX_JSON_MIXED_VECTOR ); pParser->AddMember ( $$, $1 ); }
	| value_list ',' value			{ $$ = $1; if ( !pParser->AddNextMember ( $$, $3 ) ) YYABORT; }
	;

%%

static int yyreport_syntax_error ( const yypcontext_t * pContext, JsonParser_c * pParser )
{
	yyerror ( pParser, vexSyntaxError ( pContext ).cstr () );
	return 0;
}
