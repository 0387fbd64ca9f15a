#include "browse/modules.h"

#include <openssl/crypto.h>

#include <map>
#include <mutex>

#include "browse/shim_logger.h"
#include "common/path.h"
#include "platform/process.h"

namespace tsbr {

std::shared_ptr<const ModuleEntry> AcquireModule(const std::string& type) {
  static constinit std::mutex mutex;
  static auto& modules = *new std::map<std::string, std::weak_ptr<const ModuleEntry>>;
  const std::lock_guard lock(mutex);
  if (auto loaded = modules[type].lock()) return loaded;

  // Before its first use: transfers may still be encrypting while the process exits.
  OPENSSL_init_crypto(OPENSSL_INIT_NO_ATEXIT, nullptr);

  // This library lies in the bundle's Frameworks too, wherever the program that uses it may lie.
  ModuleLoadDiag diag;
  auto library = FindModuleIn(ParentPath(platform::ModulePath()) + "/", type, diag);
  if (!library) return nullptr;
  const auto get_protocol = library->Find<plugin_abi::GetProtocol>("GetProtocol");
  if (!get_protocol) return nullptr;
  if (const auto bind = library->Find<plugin_abi::BindLogger>("BindLogger")) {
    bind(&ShimLogger::Instance());
  }
  const auto entry = std::make_shared<ModuleEntry>(ModuleEntry{std::move(library), get_protocol});
  modules[type] = entry;
  return entry;
}

}  // namespace tsbr
