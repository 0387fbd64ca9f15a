// The connector libraries that sessions use, loaded once for each drive type. Any thread.
#pragma once

#include <memory>
#include <string>

#include "common/module_loader.h"
#include "common/protocol.h"

namespace tsbr {

struct ModuleEntry {
  std::unique_ptr<Module> library;
  plugin_abi::GetProtocol* get_protocol;
};

// Null when no intact library beside this one serves the type. The last holder closes it; its
// logger stays bound, since one library may serve several types.
std::shared_ptr<const ModuleEntry> AcquireModule(const std::string& type);

}  // namespace tsbr
