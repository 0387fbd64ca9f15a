#include "connectors/common/plugin.h"
#include "connectors/common/sized_files.h"

#include "connectors/gdrive/gdrive.h"

TESSARA_PLUGIN(SizedFiles<GOOGLE::GoogleDrive>)
