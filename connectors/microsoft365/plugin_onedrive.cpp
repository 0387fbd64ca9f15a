#include "connectors/common/plugin.h"
#include "connectors/common/sized_files.h"
#include "connectors/microsoft365/onedrive_old.h"

TESSARA_PLUGIN(SizedFiles<OneDrive>)
