// Attribute values that a new index takes from an older one instead of its sources.

#pragma once

#include "base/bitvec.h"
#include "plainindex/plain_index.h"
#include "plainindex/row_conversion.h"

#include <memory>
#include <optional>

class KeptAttrs_c
{
public:
	/// Loads the older index. Nothing is kept, with a warning, when there is none. One that cannot be read fails: its
	/// values may exist nowhere else. Attributes belong together by name, type and size; a warning names each that the
	/// new schema lacks. Of the named attributes only those are kept, but a kind of which none is named is kept whole;
	/// plain attributes have to be named, once any name is given.
	[[nodiscard]] bool Load ( const CVexString & sPath, const vex::Vector_T<CVexString> & dNames,
		const CVexSchema & tSchema, CVexString & sError );
	/// Warns when the older index was damaged and has lost values.
	void Reset ();

	explicit operator bool () const { return m_pIndex != nullptr; }
	bool HasDocid ( uint64_t uDocid ) const { return m_pIndex && m_pIndex->HasDocid ( uDocid ); }
	/// The attributes of a document as the new schema has them, until the next call; null when the older index does not
	/// have it.
	const uint32_t * FindAttrs ( uint64_t uDocid )
	{
		const uint32_t * pRow = m_pIndex ? m_pIndex->FindDocinfo ( uDocid ) : nullptr;
		return pRow ? vexRowAttrs ( m_tConversion->Convert ( pRow ) ) : nullptr;
	}
	bool IsKept ( int iAttr ) const { return m_tKept.TestBit ( iAttr ); }
	/// Plain attributes that are kept, by their place in the schema.
	const vex::Vector_T<int> & GetPlainAttrs () const { return m_dPlainAttrs; }

	// Values that lie in the pools of the older index. Offsets that lead out of them give nothing.
	VecTraits_T<const uint32_t> GetMva ( uint64_t uDocid, uint64_t uOffset );
	VecTraits_T<const uint8_t> GetString ( uint64_t uOffset );

private:
	std::unique_ptr<CVexIndex_VLN> m_pIndex;
	std::optional<RowConversion_c> m_tConversion;
	CVexBitvec m_tKept;
	vex::Vector_T<int> m_dPlainAttrs;
	int64_t m_iLost = 0;

	bool SelectAttrs (
		const vex::Vector_T<CVexString> & dNames, const CVexSchema & tSchema, const CVexSchema & tOldSchema );
};
