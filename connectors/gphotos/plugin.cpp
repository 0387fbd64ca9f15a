#include "connectors/common/plugin.h"

#include "connectors/gphotos/gphotos.h"

TESSARA_PLUGIN(GOOGLEPHOTO::GooglePhoto)
