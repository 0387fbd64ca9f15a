#include "service/backend/fskit_probe.h"

FSKitProbeResult FSKitProbe_Query(const std::string&) { return {}; }
