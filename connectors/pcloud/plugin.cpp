#include "connectors/common/plugin.h"

#include "connectors/pcloud/pcloud.h"

TESSARA_PLUGIN(PCLOUD::PCloud)
