// Whether this machine can run the FSKit extension, and whether the application brings it along.
#pragma once

#include <string>

// Apple silicon with macOS 26 or later.
bool FSKitPlatformSupported();
bool FSKitPlatformSupported(const std::string& version, bool is_arm64);
bool MacOSVersionAtLeast(const std::string& version, int major, int minor);

// What precedes the last "/Contents/Helpers/"; empty without one.
std::string FSKitAppRootFromExecutable(const std::string& executable);

// The extension inside the application's host program; empty when there is none.
std::string FSKitNestedAppexIn(const std::string& app_root);
// There, or in the application's own plug-ins.
bool FSKitExtensionBundledInApp(const std::string& app_root);
// The same for the running application.
bool FSKitExtensionBundled();
