// Taking what a build with --rotate left for the server.

#pragma once

class CVexIndex;
class CVexSchema;
class CVexString;

/// Puts the files that wait as ".new" in the place of those of an index. Call it when the signal comes, and at each
/// start behind vexReplayBinlog(). The index need not be open, but the caller has the lock of its files from start to
/// end, by vexLockFileSet().
///
/// On true open a new object and let it answer. Until then searches go on in the old one, while updates and saves wait:
/// the log has forgotten the updates of the old files. So a server that is killed at any moment never puts their values
/// over those of the new build; it finds one set or the other, and takes what still waits when it starts.
///
/// False when nothing waits, and with the reason when that can't be opened, lacks one of these columns or has others
/// (null for any), or can't be moved. Then the old files and their updates are as they were.
///
/// Nothing can be taken while another build runs. One that fails sends no signal, and leaves what waited before: so
/// when bBuilding is set call it again, each second or so.
[[nodiscard]] bool vexTakeNewFiles (
	const CVexIndex & tServed, const CVexSchema * pColumns, bool & bBuilding, CVexString & sError );
