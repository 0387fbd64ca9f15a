#include "connectors/common/plugin.h"

#include "connectors/gdrive/gdrive.h"

TESSARA_PLUGIN(GOOGLE::GoogleDrive)
