// The messages of syntax errors, for every grammar of the project. A grammar says "%define parse.error custom" and ends
// in
//
//   static int yyreport_syntax_error ( const yypcontext_t * pContext, PARSER * pParser )
//   {
//   	yyerror ( pParser, vexSyntaxError ( pContext ).cstr () );
//   	return 0;
//   }

#pragma once

#include "base/string_builder.h"

/// Names the token that came and, when they are four at most, those that would have fitted. The functions that it calls
/// belong to the generated parser. Each parser has types of the same names, so the linker must not merge their versions
/// of this.
template <typename CONTEXT> static StringBuilder_c vexSyntaxError ( const CONTEXT * pContext )
{
	auto fnName = [] ( auto eSymbol )
	{
		// the generator has names of its own for the end and for unknown characters
		return eSymbol == 0 ? "$end" : eSymbol == 2 ? "$undefined" : yysymbol_name ( eSymbol );
	};
	decltype ( yypcontext_token ( pContext ) ) dExpected[4];
	int iExpected = yypcontext_expected_tokens ( pContext, dExpected, 4 );

	StringBuilder_c tMessage;
	tMessage.AppendRawChars ( "syntax error, unexpected " );
	tMessage.AppendRawChars ( fnName ( yypcontext_token ( pContext ) ) );
	for ( int i = 0; i < iExpected; i++ )
	{
		tMessage.AppendRawChars ( i ? " or " : ", expecting " );
		tMessage.AppendRawChars ( fnName ( dExpected[i] ) );
	}
	return tMessage;
}
