/*
 * Turns one parsed request line into one JSON answer. The field "do" picks an entry from the
 * tables of the five families, and its function fills the answer; a failure gives an object with
 * the one key "error" instead.
 */
#include "probe/operations.h"

#include "base/format.h"

static const Operation_t * FindOperation ( const CVexString & sName )
{
	for ( std::span<const Operation_t> dFamily :
		{ SearchOperations (), WordOperations (), ChangeOperations (), LiveOperations (), StoredOperations () } )
		for ( const Operation_t & tOperation : dFamily )
			if ( sName == tOperation.m_sName )
				return &tOperation;
	return nullptr;
}

JsonObj_c AnswerRequest ( Engine_c & tEngine, const JsonObj_c & tLine )
{
	JsonObj_c tAnswer;
	CVexString sError;
	Request_c tRequest ( tLine.GetRoot () );
	const CVexString sName = tRequest.Text ( "do" );
	const Operation_t * pOperation = FindOperation ( sName );
	if ( tLine.Empty () )
		sError = "the line is no JSON";
	else if ( !pOperation )
		sError = vexFormat ( "unknown request '%s'", sName.scstr () );
	else if ( pOperation->m_fnRun ( tEngine, tRequest, tAnswer, sError ) )
		return tAnswer;
	// A new object, so that nothing a failed operation had already put into tAnswer gets out.
	JsonObj_c tFailure;
	tFailure.AddStr ( "error", sError.IsEmpty () ? "failed without a reason" : sError );
	return tFailure;
}
