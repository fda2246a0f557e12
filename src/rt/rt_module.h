// What all live indexes of the process share, above all their log. A server calls vexRTInit() and vexRTConfigure(),
// opens its indexes, and calls vexReplayBinlog() before the first change.

#pragma once

#include "base/config_parser.h"
#include "index/binlog.h"

class CVexSchema;

/// Makes the log of the process, and raises its limit of open files to what the system allows. In test mode live
/// indexes need no attributes, and there is a log only with binlog_path.
void vexRTInit ( const CVexConfigSection & hServer, bool bTestMode, const CVexConfigSection * pCommon );
/// Reads the keys of the server's section. Before any index is opened.
void vexRTConfigure ( const CVexConfigSection & hServer, bool bTestMode );
/// Once all indexes are open. From then on live indexes may be changed. The progress is told before the first file and
/// after each: the start of a server may take long.
void vexReplayBinlog (
	const FindIndex_fn & fnFindIndex, uint32_t uFlags = 0, const std::function<void ()> & fnProgress = {} );
/// To be called from time to time.
void vexFlushBinlog ();
/// After the indexes are gone.
void vexRTDone ();

/// Seconds between two saves of memory.
int64_t GetRtFlushPeriod ();
/// Whether optimizing merges the smallest disk chunks first, and not the oldest.
bool vexGetProgressiveMerge ();
void vexSetProgressiveMerge ( bool bProgressive );
/// Accepts schemas without attributes.
void vexRTSetTestMode ();

/// The fields and attributes that the section of a live index declares. A lenient call accepts a schema without fields
/// or attributes, and attributes named like fields. The error may hold a warning when the result is true.
[[nodiscard]] bool vexRTSchemaConfigure (
	const CVexConfigSection & hIndex, CVexSchema & tSchema, CVexString & sError, bool bLenient );
