#include "connectors/common/plugin.h"
#include "connectors/common/sized_files.h"

#include "connectors/yandex/yandex.h"

TESSARA_PLUGIN(SizedFiles<YANDEX::Yandex>)
