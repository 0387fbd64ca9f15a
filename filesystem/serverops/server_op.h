// One delete or move on the server, checked by a look-up when it fails and retried where that
// helps. The functions block for as long as the server and the pauses take.
#pragma once

#include <functional>
#include <string>

#include "common/protocol.h"

// Where the upload of a file stands.
enum class UploadProbe { kUnderWay = 0, kLanded = 1, kFailed = 2 };

// An editor has renamed its document to a backup name, written the document anew and now deletes
// the backup. That must stay on the server until the new document is there.
struct SafeSaveGuard {
  // Waits at most that many milliseconds for the new document's upload. Empty: no guard.
  std::function<UploadProbe(unsigned long long)> await_replacement;
  std::string replacement_path;
  unsigned long long budget_ms = 0;
};

// What keeps the delete of an upload's leftover from hitting a file that took the name since.
struct LeftoverChecks {
  std::function<bool()> still_unclaimed;  // Asked before every attempt.
  std::function<bool()> may_still_hold;   // The name was never taken since the delete was queued.
  bool retry_only_while_held = false;     // An unconfirmed attempt is repeated only then.
};

struct ServerMove {
  std::string source_id;
  std::string target_dir;
  _FS_FILE_V2 item;  // Its name is the new one, its parent the folder that it leaves.
  bool changes_folder = false;
  bool retry = true;  // Not while a program waits for the answer.
};

struct MoveOutcome {
  AERROR result = AERROR::SUCCESS;
  std::string message;       // The connector's, after a failure.
  bool source_lost = false;  // It failed, and the item is not under its old name either.
  _FS_FILE_V2 item;          // The moved item, after a success.
};

// A failure is logged. It is none when the guard keeps the item.
AERROR RunServerDelete(IProtocol_V2& protocol, const _FS_FILE_V2& item, const SafeSaveGuard& guard);
// `overtaken` tells whether a move onto the name has stopped waiting for this delete.
void RunLeftoverDelete(IProtocol_V2& protocol, const _FS_FILE_V2& item,
                       const LeftoverChecks& checks, const std::function<bool()>& overtaken);

// `tag` begins the log lines.
MoveOutcome RunServerMove(IProtocol_V2& protocol, const ServerMove& move, const char* tag);

// GetFileInfo for an item of the kind of `like`, which some services need to know.
AERROR LookUpItem(IProtocol_V2& protocol, const std::string& id, const _FS_FILE_V2& like,
                  _FS_FILE_V2* found, std::string* message = nullptr);

// GetFileInfo into a record that holds what the server said last. Some services only tell that the
// item exists, and leave the rest alone: a blank record would then pass for an empty file.
AERROR RefreshItem(IProtocol_V2& protocol, const std::string& id, _FS_FILE_V2* known,
                   std::string* message);

// FTP and SFTP, which work on the server's own files: an upload empties the old copy first.
bool WritesInPlace(IProtocol_V2& protocol);

// Whether an item keeps its id when it is renamed or moved.
inline bool HasLastingIds(IProtocol_V2& protocol) {
  return !(protocol.GetFeature() & (kFeaturePathIds | kFeatureStoredPathIds));
}
