#include "browse/modules.h"

#include <openssl/crypto.h>

#include <map>
#include <mutex>

#include "browse/shim_logger.h"
#include "common/module_loader.h"
#include "common/path.h"
#include "platform/process.h"

namespace tsbr {

std::shared_ptr<const ConnectorLibrary> AcquireModule(const std::string& type) {
  static constinit std::mutex mutex;
  static auto& modules = *new std::map<std::string, std::weak_ptr<const ConnectorLibrary>>;
  const std::lock_guard lock(mutex);
  if (auto loaded = modules[type].lock()) return loaded;

  // Before its first use: transfers may still be encrypting while the process exits.
  OPENSSL_init_crypto(OPENSSL_INIT_NO_ATEXIT, nullptr);

  // This library lies in the bundle's Frameworks too, wherever the program that uses it may lie.
  ModuleLoadDiag diag;
  const std::shared_ptr<const ConnectorLibrary> library =
      FindModuleIn(ParentPath(platform::ModulePath()) + "/", type, diag);
  if (!library || !library->Exports("GetProtocol")) return nullptr;
  library->BindLogger(&ShimLogger::Instance());
  modules[type] = library;
  return library;
}

}  // namespace tsbr
