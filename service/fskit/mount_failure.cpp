#include "service/fskit/mount_failure.h"

#include <sys/stat.h>

#include <algorithm>
#include <charconv>
#include <filesystem>
#include <vector>

#include "common/control/result_codes.h"
#include "common/path.h"
#include "common/text.h"
#include "platform/system.h"

namespace {

struct FailureClass {
  int code;
  const char* reason;
  const char* message;

  operator MountFailure() const { return {code, message, reason}; }
};

constexpr FailureClass kTimedOut = {
    ret_code::kTimedOut, "mount_timeout",
    "mount did not complete within 60 seconds. If this keeps happening after an update, restart "
    "macOS and try again."};
constexpr FailureClass kNotEnabled = {
    ret_code::kFSKitUnavailable, "",
    "The Tessara File System extension is not enabled. Turn on \"Tessara File System\" in System "
    "Settings > General > Login Items & Extensions > File System Extensions (open the By Category "
    "view, then click the info button next to File System Extensions)."};
constexpr FailureClass kStaleRecord = {
    ret_code::kMountFailed, "stale_mount_record",
    "macOS still holds a record of a previous mount at this mount point (error 516). Reboot, or "
    "mount the drive under a different name."};
constexpr FailureClass kCouldNotStart = {
    ret_code::kMountFailed, "extension_start_failed",
    "macOS could not start the file system extension (extensionKit error 2). This can happen right "
    "after an update. Restart macOS, then connect again."};
constexpr FailureClass kTwoFactor = {
    ret_code::kSecondFactorRequired, "two_factor_required",
    "This drive needs a two-factor authentication code. Enter the code, then connect again."};
constexpr FailureClass kSignInRejected = {
    ret_code::kConnectFailed, "sign_in_rejected",
    "The storage server rejected the sign-in. Check the account, password, or two-factor settings "
    "of this drive, then connect again."};
constexpr FailureClass kCertificate = {
    ret_code::kCertificateError, "",
    "The storage server's certificate could not be verified. If the server uses a self-signed "
    "certificate, open the drive's settings, turn on \"Ignore certificate errors (self-signed "
    "certificate)\", then connect again."};
constexpr FailureClass kUnreachable = {
    ret_code::kConnectFailed, "server_unreachable",
    "Could not connect to the storage server. Check that the server is reachable and that the "
    "drive's server address is correct, then connect again."};

constexpr std::string_view kSignsOfNotEnabled[] = {"not enabled", "is disabled",
                                                   "unknown file system type", "No FSModule"};

bool Contains(std::string_view text, std::string_view piece) {
  return text.find(piece) != std::string_view::npos;
}

// The words around the number are in the user's language, and so is the closing bracket.
bool HasExtensionKitError2(std::string_view output) {
  constexpr std::string_view kDomain = "com.apple.extensionKit.errorDomain";
  constexpr int kCouldNotStartCode = 2;
  const size_t domain = output.find(kDomain);
  if (domain == std::string_view::npos) return false;
  output.remove_prefix(domain + kDomain.size());
  output = output.substr(0, std::min(output.find_first_of("\n)"), output.find("\uff09")));
  output.remove_prefix(std::min(output.find_first_of("0123456789"), output.size()));
  int code = 0;
  std::from_chars(output.data(), output.data() + output.size(), code);
  return code == kCouldNotStartCode;
}

// The extension reports a failed sign-in as an errno, of which the tool prints the text.
const FailureClass* ClassifySignIn(std::string_view output) {
  if (!Contains(output, "Loading resource")) return nullptr;
  if (Contains(output, platform::kNeedAuthenticatorText)) return &kTwoFactor;
  if (Contains(output, platform::kAuthenticationErrorText)) return &kSignInRejected;
  if (Contains(output, platform::ErrorText(EPROTO))) return &kCertificate;
  return Contains(output, platform::ErrorText(ECONNREFUSED)) ? &kUnreachable : nullptr;
}

// Null for a failure that is not a known one.
const FailureClass* Classify(const platform::ToolResult& failed, bool stale_record) {
  if (failed.timed_out) return &kTimedOut;
  const auto printed = [&](std::string_view piece) { return Contains(failed.output, piece); };
  if (std::ranges::any_of(kSignsOfNotEnabled, printed)) return &kNotEnabled;
  if (printed("Code=516")) return &kStaleRecord;
  if (HasExtensionKitError2(failed.output)) return stale_record ? &kStaleRecord : &kCouldNotStart;
  if (const FailureClass* sign_in = ClassifySignIn(failed.output)) return sign_in;
  return stale_record ? &kStaleRecord : nullptr;
}

bool Succeeded(const platform::ToolResult& run) { return run.status == 0 && !run.timed_out; }

std::string DecodeEntities(std::string text) {
  // "&amp;" last, or what it gives would be decoded again.
  constexpr std::pair<const char*, const char*> kEntities[] = {
      {"&lt;", "<"}, {"&gt;", ">"}, {"&quot;", "\""}, {"&apos;", "'"}, {"&amp;", "&"}};
  for (const auto& [entity, character] : kEntities) replace_all(text, entity, character);
  return text;
}

// The texts that a property list holds under `key`, at any depth.
std::vector<std::string> TextsOfKey(std::string_view plist, const std::string& key) {
  constexpr std::string_view kOpen = "<string>", kClose = "</string>";
  const std::string tag = "<key>" + key + "</key>";
  std::vector<std::string> texts;
  for (size_t at; (at = plist.find(tag)) != std::string_view::npos;) {
    plist.remove_prefix(
        std::min(plist.find_first_not_of(" \t\r\n", at + tag.size()), plist.size()));
    const size_t end = plist.find(kClose);
    if (!plist.starts_with(kOpen) || end == std::string_view::npos) continue;
    texts.push_back(DecodeEntities(std::string(plist.substr(kOpen.size(), end - kOpen.size()))));
  }
  return texts;
}

std::string ShellQuoted(std::string text) {
  replace_all(text, "'", R"('\'')");
  return "'" + text + "'";
}

// Empty when what was found explains nothing.
std::string DescribeObstacle(const std::string& path, uid_t uid,
                             const MountPointObservation& found) {
  const std::string in_the_way =
      " is already at " + path + ", so the drive cannot be mounted there. ";
  if (!found.is_folder) {
    return "Something that is not a folder" + in_the_way +
           "Rename the drive, or move that item away, then connect again.";
  }
  if (found.empty == false) {
    return "A folder that is not empty" + in_the_way +
           "Its contents are not removed automatically. Rename the drive, or move the contents out "
           "of that folder, then connect again.";
  }
  if (found.owner == uid) return {};
  const std::string owner =
      found.owner_name.empty() ? "uid " + std::to_string(found.owner) : found.owner_name;
  const std::string command = "sudo rmdir " + ShellQuoted(path);
  return "A folder owned by another user (" + owner + ")" + in_the_way +
         (found.empty == true ? "Remove it in Terminal with " + command +
                                    ", or rename the drive, then connect again."
                              : "If it is empty, remove it in Terminal with " + command +
                                    "; otherwise rename the drive. Then connect again.");
}

}  // namespace

