#include "connectors/common/plugin.h"
#include "connectors/microsoft365/onedrive.h"

TESSARA_PLUGIN(ONEDRIVEBIZ::OneDriveBiz)
