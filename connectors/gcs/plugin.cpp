#include "connectors/common/plugin.h"
#include "connectors/common/sized_files.h"

#include "connectors/gcs/gcs.h"

TESSARA_PLUGIN(SizedFiles<GOOGLECLOUDSTORAGE::GoogleCloudStorage>)
