#include "tests/system/service.h"

#include <fcntl.h>
#include <gtest/gtest.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <csignal>
#include <filesystem>
#include <iostream>

#include "common/control/result_codes.h"
#include "common/crypto.h"
#include "common/files.h"
#include "common/path.h"
#include "common/places.h"
#include "common/text.h"
#include "connectors/tests/conformance.h"
#include "platform/mounts.h"
#include "platform/profile.h"
#include "platform/unique_fd.h"

namespace test {
namespace {

namespace fs = std::filesystem;
using namespace std::chrono_literals;

constexpr auto kTimeForUploads = 120s;
constexpr size_t kLogTailSize = 6000;

// The processes "ts3svc -c PIPE-ID NAME", with their names. One that has ended has no command line.
std::vector<std::pair<pid_t, std::string>> DriveProcesses() {
  std::vector<std::pair<pid_t, std::string>> found;
  for (const fs::path& process : fs::directory_iterator("/proc")) {
    const auto pid = ParseInteger(process.filename().native());
    const auto words = tokenize(pid ? ReadWholeFile(process / "cmdline").value_or("") : "", '\0');
    if (words.size() > 3 && words[0].ends_with("/ts3svc") && words[1] == "-c") {
      found.emplace_back(*pid, words[3]);
    }
  }
  std::ranges::sort(found);
  return found;
}

std::vector<std::string> MountedVolumes() {
  std::vector<std::string> paths;
  for (const platform::MountEntry& mount : platform::MountTable()) {
    if (mount.path.starts_with("/Volumes/")) paths.push_back(mount.path);
  }
  return paths;
}

void PrintLogs() {
  std::error_code ignored;
  for (const fs::path& file : fs::directory_iterator(GetLogPath(), ignored)) {
    const std::string text = ReadWholeFile(file).value_or("");
    std::cout << "---- " << file.filename().native() << "\n"
              << text.substr(text.size() - std::min(text.size(), kLogTailSize));
  }
}

void RemoveRemains() {
  EXPECT_TRUE(Eventually([] {
    const auto children = DriveProcesses();
    for (const auto& [pid, name] : children) kill(pid, SIGKILL);
    return children.empty();
  }));
  // Or else the system's own clean-up after a dead process has been quicker.
  for (const std::string& path : MountedVolumes()) std::ignore = platform::Unmount(path, true);
  std::error_code ignored;
  for (const fs::path& folder : fs::directory_iterator("/Volumes", ignored)) rmdir(folder.c_str());
  for (const std::string& folder :
       {GetSettingsPath(""), GetLogPath(), GetHomePath() + "/." + GetSDKName()}) {
    fs::remove_all(folder, ignored);
  }
}

}  // namespace

Drive::Drive(const std::string& name, const DriveSpec& storage) {
  static std::atomic<int> last_id;
  JsonObject mount_info = JsonOf({{"name", name},
                                  {"osx_mount_path", "/Volumes/" + name + "_root"},
                                  {"mount_type", "network drive"},
                                  {"remote_root", "/"}});
  if (!storage.root_path.empty()) mount_info.Insert("remote_path", storage.root_path);
  JsonObject protocol_info = JsonOf({{"pid", NewUUID()}, {"drive_id", std::to_string(++last_id)}});
  for (const auto& [key, value] : storage.stored) protocol_info.Insert(key.c_str(), value);
  request_ = JsonOf({{"cmd", "connect"},
                     {"type", storage.type},
                     {"mount_info", mount_info},
                     {"connect_info", JsonObject(storage.sign_in)},
                     {"option_info", JsonObject(storage.options)},
                     {"protocol_info", protocol_info}});
}

Drive::Drive(const std::string& name, const std::string& folder)
    : Drive(name, DriveSpec{.library = "localdisk", .type = "localdisk", .root_path = folder}) {}

bool Drive::IsMounted() const { return platform::IsMounted(path()); }

std::vector<pid_t> Drive::Children() const {
  std::vector<pid_t> pids;
  for (const auto& [pid, served] : DriveProcesses()) {
    if (served == name()) pids.push_back(pid);
  }
  return pids;
}

pid_t Drive::Child() const {
  std::vector<pid_t> pids;
  // For a moment, a program that the child is starting looks like a second one.
  if (!Eventually([&] { return (pids = Children()).size() == 1; })) {
    throw std::runtime_error(name() + " has " + std::to_string(pids.size()) + " children");
  }
  return pids.front();
}

Service::Service(std::string program) : ControlledProgram(std::move(program), "ts3svc.ini", 1) {
  Start();
}

Service::~Service() {
  if (testing::Test::HasFailure()) PrintLogs();
  Stop(SIGKILL);
  RemoveRemains();
}

int Service::Ask(const JsonObject& request) {
  return static_cast<int>(Request(request).NumberAt("ret_code", ret_code::kNotOpen));
}

int Service::Disconnect(const Drive& drive, bool force) {
  return Ask(JsonOf({{"cmd", "disconnect"},
                     {"force", force},
                     {"data", JsonOf({{"unmount_path", drive.path()}})}}));
}

Drive Service::Mount(const Drive& drive) {
  // Going on would let the test work in the bare mount point.
  if (const int result = Connect(drive); result != ret_code::kSuccess) {
    PrintLogs();
    throw std::runtime_error("mounting " + drive.name() + " gave " + std::to_string(result));
  }
  return drive;
}

void Service::Unmount(const Drive& drive) {
  int result = ret_code::kUploadsRunning;
  EXPECT_TRUE(Eventually([&] { return (result = Disconnect(drive)) != ret_code::kUploadsRunning; },
                         kTimeForUploads));
  EXPECT_EQ(result, ret_code::kSuccess) << drive.name();
}

void Service::WriteUnsent(Storage& storage, const std::string& path, const std::string& content) {
  platform::UniqueFd file(open(path.c_str(), O_WRONLY | O_CREAT | O_CLOEXEC, 0644));
  ASSERT_EQ(write(file.get(), content.data(), content.size()), std::ssize(content));
  storage.Freeze();
  ASSERT_EQ(close(file.release()), 0);
  AwaitFsEvent(JsonOf({{"method", "upload"}, {"status", "begin"}, {"path", path}}));
}

void Service::AwaitUpload(const std::string& path) {
  AwaitFsEvent(JsonOf({{"method", "upload"}, {"status", "finished"}, {"path", path}}));
}

std::string Service::Leftovers() {
  std::string text;
  for (const std::string& path : MountedVolumes()) text += "mount " + path + "\n";
  for (const auto& [pid, name] : DriveProcesses()) text += "child " + name + "\n";
  for (const fs::path& entry : fs::directory_iterator("/Volumes")) text += entry.native() + "\n";
  for (const fs::path& entry : fs::directory_iterator("/tmp")) {
    if (entry.filename().native().starts_with("ts_")) text += entry.native() + "\n";
  }
  return text;
}

void SetSetting(const char* section, const char* key, const std::string& value, const char* file) {
  const std::string path = GetSettingsPath(file);
  EXPECT_TRUE(CreateDirectoryRecursively(ParentPath(path)) &&
              WritePrivateProfileString(section, key, value, path));
}

std::vector<std::string> KeptCopies(const std::string& name) {
  std::vector<std::string> contents;
  std::error_code ignored;
  for (const fs::path& file :
       fs::recursive_directory_iterator(GetSettingsPath("Recovered"), ignored)) {
    if (file.filename() != name) continue;
    // A clone that the disk refuses is there for a moment, empty, before the copy takes its place.
    const auto content = ReadWholeFile(file);
    if (content && !content->empty()) contents.push_back(*content);
  }
  return contents;
}

}  // namespace test
