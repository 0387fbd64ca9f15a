#include "filesystem/dormant/spool/recovery.h"

#include <fcntl.h>
#include <sys/file.h>
#include <sys/stat.h>

#include <algorithm>
#include <ctime>

#include "common/log.h"
#include "filesystem/dormant/spool/config.h"
#include "filesystem/dormant/spool/folder.h"
#include "filesystem/dormant/spool/supersede.h"
#include "filesystem/dormant/spool/write.h"
#include "platform/system.h"

namespace tsspool {
namespace {

// A folder that may hold intents, and where they go.
struct RecoverLevel {
  std::string scan;
  std::string commit;
  std::string quarantine;
  bool supersede;
  bool ahead;
  const char* label;
};

// One intent whose writer is gone.
class Interrupted {
 public:
  Interrupted(const RecoverLevel& level, const std::string& uuid, JsonObject record)
      : level_(level), uuid_(uuid), record_(std::move(record)) {}

  bool Settle(const std::string& volume_key);

 private:
  const char* ReasonToDistrust(long long have) const;
  bool Promote();
  bool Commit(const char* event);
  bool Quarantine(long long have, const char* reason);

  const RecoverLevel& level_;
  const std::string uuid_;
  JsonObject record_;
  const Entry entry_ = EntryOf(record_);
  const EntryFiles found_{level_.scan, uuid_};
  const EntryFiles target_{level_.commit, uuid_};
};

bool Interrupted::Settle(const std::string& volume_key) {
  if (entry_.volume_key != volume_key) {
    TS_LOG(ERROR, kLogCache,
           "SPOOL-RECOVER-FOREIGN intent=%s volume_key=%s (this volume %s) -- left as is",
           found_.intent.c_str(), entry_.volume_key.c_str(), volume_key.c_str());
    return false;
  }
  // Such a record is not locked while its upload waits.
  if (level_.ahead && !entry_.session.empty() && entry_.session == SessionId()) return false;

  if (StatSize(target_.sidecar) >= 0) {
    RemoveQuietly(found_.intent);
    TS_LOG(MESSAGE, kLogCache, "SPOOL-RECOVER-STALE path=%s uuid=%s -- already committed",
           entry_.remote_path.c_str(), uuid_.c_str());
    return true;
  }
  if (StatSize(target_.payload) >= 0) {
    return Commit("COMMIT") || LogFailure("SPOOL-RECOVER commit failed", target_.sidecar);
  }
  const long long have = StatSize(found_.partial);
  const char* const reason = ReasonToDistrust(have);
  return reason ? Quarantine(have, reason) : Promote();
}

// Null for a whole payload. It was never flushed: after a restart of the machine the right size
// proves nothing.
const char* Interrupted::ReasonToDistrust(long long have) const {
  if (have < 0) return "no_payload";
  if (have != entry_.size) return have < entry_.size ? "partial" : "size_mismatch";
  const std::string boot = platform::BootId();
  const std::string written_in = record_.TextAt("boot_id");
  if (boot.empty() || written_in.empty()) return "unknown_boot";
  return boot == written_in ? nullptr : "other_boot";
}

bool Interrupted::Promote() {
  RoomClaim none(0);  // The cap does not turn away the only copy.
  if (CommitPayload(found_.partial, target_.payload, none) && Commit("PROMOTE")) return true;
  TS_LOG(ERROR, kLogCache, "SPOOL-RECOVER promote failed: %s (errno %d) -- left as is",
         found_.base.c_str(), errno);
  return false;
}

bool Interrupted::Commit(const char* event) {
  if (level_.ahead && !FsyncPath(found_.intent)) return false;
  if (rename(found_.intent.c_str(), target_.sidecar.c_str()) != 0) return false;
  TS_LOG(MESSAGE, kLogCache, "SPOOL-RECOVER-%s path=%s uuid=%s size=%lld dir=%s", event,
         entry_.remote_path.c_str(), uuid_.c_str(), entry_.size, level_.label);
  if (level_.supersede) RemoveSuperseded(level_.commit, entry_, uuid_, "recover");
  return true;
}

bool Interrupted::Quarantine(long long have, const char* reason) {
  const EntryFiles aside(level_.quarantine, uuid_);
  // An earlier run has died just before its last step.
  if (have < 0 && StatSize(aside.sidecar) >= 0) return RemoveQuietly(found_.intent);

  const long long present = std::max(have, 0LL);
  record_.Insert("incomplete", true);
  record_.Insert("incomplete_reason", reason);
  record_.Insert("present_size", present);
  record_.Insert("quarantined_at", time(nullptr));
  if (!EnsureSpoolDir(level_.quarantine) ||
      !ReplaceSidecar(aside.sidecar, record_.ToText(), true)) {
    return false;
  }
  if (have >= 0 && rename(found_.partial.c_str(), aside.partial.c_str()) != 0) {
    return LogFailure("SPOOL-RECOVER payload move failed", found_.partial + " -> " + aside.partial);
  }
  RemoveQuietly(found_.intent);
  TS_LOG(ERROR, kLogCache,
         "SPOOL-RECOVER-INCOMPLETE path=%s uuid=%s reason=%s have=%lld size=%lld -- moved to %s, "
         "not uploaded",
         entry_.remote_path.c_str(), uuid_.c_str(), reason, present, entry_.size,
         level_.quarantine.c_str());
  return true;
}

bool StillHasName(int fd, const std::string& path) {
  struct stat opened, named;
  return fstat(fd, &opened) == 0 && stat(path.c_str(), &named) == 0 &&
         opened.st_dev == named.st_dev && opened.st_ino == named.st_ino;
}

bool SettleIntent(const RecoverLevel& level, const std::string& uuid,
                  const std::string& volume_key) {
  const std::string path = EntryFiles(level.scan, uuid).intent;
  const platform::UniqueFd intent(open(path.c_str(), O_RDONLY | O_CLOEXEC));
  if (!intent) return false;
  if (flock(intent.get(), LOCK_EX | LOCK_NB) != 0) {
    TS_LOG(MESSAGE, kLogCache, "SPOOL-RECOVER-BUSY uuid=%s -- a live Write still holds it",
           uuid.c_str());
    return false;
  }
  if (!StillHasName(intent.get(), path)) return false;  // Its writer has just finished.
  std::optional<JsonObject> record = ReadRecord(path);
  if (!record) {
    TS_LOG(ERROR, kLogCache, "SPOOL-RECOVER-UNREADABLE intent=%s -- left as is", path.c_str());
    return false;
  }
  return Interrupted(level, uuid, std::move(*record)).Settle(volume_key);
}

}  // namespace

int RecoverInterrupted(const std::string& dir, const std::string& volume_key) {
  if (dir.empty()) return 0;
  const std::string forgotten = ForgottenDir(dir);
  const RecoverLevel levels[] = {
      {dir, dir, FailedDir(dir), true, false, "top"},
      {forgotten, forgotten, forgotten, false, false, "forgotten"},
      {AheadDir(dir), dir, FailedDir(dir), true, true, "ahead"},
  };
  int settled = 0;
  for (const RecoverLevel& level : levels) {
    for (const std::string& uuid : ListFiles(level.scan, kIntentSuffix)) {
      settled += SettleIntent(level, uuid, volume_key);
    }
  }
  if (settled > 0) {
    TS_LOG(MESSAGE, kLogCache, "SPOOL-RECOVER dir=%s recovered=%d (tessara3#1340)", dir.c_str(),
           settled);
  }
  return settled;
}

}  // namespace tsspool
