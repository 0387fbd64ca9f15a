#include "connectors/azure/files.h"
#include "connectors/common/plugin.h"

TESSARA_PLUGIN(AZUREFILE::AzureFile)
