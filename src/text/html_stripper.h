// Removes the markup from a text before it is cut into words. Block tags become paragraph marks and the tags of zones
// become zone marks, when these are asked for: bytes that the tokenizer returns as tokens of their own.

#pragma once

#include "base/owned_string.h"
#include "base/vector.h"

#include <cstdint>
#include <vector>

class QuotedValues_c;

/// The bytes of a text that one byte of the stripped text stands for, from the first to behind the last: several for a
/// character reference, none for the blanks and marks that come in place of something else.
struct StrippedFrom_t
{
	uint32_t m_uStart = 0;
	uint32_t m_uEnd = 0;
};

class CVexHTMLStripper
{
public:
	/// The default tags are those inside words: they leave no blank.
	explicit CVexHTMLStripper ( bool bDefaultTags );

	/// "img=alt,title; a=title": attributes whose values stay as text.
	[[nodiscard]] bool SetIndexedAttrs ( const char * sConfig, CVexString & sError );
	/// "style, script": elements that go with all they hold.
	[[nodiscard]] bool SetRemovedElements ( const char * sConfig, CVexString & sError );
	/// "h1, sect*": elements that queries can search in.
	[[nodiscard]] bool SetZones ( const char * sConfig, CVexString & sError );
	void EnableParagraphs ();
	/// All of these.
	[[nodiscard]] bool Setup ( const char * sIndexedAttrs, const char * sRemovedElements, bool bParagraphs,
		const char * sZones, CVexString & sError );

	/// Changes a zero-terminated text in place. It never gets longer.
	void Strip ( uint8_t * sText ) const;
	/// The same, and tells of each byte that is left where it comes from.
	std::vector<StrippedFrom_t> StripAndTrace ( uint8_t * sText ) const;

private:
	struct StripperTag_t
	{
		CVexString m_sName; ///< in lower case
		int m_iNameLen = 0;
		bool m_bInline = false;
		bool m_bRemove = false;
		bool m_bPara = false;
		bool m_bZone = false;
		bool m_bZonePrefix = false; ///< stands for every tag that begins so
		vex::Vector_T<CVexString> m_dAttrs;

		bool operator<( const StripperTag_t & rhs ) const { return m_sName < rhs.m_sName; }
	};

	/// Letters, '_' and ':' may begin the name of a tag.
	static constexpr int CLASSES = 28;

	vex::Vector_T<StripperTag_t> m_dTags;
	int m_dFirst[CLASSES];
	int m_dLast[CLASSES];

	static int GetCharIndex ( uint8_t uChar );
	StripperTag_t & GetTag ( std::string_view sName );
	void UpdateTags ();

	const StripperTag_t * FindTag ( const uint8_t * sText, int & iNameLen ) const;
	template <typename TRACE>
	bool StripTag ( const uint8_t *& s, QuotedValues_c & tQuoted, uint8_t *& d, TRACE tTrace ) const;
	template <typename TRACE> uint8_t * StripMarkup ( uint8_t * sText, TRACE tTrace ) const;
	template <typename TRACE> uint8_t * StripText ( uint8_t * sText, TRACE tTrace ) const;
};
