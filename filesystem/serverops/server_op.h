// One delete or move on the server, with all its attempts: after a failure the server is asked what
// has become of the item. The functions block for as long as their Patience says.
#pragma once

#include <functional>
#include <memory>
#include <string>

#include "common/protocol.h"
#include "filesystem/serverops/server_places.h"
#include "filesystem/serverops/server_return.h"

// Where the upload of a file stands.
enum class UploadProbe { kUnderWay = 0, kLanded = 1, kFailed = 2 };

// Holds a queued delete back. It is asked again and again, on the meta queue, and never waits.
struct GuardQuestion {
  bool name_wanted = false;    // Something stands in line behind the delete.
  bool folder_wanted = false;  // A folder above waits to be moved.
};
enum class GuardAnswer {
  kNotYet,
  kAwaitServer,  // Not before the server answers again.
  kDelete,
  kDeleteIfKnown,  // Asks the server first, and spares what somebody has saved since.
  kKeep,
  kHandedOn,  // Another delete has taken its place.
};
using DeleteGuard = std::function<GuardAnswer(GuardQuestion)>;

// What keeps the delete of an upload's leftover from hitting a file that took the name since.
struct LeftoverChecks {
  std::function<bool()> still_unclaimed;  // Asked before every attempt.
  std::function<bool()> may_still_hold;   // The name was never taken since the delete was queued.
  bool retry_only_while_held = false;     // An unconfirmed attempt is repeated only then.
  Spared spared = Spared::kOthersWork;
  bool in_doubt = false;  // The server is asked before the first attempt, too.
  // Called when a program waits for the name or the folder before all of the leftover has been read
  // back. May be empty.
  std::function<void()> postpone;
  std::function<bool()> may_postpone;  // Asked as soon as one waits.
};

struct ServerMove {
  std::string source_id;
  std::string target_dir;
  // Its name is the new one, its parent the folder that it leaves. It may have kAttrMustBeNew.
  _FS_FILE_V2 item;
  _FS_FILE_V2 replaced;  // What the server last told of the file that has the new name, if any.
  bool changes_folder = false;
  bool may_be_done = false;  // An earlier attempt has ended without the server's word.
  bool in_doubt = false;     // Somebody may have worked there since the last look.
};

struct DeleteOutcome {
  AERROR result = AERROR::SUCCESS;
  std::string message;         // The connector's, after a failure.
  bool is_unanswered = false;  // It failed for want of an answer, and may be done.
};
using FailureReport = std::function<void(const DeleteOutcome&)>;
struct MoveOutcome {
  AERROR result = AERROR::SUCCESS;
  std::string message;         // The connector's, after a failure.
  bool source_lost = false;    // It failed, and the item is not under its old name either.
  bool is_unanswered = false;  // As of a delete.
  _FS_FILE_V2 item;            // The moved item, after a success.
};

// A failure is logged. ALREADY_EXISTS when somebody has saved the file meanwhile: that is asked
// before each further attempt, and before the first when it is `in_doubt`. FILE_NOT_FOUND: it was
// gone before the first.
DeleteOutcome RunServerDelete(const std::shared_ptr<IProtocol_V2>& server, const _FS_FILE_V2& item,
                              const Patience& patience, bool in_doubt = false);
// `check_empty` is asked before every attempt: many services delete a folder with all that is in
// it.
DeleteOutcome RunFolderDelete(const std::shared_ptr<IProtocol_V2>& server, const _FS_FILE_V2& item,
                              const std::function<AERROR()>& check_empty, const Patience& patience);
// `overtaken` tells whether a move onto the name has stopped waiting for this delete. It is no
// failure when the name has been taken on this drive; by somebody else it is ALREADY_EXISTS. Who
// closes `reading` has it postponed, unless it is about to be deleted.
DeleteOutcome RunLeftoverDelete(const std::shared_ptr<IProtocol_V2>& server,
                                const _FS_FILE_V2& item, const LeftoverChecks& checks,
                                const std::function<bool()>& overtaken, const Patience& patience,
                                bool in_doubt, const std::shared_ptr<_FS_HANDLE>& reading);
// `tag` begins the log lines.
MoveOutcome RunServerMove(const std::shared_ptr<IProtocol_V2>& server, const ServerMove& move,
                          const char* tag, const Patience& patience = {});

// GetFileInfo for an item of the kind of `like`, which some services need to know; as
// LookBeforeChange.
AERROR LookUpItem(IProtocol_V2& protocol, const std::string& id, const _FS_FILE_V2& like,
                  _FS_FILE_V2* found, std::string* message = nullptr);

// Only to learn whether the server is there. A folder is listed where the connector may know it
// without the server: that can take long.
AERROR AskAbout(IProtocol_V2& protocol, const _FS_FILE_V2& item);
// DIR_NOT_EMPTY when the folder has any item; as LookBeforeChange. Both ask for a listing: no
// connector may have it in the background.
AERROR CheckFolderEmpty(IProtocol_V2& protocol, const std::string& folder_id);
// ALREADY_EXISTS when the folder has an item of that name, and SUCCESS when it has none.
AERROR CheckNameFree(IProtocol_V2& protocol, const std::string& folder_id, const std::string& name);

// GetFileInfo into a record that holds what the server said last. Some services only tell that the
// item exists, and leave the rest alone: a blank record would then pass for an empty file.
AERROR RefreshItem(IProtocol_V2& protocol, const std::string& id, _FS_FILE_V2* known,
                   std::string* message);

// Whose the copy is that a look-up has `found`, as `read` tells from its content. That takes
// minutes on a slow line, and somebody may save the file meanwhile: so it counts only for what
// still has that size and time. What has others is read once more.
Whose JudgeContent(IProtocol_V2& protocol, const std::string& id, _FS_FILE_V2* found,
                   const std::function<Whose()>& read);

// What a change relies on. An answer is as old as its question, and somebody may have saved the
// file since: so `look` is repeated once when it has taken long.
AERROR LookBeforeChange(const IProtocol_V2& protocol, const std::function<AERROR()>& look);
