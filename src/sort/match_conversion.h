// Makes the matches of a finished query independent of their index: values that lie in its pools become blocks that the
// matches own.

#pragma once

#include "index/schema.h"
#include "sort/sort_key_columns.h"

class MatchesToNewSchema_c : public IVexMatchProcessor
{
public:
	/// The new schema is the old one's vexCreateStandaloneSchema(). Both must outlive the conversion.
	MatchesToNewSchema_c ( const IVexSchema * pOldSchema, const IVexSchema * pNewSchema );
	void Process ( CVexMatch * pMatch ) override;

protected:
	// Where the values of a match lie. Each kind of index knows.
	virtual const uint32_t * GetMVAPool ( const CVexMatch * pMatch ) = 0;
	virtual const uint8_t * GetStringPool ( const CVexMatch * pMatch ) = 0;
	virtual bool GetArenaProhibitFlag ( const CVexMatch * pMatch ) = 0;

private:
	const IVexSchema * m_pOldSchema;
	const IVexSchema * m_pNewSchema;
	vex::Vector_T<int> m_dNewIndexes; ///< for each old attribute, -1 for none
	vex::Vector_T<VexStringSorterRemap_t> m_dRemapStrings;
};
