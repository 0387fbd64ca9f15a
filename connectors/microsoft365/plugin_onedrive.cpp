#include "connectors/common/plugin.h"
#include "connectors/microsoft365/onedrive_old.h"

TESSARA_PLUGIN(OneDrive)
