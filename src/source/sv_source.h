// The common part of the sources that read separated values: one document a row, its id in the first column, then the
// fields and attributes in the order of their declarations.

#pragma once

#include "base/config_value.h"
#include "source/stream_source.h"

/// Everything but the cutting of a row into columns.
class CVexSource_BaseSV : public CVexSource_Stream
{
public:
	/// The prefix of the configuration keys is also the name of the source type in messages.
	[[nodiscard]] bool Setup ( const CVexConfigSection & hSource, const char * sPrefix, CVexString & sError );

	bool Connect ( CVexString & sError ) override;
	void Disconnect () override;
	bool IterateStart ( CVexString & sError ) override;

protected:
	enum class Row_e
	{
		FAILED,
		COMPLETE,
		END
	};
	/// In the current row, where a zero byte follows it.
	struct Column_t
	{
		int64_t m_iStart;
		int64_t m_iLength;
	};

	int m_iLine = 0; ///< rows handed out
	int m_iAutoCount = 0;
	int m_iReadError = 0;

	CVexSource_BaseSV ( const char * sName, FILE * pPipe ) : CVexSource_Stream ( sName, pPipe ) {}

	/// Cuts the next row into its columns.
	virtual Row_e SplitColumns ( CVexString & sError ) = 0;

	/// Passes line ends up to the next row; false at the end of the data.
	bool StartRow ();
	/// From the start of the row to the end of the buffered data, all of which move when more is read.
	uint8_t * GetRow () { return m_dBuf.Begin () + m_iDocStart; }
	int64_t GetRowBytes () const { return m_iBufUsed - m_iDocStart; }
	bool ReadMore ();
	int GetColumns () const { return int ( m_dRemap.GetLength () ); }
	int GetFound () const { return m_iFound; }
	/// Counts columns beyond the last one, too.
	int AddColumn ( int64_t iStart, int64_t iLength );
	/// The next row starts at an offset of this one.
	Row_e FinishRow ( int64_t iNext, CVexString & sError );
	Row_e EndOfData ( CVexString & sError );
	virtual Row_e FailAtEnd ( CVexString & sError );

private:
	static constexpr int64_t START_BUFFER = 256 * 1024;
	static constexpr int64_t MAX_BUFFER = 1024 * 1024 * 1024;

	/// What a column feeds: an attribute, a field, or both. The first column is the id.
	struct ColumnRemap_t
	{
		int m_iAttr = -1;
		int m_iField = -1;
		int m_iTag = -1; ///< orders the declarations

		bool operator<( const ColumnRemap_t & rhs ) const { return m_iTag < rhs.m_iTag; }
	};

	vex::Vector_T<ColumnRemap_t> m_dRemap;
	vex::Vector_T<Column_t> m_dColumns;
	int m_iFound = 0; ///< columns of the current row
	vex::Vector_T<uint8_t *> m_dFields;
	vex::Vector_T<int> m_dFieldLengths;

	vex::Vector_T<uint8_t> m_dBuf;
	int64_t m_iDataStart = 0; ///< the next row
	int64_t m_iDocStart = 0;  ///< the current row
	int64_t m_iBufUsed = 0;

	void SetupColumns ( const CVexConfigSection & hSource, const char * sPrefix );
	uint8_t ** NextDocument ( CVexString & sError ) override;
	const int * GetFieldLengths () const override { return m_dFieldLengths.Begin (); }
};

/// Takes the source over and returns it; null after printing why the section does not fit.
CVexSource * SetupSource ( CVexSource_BaseSV * pSource, const CVexConfigSection & hSource, const char * sType );
