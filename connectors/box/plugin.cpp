#include "connectors/common/plugin.h"

#include "connectors/box/box.h"

TESSARA_PLUGIN(BOX::Box)
