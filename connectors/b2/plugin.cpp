#include "connectors/common/plugin.h"
#include "connectors/common/sized_files.h"

#include "connectors/b2/b2.h"

TESSARA_PLUGIN(SizedFiles<BackBlazeB2>)
