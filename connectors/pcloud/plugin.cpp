#include "connectors/common/plugin.h"
#include "connectors/common/sized_files.h"

#include "connectors/pcloud/pcloud.h"

TESSARA_PLUGIN(SizedFiles<PCLOUD::PCloud>)
