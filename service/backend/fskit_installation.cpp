#include "service/backend/fskit_installation.h"

#include <cstdio>
#include <cstdlib>
#include <filesystem>
#include <vector>

#include "platform/process.h"
#include "platform/system_values.h"

namespace {

constexpr int kFirstMacOSWithFSKit = 26;

std::vector<std::string> FoldersEndingWith(const std::string& parent, std::string_view ending) {
  std::vector<std::string> folders;
  std::error_code error;
  for (const auto& entry : std::filesystem::directory_iterator(parent, error)) {
    if (entry.path().native().ends_with(ending) && entry.is_directory(error)) {
      folders.push_back(entry.path());
    }
  }
  return folders;
}

std::string ExtensionOf(const std::string& app) {
  const auto extensions = FoldersEndingWith(app + "/Contents/PlugIns", "FSExtension.appex");
  return extensions.empty() ? "" : extensions.front();
}

}  // namespace

bool FSKitPlatformSupported() {
  return FSKitPlatformSupported(platform::SysctlText("kern.osproductversion"),
                                std::atoi(platform::SysctlText("hw.optional.arm64").c_str()) != 0);
}

bool FSKitPlatformSupported(const std::string& version, bool is_arm64) {
  return is_arm64 && MacOSVersionAtLeast(version, kFirstMacOSWithFSKit, 0);
}

bool MacOSVersionAtLeast(const std::string& version, int major, int minor) {
  std::pair<int, int> given{};
  return std::sscanf(version.c_str(), "%d.%d", &given.first, &given.second) >= 1 &&
         given >= std::pair(major, minor);
}

std::string FSKitAppRootFromExecutable(const std::string& executable) {
  const size_t end = executable.rfind("/Contents/Helpers/");
  return end == std::string::npos ? "" : executable.substr(0, end);
}

std::string FSKitNestedAppexIn(const std::string& app_root) {
  for (const std::string& host : FoldersEndingWith(app_root + "/Contents/Helpers", "FSHost.app")) {
    if (std::string extension = ExtensionOf(host); !extension.empty()) return extension;
  }
  return {};
}

bool FSKitExtensionBundledInApp(const std::string& app_root) {
  return !app_root.empty() &&
         (!ExtensionOf(app_root).empty() || !FSKitNestedAppexIn(app_root).empty());
}

bool FSKitExtensionBundled() {
  return FSKitExtensionBundledInApp(FSKitAppRootFromExecutable(platform::ExecutablePath()));
}
