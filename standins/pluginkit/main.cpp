// The system's registry of extensions, kept in the user's extensions.ini.
//
//   tspluginkit -m -i ID             lists the extension, with a "+" when it is switched on
//   tspluginkit -e use|ignore -i ID  switches it on or off, as the user does in the settings
//   tspluginkit -a EXTENSION         registers our extension, which lies there, switched off
//   tspluginkit -f APPLICATION       registers an application; nothing here depends on that
#include <cstdlib>
#include <filesystem>
#include <iostream>
#include <vector>

#include "common/files.h"
#include "common/path.h"
#include "common/places.h"
#include "platform/profile.h"
#include "platform/system.h"
#include "service/backend/fskit_probe.h"

namespace {

constexpr char kSection[] = "extensions", kOn[] = "use", kOff[] = "ignore";

std::string RegistryPath() { return GetSettingsPath("extensions.ini"); }

std::optional<std::string> StateOf(const std::string& id) {
  return ReadProfileValue(kSection, id, RegistryPath());
}

int Fail(const std::string& reason) {
  std::cerr << "tspluginkit: " << reason << "\n";
  return EXIT_FAILURE;
}

int Store(const std::string& id, const std::string& state) {
  const std::string path = RegistryPath();
  const bool stored = CreateDirectoryRecursively(ParentPath(path)) &&
                      WritePrivateProfileString(kSection, id, state, path);
  return stored ? EXIT_SUCCESS : Fail(platform::ErrorText(errno) + ": " + path);
}

int List(const std::string& id) {
  if (const auto state = StateOf(id)) {
    std::cout << (state == kOn ? "+" : " ") << "    " << id << "(1.0)\n";
  }
  return EXIT_SUCCESS;
}

int Register(const std::string& folder, bool is_extension) {
  if (std::error_code ignored; !std::filesystem::is_directory(folder, ignored)) {
    return Fail(folder + " is no bundle");
  }
  return is_extension && !StateOf(kFSKitBundleId) ? Store(kFSKitBundleId, kOff) : EXIT_SUCCESS;
}

}  // namespace

int main(int argc, char** argv) {
  const std::vector<std::string> words(argv + 1, argv + argc);
  if (words.size() == 3 && words[0] == "-m" && words[1] == "-i") return List(words[2]);
  if (words.size() == 4 && words[0] == "-e" && (words[1] == kOn || words[1] == kOff) &&
      words[2] == "-i") {
    return Store(words[3], words[1]);
  }
  if (words.size() == 2 && (words[0] == "-a" || words[0] == "-f")) {
    return Register(words[1], words[0] == "-a");
  }
  return Fail("usage: -m -i ID | -e use|ignore -i ID | -a EXTENSION | -f APPLICATION");
}
