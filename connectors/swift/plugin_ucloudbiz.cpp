#include "connectors/common/plugin.h"
#include "connectors/swift/ucloudbiz.h"

TESSARA_PLUGIN(UCLOUDBIZ::ucloudbiz)
