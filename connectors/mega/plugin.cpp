#include "connectors/common/plugin.h"

#include "connectors/mega/mega.h"

TESSARA_PLUGIN(MEGANZ::MEGA)