MountFailure ClassifyMountFailure(const platform::ToolResult& run, bool stale_record) {
  if (Succeeded(run)) return {};
  if (const FailureClass* known = Classify(run, stale_record)) return *known;
  return {
      ret_code::kConnectFailed,
      "mount failed: " + (run.output.empty() ? "exit " + std::to_string(run.status) : run.output)};
}

bool LiveFSSettingsHasMountRecord(std::string_view settings, const std::string& mount_path,
                                  std::string_view boot_id) {
  if (mount_path.empty()) return false;
  const auto boots = TextsOfKey(settings, "bootUUID");
  const bool can_tell_boot = !boot_id.empty() && !boots.empty() && !boots.front().empty();
  if (can_tell_boot && !EqualsIgnoreCase(boots.front(), boot_id)) return false;
  return std::ranges::any_of(TextsOfKey(settings, "mountedOn"), [&](const std::string& recorded) {
    return remove_tail_slashes(recorded) == remove_tail_slashes(mount_path);
  });
}

bool ShouldRetryFSKitMount(const platform::ToolResult& run) {
  return !Succeeded(run) && Classify(run, /*stale_record=*/false) == &kCouldNotStart;
}

MountOutcome RunFSKitMountWithRetry(const std::function<platform::ToolResult()>& run,
                                    const std::function<bool(int)>& may_retry,
                                    const std::function<void(std::chrono::milliseconds)>& sleep) {
  for (int attempt = 1;; ++attempt) {
    platform::ToolResult result = run();
    if (attempt == kMountAttempts || !ShouldRetryFSKitMount(result) || !may_retry(attempt + 1)) {
      return {std::move(result), attempt};
    }
    sleep(kPauseBetweenMountAttempts);
  }
}

MountPointObservation ObserveMountPoint(const std::string& path) {
  struct stat status;
  if (lstat(path.c_str(), &status) != 0) return {};
  MountPointObservation found{.exists = true,
                              .is_folder = S_ISDIR(status.st_mode),
                              .is_link = S_ISLNK(status.st_mode),
                              .owner = status.st_uid,
                              .owner_name = platform::UserName(status.st_uid)};
  if (found.is_folder) {
    std::error_code error;
    const bool empty = std::filesystem::is_empty(path, error);
    if (!error) found.empty = empty;
  }
  return found;
}

MountFailure DescribeMountPointCreateFailure(int error, const std::string& path, uid_t uid,
                                             const MountPointObservation& found) {
  std::string message = error == EEXIST && found.exists ? DescribeObstacle(path, uid, found) : "";
  if (message.empty()) {
    message = "Could not create the mount point " + path + ": errno " + std::to_string(error) + ".";
  }
  return {ret_code::kMountFailed, message};
}
