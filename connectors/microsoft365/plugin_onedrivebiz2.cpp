#include "connectors/common/plugin.h"
#include "connectors/common/sized_files.h"
#include "connectors/microsoft365/onedrive.h"

TESSARA_PLUGIN(SizedFiles<ONEDRIVEBIZ::OneDriveBiz>)
