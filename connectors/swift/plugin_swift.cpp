#include "connectors/common/plugin.h"
#include "connectors/swift/swift.h"

TESSARA_PLUGIN(SWIFT::Swift)
