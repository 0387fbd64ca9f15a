// The connector libraries that sessions use, loaded once for each drive type. Any thread.
#pragma once

#include <memory>
#include <string>

#include "common/connector_library.h"

namespace tsbr {

// Null when no intact library beside this one serves the type. The last holder closes it; its
// logger stays bound, since one library may serve several types.
std::shared_ptr<const ConnectorLibrary> AcquireModule(const std::string& type);

}  // namespace tsbr
