// The keep folder: copies of files that could not be uploaded, for the user to pick up.
//
// <root>/<drive>/<time stamp>/<path on the drive>, with one line of JSON for each event in the
// batch's kept.jsonl. One configuration serves the process; one lock serialises every call, whole
// copies included.
#pragma once

#include <functional>
#include <stop_token>
#include <string>

#include "common/aerror.h"

namespace tskeep {

// An empty root switches keeping off. The next file begins a new batch.
void Configure(const std::string& root, const std::string& drive);
bool IsConfigured();
std::string ConfiguredDrive();

// Writes a file's content to the local path that it is given. After CANCEL the file still needs its
// copy, and the user is told nothing.
using Reader = std::function<AERROR(const std::string& target)>;

// Keeps the `size` bytes of the drive's file `path` ("/docs/a.txt"): as a clone of `source`, a
// complete cache file (may be empty), else through `reader`.
struct Request {
  std::string path;
  long long size = 0;
  bool new_file = false;
  std::string source;
  Reader
      reader;  // Without one, a file that needs a copy gets kNeedsCopy and no line in the journal.
  bool source_is_final =
      false;                    // Nobody changes it any more, so a hard link is as good as a clone.
  std::string drive;            // Empty: the configured one.
  bool may_be_damaged = false;  // The user gets the file, but it isn't called kept.
  std::string link_target;      // Keeps a symbolic link; only `path` and `new_file` count then.
};
struct Outcome {
  std::string copy;  // Its path; empty for none.
  // Why there is none: "bad_path", "mkdir_failed", "name_taken", "no_space" or "copy_failed"; or
  // "damaged", when the copy may be.
  std::string reason;
  bool in_journal = false;  // Only so does the user hear of it.
};
// Nothing has been decided, nor told: KeepLeftovers sees to the file.
inline constexpr char kNeedsCopy[] = "needs_copy";
Outcome Keep(const Request& request);

// Records what a cut upload has left on the server: "none", "left", "deleted", "unknown" or
// "may_be_cut". A negative `server_size` is unknown.
void NoteServer(const std::string& path, const std::string& outcome, long long server_size,
                long long sent);

// Makes `destination` a copy-on-write clone of the first `size` bytes of `source`. False, and no
// file, where the disk can't clone or the source is shorter.
bool CloneCompleteFile(const std::string& source, const std::string& destination, long long size);
// A reader's work: copies the first `size` bytes. CANCEL at a stop.
AERROR CopyFile(const std::string& source, long long size, const std::string& destination,
                const std::stop_token& stop);

}  // namespace tskeep
