#include "connectors/common/plugin.h"

#include "connectors/localdisk/local_disk.h"

TESSARA_PLUGIN(LOCALDISK::LocalDisk)
