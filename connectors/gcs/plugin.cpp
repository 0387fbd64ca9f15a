#include "connectors/common/plugin.h"

#include "connectors/gcs/gcs.h"

TESSARA_PLUGIN(GOOGLECLOUDSTORAGE::GoogleCloudStorage)
