// One delete or move on the server, checked by a look-up when it fails and retried where that
// helps. The functions block for as long as the server and the pauses take.
#pragma once

#include <atomic>
#include <chrono>
#include <functional>
#include <string>

#include "common/protocol.h"
#include "filesystem/serverops/server_places.h"

// Where the upload of a file stands.
enum class UploadProbe { kUnderWay = 0, kLanded = 1, kFailed = 2 };

// Holds a queued delete back. It is asked again and again, on the meta queue, and never waits.
struct GuardQuestion {
  bool name_wanted = false;    // Something stands in line behind the delete.
  bool folder_wanted = false;  // A folder above waits to be moved or deleted.
};
enum class GuardAnswer {
  kNotYet,
  kAwaitServer,  // Not before the server answers again.
  kDelete,
  kDeleteIfKnown,  // Asks the server first, and spares what somebody has saved since.
  kKeep,
};
using DeleteGuard = std::function<GuardAnswer(GuardQuestion)>;

// At a change that a busy server has not taken (RETRY), with 1, 2, 4 and 8 s between them.
inline constexpr int kAttemptsAtBusyServer = 5;

// Until then, an attempt at a server that can't even be asked about the item is not counted.
using OutageDeadline = platform::TimePoint;

// What a save by rename outlasts.
inline constexpr std::chrono::seconds kShortOutage{3};
// What a change outlasts that its program was told is done, or that must not end halfway.
inline constexpr std::chrono::seconds kRestart{30};
// For a look before or after one: asks again until the server has answered or that time is over,
// and at least once more.
AERROR RideOutOutage(const std::function<AERROR()>& look,
                     std::chrono::milliseconds patience = kShortOutage);

// What keeps the delete of an upload's leftover from hitting a file that took the name since.
struct LeftoverChecks {
  std::function<bool()> still_unclaimed;  // Asked before every attempt.
  std::function<bool()> may_still_hold;   // The name was never taken since the delete was queued.
  bool retry_only_while_held = false;     // An unconfirmed attempt is repeated only then.
  Spared spared = Spared::kOthersWork;
  bool in_doubt = false;  // The server is asked before the first attempt, too.
};

struct ServerMove {
  std::string source_id;
  std::string target_dir;
  // Its name is the new one, its parent the folder that it leaves. It may have kAttrMustBeNew.
  _FS_FILE_V2 item;
  _FS_FILE_V2 replaced;  // What the server last told of the file that has the new name, if any.
  bool changes_folder = false;
  bool retry = true;  // After a failure that may pass. At a busy server it is repeated anyway.
  bool may_be_done = false;  // An earlier attempt has ended without the server's word.
  OutageDeadline outage_deadline = {};
};

struct DeleteOutcome {
  AERROR result = AERROR::SUCCESS;
  bool is_unanswered = false;  // It failed for want of an answer, and may be done.
};
struct MoveOutcome {
  AERROR result = AERROR::SUCCESS;
  std::string message;         // The connector's, after a failure.
  bool source_lost = false;    // It failed, and the item is not under its old name either.
  bool is_unanswered = false;  // As of a delete.
  _FS_FILE_V2 item;            // The moved item, after a success.
};

// A failure is logged. ALREADY_EXISTS when somebody has saved the file meanwhile: that is asked
// before each further attempt, and before the first when it is `in_doubt`. Once `is_told`, as
// failed, nothing more is sent.
DeleteOutcome RunServerDelete(IProtocol_V2& protocol, const _FS_FILE_V2& item,
                              OutageDeadline outage_deadline = {}, bool in_doubt = false,
                              const std::atomic<bool>* is_told = nullptr);
// `overtaken` tells whether a move onto the name has stopped waiting for this delete. It is no
// failure when the name has been taken on this drive; by somebody else it is ALREADY_EXISTS.
DeleteOutcome RunLeftoverDelete(IProtocol_V2& protocol, const _FS_FILE_V2& item,
                                const LeftoverChecks& checks,
                                const std::function<bool()>& overtaken,
                                OutageDeadline outage_deadline, bool in_doubt = false,
                                const std::atomic<bool>* is_told = nullptr);
// `tag` begins the log lines.
MoveOutcome RunServerMove(IProtocol_V2& protocol, const ServerMove& move, const char* tag);

// GetFileInfo for an item of the kind of `like`, which some services need to know.
AERROR LookUpItem(IProtocol_V2& protocol, const std::string& id, const _FS_FILE_V2& like,
                  _FS_FILE_V2* found, std::string* message = nullptr);

// Only to learn whether the server is there. Folders are listed: many connectors know without it
// that there is a root, or another folder at the top.
AERROR AskAbout(IProtocol_V2& protocol, const _FS_FILE_V2& item);

// GetFileInfo into a record that holds what the server said last. Some services only tell that the
// item exists, and leave the rest alone: a blank record would then pass for an empty file.
AERROR RefreshItem(IProtocol_V2& protocol, const std::string& id, _FS_FILE_V2* known,
                   std::string* message);
