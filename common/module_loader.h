// Finds, checks and loads the connector library that serves a drive type. Any thread.
#pragma once

#include <memory>
#include <string>

#include "common/connector_library.h"

// Why a search failed, and how long it took. A later candidate may succeed after a failed one.
struct ModuleLoadDiag {
  // "executable-path", "unmapped", "opendir", "no-candidate", "signature", "LoadLibrary",
  // "GetProcAddress" or "type-mismatch"; empty while nothing has failed.
  std::string step;
  std::string detail;
  unsigned long os_error = 0;
  long long load_ms = 0;
  long long total_ms = 0;
};

// Searches the running bundle's Frameworks. Null when no intact library there serves the type.
std::unique_ptr<ConnectorLibrary> FindModule(const std::string& type, ModuleLoadDiag& diag);
std::unique_ptr<ConnectorLibrary> FindModuleIn(const std::string& folder, const std::string& type,
                                               ModuleLoadDiag& diag);

// Loads that one file, if it is intact and serves the type.
std::unique_ptr<ConnectorLibrary> CheckProtocolLibrary(const std::string& path,
                                                       const std::string& type,
                                                       ModuleLoadDiag& diag);

// "store_webdav" for "dav": the name of the library that `FindModule` loads, or empty.
std::string ProtocolLibraryBasename(const std::string& type);
