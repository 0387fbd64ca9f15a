#include "connectors/common/plugin.h"

#include "connectors/b2/b2.h"

TESSARA_PLUGIN(BackBlazeB2)
