#pragma once

#include <syslog.h>

#include "common/text.h"
#include "platform/system.h"

// The helper belongs to no user, so it has no log folder and writes to the system log.
#define HELPER_LOG(priority, ...) WriteEvent("tsmountd", priority, string_format(__VA_ARGS__))
