// Makes the matches of a finished query independent of their index: values that lie in its pools become blocks that the
// matches own.

#pragma once

#include "index/schema.h"
#include "sort/sort_key_columns.h"

class MatchesToNewSchema_c : public IVexMatchProcessor
{
public:
	/// The new schema is the old one's vexCreateStandaloneSchema().
	MatchesToNewSchema_c ( const IVexSchema * pOldSchema, const IVexSchema * pNewSchema );
	void Process ( CVexMatch * pMatch ) override;

protected:
	// Where the values of a match lie. Each kind of index knows.
	virtual VecTraits_T<const uint32_t> GetMVAPool ( const CVexMatch * pMatch ) = 0;
	virtual VecTraits_T<const uint8_t> GetStringPool ( const CVexMatch * pMatch ) = 0;
	virtual bool GetArenaProhibitFlag ( const CVexMatch * pMatch ) = 0;

private:
	struct Column_t
	{
		CVexAttrLocator m_tFrom;
		CVexAttrLocator m_tTo;
		EVexAttr m_eFrom;
		bool m_bPacked; ///< the value becomes a block
	};
	const int m_iDynamicWords;
	vex::Vector_T<Column_t> m_dColumns;
	vex::Vector_T<VexStringSorterRemap_t> m_dRemapStrings;
};
