// Stands in for the system's mount tool and for the FSKit extension that it would start. It serves
// drives of the type "localdisk" only.
//
//   tsfsext -F -t tsfs [-o rdonly] CONFIGURATION MOUNT-POINT
//
// It ends with 0 once the volume is there, and goes on serving it in the background.
#include <fcntl.h>
#include <sys/file.h>
#include <sys/stat.h>

#include <climits>
#include <cstdlib>
#include <filesystem>
#include <iostream>
#include <thread>
#include <vector>

#include "common/files.h"
#include "platform/mounts.h"
#include "platform/standard_streams.h"
#include "platform/system.h"
#include "platform/unique_fd.h"
#include "service/fskit/drive_config.h"
#include "standins/fskit/fuse_operations.h"
#include "standins/fskit/script.h"

namespace tsfsext {
namespace {

constexpr std::chrono::milliseconds kPauseAtGate{10};

struct Invocation {
  std::string config_path;
  std::string mount_point;
  bool read_only = false;
};

[[noreturn]] void Fail(const std::string& reason) {
  std::cerr << "tsfsext: " << reason << std::endl;
  std::_Exit(EXIT_FAILURE);
}

Invocation ParseArguments(std::vector<std::string> words) {
  using Words = std::vector<std::string>;
  const Words paths(words.end() - std::min<size_t>(words.size(), 2), words.end());
  words.resize(words.size() - paths.size());
  const bool read_only = words == Words{"-F", "-t", kFSKitVolumeType, "-o", "rdonly"};
  if (!read_only && words != Words{"-F", "-t", kFSKitVolumeType}) {
    Fail("usage: tsfsext -F -t tsfs [-o rdonly] CONFIGURATION MOUNT-POINT");
  }
  return {paths[0], paths[1], read_only};
}

JsonObject ReadConfig(const Invocation& invocation) {
  const auto text = ReadWholeFile(invocation.config_path);
  if (!text) Fail(platform::ErrorText(errno) + ": " + invocation.config_path);
  JsonObject config = JsonObject::Parse(*text).value_or(JsonObject());
  if (config.NumberAt("schema") != kDriveConfigSchema)
    Fail("the configuration's schema is unknown");
  if (const std::string type = config.TextAt("type"); type != "localdisk") {
    Fail("drives of the type \"" + type + "\" are not supported");
  }
  // Not as a mount option: then Linux would refuse the writes to the control channel too.
  if (invocation.read_only) config.Insert("read_only", true);
  return config;
}

// macOS refuses a second volume at a mount point, where Linux would stack them. Whoever holds the
// returned descriptor is the only one to mount there.
platform::UniqueFd ClaimMountPoint(const std::string& path) {
  platform::UniqueFd folder;
  if (!platform::IsMounted(path)) {
    folder.reset(open(path.c_str(), O_RDONLY | O_DIRECTORY | O_CLOEXEC));
    if (!folder || flock(folder.get(), LOCK_EX) != 0)
      Fail(platform::ErrorText(errno) + ": " + path);
  }
  if (platform::IsMounted(path) || !folder) Fail(platform::ErrorText(EBUSY) + ": " + path);
  return folder;
}

// With "auto_unmount" the volume goes when this process does, as an extension's would. Without
// "hard_remove" the removal of an open file would be a rename, which its lock forbids.
fuse* MountVolume(const Invocation& invocation, Volume& volume) {
  char* options = nullptr;
  fuse_opt_add_opt(&options, "auto_unmount,big_writes,hard_remove");
  fuse_opt_add_opt(&options, (std::string("subtype=") + kFSKitVolumeType).c_str());
  fuse_opt_add_opt_escaped(&options, ("fsname=" + invocation.config_path).c_str());
  fuse_args arguments = FUSE_ARGS_INIT(0, nullptr);
  for (const char* word : {"tsfsext", "-o", static_cast<const char*>(options)}) {
    fuse_opt_add_arg(&arguments, word);
  }
  std::free(options);

  const platform::UniqueFd claim = ClaimMountPoint(invocation.mount_point);
  const fuse_operations operations = FolderOperations();
  fuse_chan* channel = fuse_mount(invocation.mount_point.c_str(), &arguments);
  fuse* session =
      channel ? fuse_new(channel, &arguments, &operations, sizeof operations, &volume) : nullptr;
  if (!session) Fail("could not mount " + invocation.mount_point);
  return session;
}

// The process that was started ends with `status`; a copy of it goes on.
void ServeInBackground(fuse* session, int status) {
  const pid_t server = fork();
  if (server < 0) Fail(platform::ErrorText(errno));
  if (server > 0) std::_Exit(status);
  setsid();
  if (chdir("/") != 0 || !platform::SilenceStreams({STDIN_FILENO, STDOUT_FILENO, STDERR_FILENO})) {
    std::_Exit(EXIT_FAILURE);
  }
  umask(0);  // The kernel has applied the caller's.
  std::_Exit(fuse_loop_mt(session) == 0 ? EXIT_SUCCESS : EXIT_FAILURE);
}

// The exit status that the script asks for. Doesn't return when no volume is to be mounted.
int FollowScript(const std::vector<std::string>& words) {
  std::string line = "mount";
  for (const std::string& word : words) line += " " + word;
  const JsonObject script = ReadScript();
  Journal(line);
  for (const std::string gate = script.TextAt("mount/gate", "/");
       access(gate.c_str(), F_OK) != 0;) {
    std::this_thread::sleep_for(kPauseAtGate);
  }
  const size_t times = script.NumberAt("mount/times", LLONG_MAX);
  if (!script.Find("mount/status") || CountJournalLines("mount ") > times) return EXIT_SUCCESS;
  std::cerr << script.TextAt("mount/output") << std::flush;
  const int status = static_cast<int>(script.NumberAt("mount/status"));
  if (!script.BoolAt("mount/anyway")) std::_Exit(status);
  return status;
}

}  // namespace
}  // namespace tsfsext

int main(int argc, char** argv) {
  using namespace tsfsext;
  const std::vector<std::string> words(argv + 1, argv + argc);
  const Invocation invocation = ParseArguments(words);
  const int status = FollowScript(words);
  Volume volume(ReadConfig(invocation));
  const std::string& folder = volume.drive.folder();
  if (std::error_code error;
      !folder.starts_with('/') || !std::filesystem::is_directory(folder, error)) {
    Fail(folder + " is not the full path of a folder");
  }
  ServeInBackground(MountVolume(invocation, volume), status);
}
