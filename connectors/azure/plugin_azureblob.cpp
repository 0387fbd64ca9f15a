#include "connectors/azure/blob.h"
#include "connectors/common/plugin.h"

TESSARA_PLUGIN(AZUREBLOB::AzureBlob)
