// Finds, checks and loads the connector library that serves a drive type. Any thread.
#pragma once

#include <memory>
#include <string>

// A loaded library. Its code stays mapped after the last holder has let go.
class Module {
 public:
  explicit Module(void* handle, std::string path);

  const std::string& path() const { return path_; }

  // Null when the library lacks that export.
  template <class Function>
  Function* Find(const char* name) const {
    return reinterpret_cast<Function*>(FindSymbol(name));
  }

 private:
  void* FindSymbol(const char* name) const;

  const std::unique_ptr<void, int (*)(void*)> handle_;
  const std::string path_;
};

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
std::unique_ptr<Module> FindModule(const std::string& type, ModuleLoadDiag& diag);
std::unique_ptr<Module> FindModuleIn(const std::string& folder, const std::string& type,
                                     ModuleLoadDiag& diag);

// Loads that one file, if it is intact and serves the type.
std::unique_ptr<Module> CheckProtocolLibrary(const std::string& path, const std::string& type,
                                             ModuleLoadDiag& diag);

// "store_webdav" for "dav": the name of the library that `FindModule` loads, or empty.
std::string ProtocolLibraryBasename(const std::string& type);
