#include "connectors/common/plugin.h"

#include "connectors/yandex/yandex.h"

TESSARA_PLUGIN(YANDEX::Yandex)
