// Grouping by attributes with several values: a document stands in one group for each of them.

#pragma once

#include "base/format.h"
#include "base/open_hash.h"
#include "sort/group_sorter.h"

/// One Push() of these sorters adds up to many rows. Whoever keeps side data of documents hears of the first row of a
/// document and of the last one that goes.
class RowsPerDocument_c
{
public:
	/// After each row that was offered.
	void Note ( const IVexMatchSorter & tSorter )
	{
		// Looks at the count before the increment and relies on a fresh entry being 0. A second
		// row of a document turns 1 into 2 and is not reported.
		if ( tSorter.m_iJustPushed && !m_hRows.Acquire ( int64_t ( tSorter.m_iJustPushed ) )++ )
			m_uPushed = tSorter.m_iJustPushed;
		for ( uint64_t uDocid : tSorter.m_dJustPopped )
		{
			m_hRows.Acquire ( int64_t ( uDocid ) )--;
			// Only noted here, since a later value of the same match may change the count again.
			// Report() decides once all rows are in.
			m_dPopped.Add ( uDocid );
		}
	}
	/// Turns the reports on single rows into one on the document.
	void Report ( IVexMatchSorter & tSorter )
	{
		tSorter.m_iJustPushed = std::exchange ( m_uPushed, 0 );
		tSorter.m_dJustPopped.Resize ( 0 );
		for ( uint64_t uDocid : m_dPopped )
		{
			const int * pRows = m_hRows.Find ( int64_t ( uDocid ) );
			// A document that lost two rows in one push is listed twice. The first time round
			// deletes its count, and the second finds none, so it is reported once.
			if ( pRows && *pRows <= 0 )
			{
				m_hRows.Delete ( int64_t ( uDocid ) );
				tSorter.m_dJustPopped.Add ( uDocid );
			}
		}
		m_dPopped.Resize ( 0 );
	}

private:
	// Rows now held for each document id.
	CVexHash<int> m_hRows;
	uint64_t m_uPushed = 0;
	vex::Vector_T<uint64_t> m_dPopped;
};

// Collects the reports of single rows during one push. A push has to end with Report(), or its
// rows would be reported with the next match.
template <bool DISTINCT, bool NOTIFY> class MultiValueSorter_T : public CVexKBufferGroupSorter<DISTINCT, NOTIFY>
{
public:
	using CVexKBufferGroupSorter<DISTINCT, NOTIFY>::CVexKBufferGroupSorter;

	bool LikesBatches () const override { return false; }
	bool PushGrouped ( const CVexMatch & tEntry, bool bNewSet ) override
	{
		const bool bAdded = CVexKBufferGroupSorter<DISTINCT, NOTIFY>::PushGrouped ( tEntry, bNewSet );
		if constexpr ( NOTIFY )
			m_tRows.Note ( *this );
		Report ();
		return bAdded;
	}

protected:
	bool PushValue ( const CVexMatch & tEntry, uint64_t uKey, const int64_t * pGroupValue )
	{
		const bool bAdded = this->PushMatch ( tEntry, uKey, pGroupValue );
		// Has to follow each PushMatch() at once, before the next value replaces what the sorter
		// reports.
		if constexpr ( NOTIFY )
			m_tRows.Note ( *this );
		return bAdded;
	}
	/// After the last value of a match.
	void Report ()
	{
		if constexpr ( NOTIFY )
			m_tRows.Report ( *this );
	}

private:
	RowsPerDocument_c m_tRows;
};

/// By the values of a list. Both for GROUP BY and for GROUP N BY.
template <bool DISTINCT, bool NOTIFY> class MvaGroupSorter_c final : public MultiValueSorter_T<DISTINCT, NOTIFY>
{
public:
	using MultiValueSorter_T<DISTINCT, NOTIFY>::MultiValueSorter_T;

	bool Push ( const CVexMatch & tEntry ) override
	{
		const CVexGrouper & tGrouper = *this->m_tGroup.m_pGrouper;
		const uint32_t * pList = this->m_tPools.GetList ( tEntry, tGrouper.GetLocator () );
		// The first word tells how many follow. A document without a list joins no group, and
		// Push() returns false.
		const uint32_t uWords = pList ? *pList++ : 0;
		const uint32_t uStep = this->m_tGroup.m_bMva64 ? 2 : 1;
		bool bAdded = false;
		// For 64-bit values two words are one value, so 4 words give i = 0 and 2. A single word
		// left at the end is not read.
		for ( uint32_t i = 0; i + uStep <= uWords; i += uStep )
		{
			// The low word comes first: 5, 1 is 4294967301.
			const uint64_t uValue = pList[i] | ( uStep == 2 ? uint64_t ( pList[i + 1] ) << 32 : 0 );
			// No short circuit here: every value must be pushed, even after one was added.
			bAdded |= this->PushValue ( tEntry, tGrouper.KeyFromValue ( int64_t ( uValue ) ), nullptr );
		}
		this->Report ();
		return bAdded;
	}
};

/// By a value within a JSON attribute. Each element of an array is a group; other values count by their text.
template <bool DISTINCT, bool NOTIFY>
class CVexKBufferJsonGroupSorter final : public MultiValueSorter_T<DISTINCT, NOTIFY>
{
public:
	using MultiValueSorter_T<DISTINCT, NOTIFY>::MultiValueSorter_T;

