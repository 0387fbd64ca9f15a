#include "connectors/swift/tests/swift_storage.h"

CONNECTOR_CONFORMANCE(
    {.name = "Swift", .start = Starts<SwiftStorage>, .slow_to_start = true, .full_size = true},
    {.name = "UcloudBiz", .start = Starts<UcloudBizStorage>, .slow_to_start = true});
