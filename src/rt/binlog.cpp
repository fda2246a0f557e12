#include "rt/binlog.h"

IVexBinlog * g_pBinlog = nullptr;