	bool Push ( const CVexMatch & tEntry ) override
	{
		const bool bAdded = PushJson ( tEntry );
		// PushJson() returns from many places, so the report is made here, once for all its rows.
		this->Report ();
		return bAdded;
	}

private:
	bool PushJson ( const CVexMatch & tEntry )
	{
		const CVexGrouper & tGrouper = *this->m_tGroup.m_pGrouper;
		const uint8_t * pPool = tGrouper.GetStringPool ();
		const int64_t iValue = pPool ? int64_t ( tGrouper.KeyFromMatch ( tEntry ) ) : 0;
		// The type sits in bits 32 to 39 and the offset into the pool in the low 32 bits.
		// fnPushElement() packs elements the same way, so a group's value can be found again by
		// its place.
		const EVexJsonType eType = EVexJsonType ( iValue >> 32 & 0xFF );
		const uint8_t * pValue = pPool + uint32_t ( iValue );

		// The key is the hash of the text, so 5 falls into one group whether it is stored in 32 or
		// 64 bits. As a double it reads "5.000000" and has another.
		auto fnPushText = [&] ( const CVexString & sText )
		{ return this->PushValue ( tEntry, vexFNV64 ( sText.cstr () ), &iValue ); };
		auto fnPushType = [&] { return this->PushValue ( tEntry, vexKeyOfJsonType ( eType ), &iValue ); };
		// Sees pValue as it is at the time of the call, so lengths must be unpacked first for the
		// hash to cover the content alone.
		auto fnPushBytes = [&] ( int64_t iLength, bool bEmpty ) {
			return bEmpty ? fnPushType ()
						  : this->PushValue ( tEntry, vexFNV64 ( pValue, iLength, VEX_FNV64_SEED ), &iValue );
		};
		auto fnPushElement = [&] ( EVexJsonType eElement, const uint8_t * pElement, uint64_t uKey )
		{
			const int64_t iElement = int64_t ( eElement ) << 32 | int64_t ( pElement - pPool );
			return this->PushValue ( tEntry, uKey, &iElement );
		};

		// An array without elements pushes nothing and leaves this false.
		bool bAdded = false;
		switch ( eType )
		{
		case VEX_JSON_INT32: return fnPushText ( vexFormat ( "%d", vexJsonLoad<int32_t> ( pValue ) ) );
		case VEX_JSON_INT64: return fnPushText ( vexFormat ( "%ld", long ( vexJsonLoad<int64_t> ( pValue ) ) ) );
		case VEX_JSON_DOUBLE:
		{
			char sText[32];
			snprintf ( sText, sizeof ( sText ), "%f", vexJsonLoad<double> ( pValue ) );
			return fnPushText ( sText );
		}
		case VEX_JSON_STRING:
		case VEX_JSON_MIXED_VECTOR:
		case VEX_JSON_OBJECT:
		{
			const uint32_t uLength = vexJsonUnpackInt ( &pValue );
			// An object or mixed array with a body of one byte counts as empty and is grouped by
			// its type. An empty string is still hashed as text.
			return fnPushBytes ( uLength, uLength == 1 && eType != VEX_JSON_STRING );
		}
		case VEX_JSON_ROOT:
		{
			const int iSize = vexJsonNodeSize ( eType, pValue );
			return fnPushBytes ( iSize, iSize == 5 );
		}
		case VEX_JSON_STRING_VECTOR:
			vexJsonUnpackInt ( &pValue );
			for ( uint32_t uLeft = vexJsonUnpackInt ( &pValue ); uLeft; uLeft-- )
			{
				// Taken before the length is unpacked, as the stored place has to include it. The
				// key comes from the characters alone.
				const uint8_t * pElement = pValue;
				const uint32_t uLength = vexJsonUnpackInt ( &pValue );
				bAdded |= fnPushElement ( VEX_JSON_STRING, pElement, vexFNV64 ( pValue, uLength, VEX_FNV64_SEED ) );
				pValue += uLength;
			}
			return bAdded;
		case VEX_JSON_INT32_VECTOR:
			// The sign is extended, so -1 has the same key here as in an array of 64-bit integers.
			// Elements use the number itself as key, not the hash of its text as single numbers
			// do.
			for ( uint32_t uLeft = vexJsonUnpackInt ( &pValue ); uLeft; uLeft--, pValue += 4 )
				bAdded |=
					fnPushElement ( VEX_JSON_INT32, pValue, uint64_t ( int64_t ( vexJsonLoad<int32_t> ( pValue ) ) ) );
			return bAdded;
		case VEX_JSON_INT64_VECTOR:
		case VEX_JSON_DOUBLE_VECTOR:
			// Doubles are keyed by their bits, so 0.0 and -0.0 have different keys.
			for ( uint32_t uLeft = vexJsonUnpackInt ( &pValue ); uLeft; uLeft--, pValue += 8 )
				bAdded |= fnPushElement ( eType == VEX_JSON_INT64_VECTOR ? VEX_JSON_INT64 : VEX_JSON_DOUBLE, pValue,
					vexJsonLoad<uint64_t> ( pValue ) );
			return bAdded;
		case VEX_JSON_TRUE:
		case VEX_JSON_FALSE: return fnPushType ();
		// Whatever has no case above shares the group of null, with 0 as its value.
		default:
		{
			const int64_t iNone = 0;
			return this->PushValue ( tEntry, vexKeyOfJsonType ( VEX_JSON_NULL ), &iNone );
		}
		}
	}
};
