#include "connectors/common/plugin.h"
#include "connectors/common/sized_files.h"

#include "connectors/box/box.h"

TESSARA_PLUGIN(SizedFiles<BOX::Box>)
