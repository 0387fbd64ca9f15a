#include "connectors/common/plugin.h"
#include "connectors/microsoft365/sharepoint.h"

TESSARA_PLUGIN(SHAREPOINT::SharePoint)
