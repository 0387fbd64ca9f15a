#include "connectors/common/plugin.h"
#include "connectors/common/sized_files.h"
#include "connectors/microsoft365/sharepoint.h"

TESSARA_PLUGIN(SizedFiles<SHAREPOINT::SharePoint>)
