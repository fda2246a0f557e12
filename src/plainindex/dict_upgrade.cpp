// What inspection tools call to bring old dictionaries up to date. Versions that could do it are named instead.

#include "plainindex/dict_upgrade.h"

#include "base/log.h"

void vexDictBuildInfixes ( const char * )
{
	vexDie ( "infix upgrade: only works in v.27 builds for now; get an older auditkit or contact support" );
}

void vexDictBuildSkiplists ( const char * )
{
	vexDie ( "skiplists upgrade: ony works in v.31 to v.35 builds for now; get an older auditkit or contact support" );
}
