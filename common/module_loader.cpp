#include "common/module_loader.h"

#include <dlfcn.h>

#include <algorithm>
#include <chrono>
#include <filesystem>

#include "common/path.h"
#include "common/protocol_table.h"
#include "common/scope_exit.h"
#include "common/text.h"
#include "platform/process.h"
#include "platform/signature.h"

namespace {

using Clock = std::chrono::steady_clock;

constexpr std::string_view kLibraryPrefix = "lib", kLibrarySuffix = ".dylib";

long long MillisecondsSince(Clock::time_point start) {
  return std::chrono::duration_cast<std::chrono::milliseconds>(Clock::now() - start).count();
}

std::nullptr_t Fail(ModuleLoadDiag& diag, const char* step, std::string detail = {}) {
  diag.step = step;
  diag.detail = std::move(detail);
  return nullptr;
}

}  // namespace

std::unique_ptr<ConnectorLibrary> CheckProtocolLibrary(const std::string& path,
                                                       const std::string& type,
                                                       ModuleLoadDiag& diag) {
  if (!VerifyEmbeddedSignatures(path)) return Fail(diag, "signature", path);
  const auto start = Clock::now();
  void* handle = dlopen(path.c_str(), RTLD_NOW | RTLD_LOCAL | RTLD_NODELETE);
  diag.load_ms = MillisecondsSince(start);
  if (!handle) return Fail(diag, "LoadLibrary", OrEmpty(dlerror()));

  auto library = std::make_unique<ConnectorLibrary>(handle, path);
  const auto supported = library->SupportedTypes();
  if (!supported) {
    const auto found = [&](const char* name) { return library->Exports(name) ? "ok" : "missing"; };
    return Fail(diag, "GetProcAddress",
                string_format("GetSupportProtocol=%s FreeP=%s", found("GetSupportProtocol"),
                              found("FreeP")));
  }
  if (std::ranges::count(tokenize(*supported, ';'), type) == 0) {
    return Fail(diag, "type-mismatch", "supported=[" + *supported + "] wanted=" + type);
  }
  return library;
}

std::unique_ptr<ConnectorLibrary> FindModule(const std::string& type, ModuleLoadDiag& diag) {
  const std::string executable = platform::ExecutablePath();
  if (executable.empty()) return Fail(diag, "executable-path");
  return FindModuleIn(ParentPath(executable) + "/../Frameworks/", type, diag);
}

std::unique_ptr<ConnectorLibrary> FindModuleIn(const std::string& folder, const std::string& type,
                                               ModuleLoadDiag& diag) {
  const ScopeExit note_time(
      [&, start = Clock::now()] { diag.total_ms = MillisecondsSince(start); });
  const std::string_view module_name = ModuleOfProtocol(type);
  if (module_name.empty()) return Fail(diag, "unmapped");

  std::error_code error;
  const std::filesystem::directory_iterator entries(folder, error);
  diag.os_error = error.value();
  if (error) return Fail(diag, "opendir", folder);

  const std::string prefix = std::string(kLibraryPrefix).append(module_name);
  std::vector<std::string> candidates;
  for (const auto& entry : entries) {
    const std::string name = entry.path().filename();
    if (name.starts_with(prefix) && name.ends_with(kLibrarySuffix) &&
        entry.is_regular_file(error)) {
      candidates.push_back(entry.path());
    }
  }
  // The module's own file then comes before those whose names only begin like it.
  std::ranges::sort(candidates);
  for (const std::string& candidate : candidates) {
    if (auto module = CheckProtocolLibrary(candidate, type, diag)) return module;
  }
  return candidates.empty() ? Fail(diag, "no-candidate") : nullptr;
}

std::string ProtocolLibraryBasename(const std::string& type) {
  ModuleLoadDiag diag;
  const auto module = FindModule(type, diag);
  if (!module) return {};
  const std::string name = get_file_name(module->path()).substr(kLibraryPrefix.size());
  return name.substr(0, name.find('.'));
}
