#include "connectors/azure/files.h"
#include "connectors/common/plugin.h"
#include "connectors/common/sized_files.h"

TESSARA_PLUGIN(SizedFiles<AZUREFILE::AzureFile>)
