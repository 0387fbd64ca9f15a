// The spool's folder, and the file routines that its operations share. Failures are logged here.
//
//   <uuid>.json, <uuid>.bin               an entry: its record (the sidecar) and the file's bytes
//   <uuid>.json.intent, <uuid>.bin.part   the same while it is being written
//   ahead/       close-time records, in the form of entries that are being written
//   forgotten/   entries that must not be uploaded: deleted, cancelled or replaced files
//   failed/      what a crash has left incomplete
#pragma once

#include <sys/types.h>

#include <string>
#include <string_view>
#include <vector>

#include "platform/logger.h"

namespace tsspool {

inline constexpr char kSidecarSuffix[] = ".json";
inline constexpr char kIntentSuffix[] = ".json.intent";
inline constexpr mode_t kFolderMode = 0700;
inline constexpr mode_t kFileMode = 0600;

inline std::string AheadDir(const std::string& dir) { return dir + "/ahead"; }
inline std::string ForgottenDir(const std::string& dir) { return dir + "/forgotten"; }
inline std::string FailedDir(const std::string& dir) { return dir + "/failed"; }

// The paths of one entry's files in one folder.
struct EntryFiles {
  EntryFiles(const std::string& dir, const std::string& uuid) : base(dir + "/" + uuid) {}

  const std::string base;
  const std::string sidecar = base + kSidecarSuffix;
  const std::string payload = base + ".bin";
  const std::string intent = base + kIntentSuffix;
  const std::string partial = base + ".bin.part";
};

// Creates the folder with its missing parents, and closes it to other users.
[[nodiscard]] bool EnsureSpoolDir(const std::string& dir);
// The same for a folder directly below it; `failure` begins the line in the log.
[[nodiscard]] bool EnsureSubfolder(const std::string& path, const char* failure);

// The names of the folder's regular files that end in `suffix`, without it; in no order.
std::vector<std::string> ListFiles(const std::string& dir, std::string_view suffix = {});

long long StatSize(const std::string& path);  // -1 when it is missing.

// Replaces a record whole; after a failure the old one stands.
[[nodiscard]] bool ReplaceSidecar(const std::string& path, const std::string& text, bool sync);
[[nodiscard]] bool FsyncPath(const std::string& path);
// Whether the file is gone, also when it never was there.
bool RemoveQuietly(const std::string& path, const char* failure = "spool cleanup remove failed");

// Makes `target` hold the first `size` bytes of `source`: as a clone where the disk can, else as a
// copy. That grows from front to back, so a target of the right size is whole whenever the process
// dies. A failure leaves no target.
[[nodiscard]] bool CloneFitted(const std::string& source, const std::string& target,
                               long long size);

// Logs the text with the path and errno. Always false.
bool LogFailure(const char* text, const std::string& path);
inline LOGLEVEL LevelOf(bool done) { return done ? LOGLEVEL::MESSAGE : LOGLEVEL::ERROR; }

}  // namespace tsspool
