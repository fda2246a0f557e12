// Upgrades of old dictionaries, by the path of their index. Neither touches a file: both end the program with a
// message.

#pragma once

[[noreturn]] void vexDictBuildInfixes ( const char * sPath );
[[noreturn]] void vexDictBuildSkiplists ( const char * sPath );
