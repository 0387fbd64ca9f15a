#pragma once

#include <string>

namespace fake {

// Makes connectors created from now on, in this process and in programs it starts, find the
// service `key` (see connectors/common/endpoints.h) at `url`. All keys share one file, which
// TS_ENDPOINTS names from the first call on and which goes when the process ends.
void PublishEndpoint(const std::string& key, const std::string& url);

}  // namespace fake
