#include "filesystem/dormant/spool/write.h"

#include <fcntl.h>
#include <sys/file.h>
#include <sys/stat.h>

#include "common/crypto.h"
#include "common/log.h"
#include "common/scope_exit.h"
#include "filesystem/dormant/spool/folder.h"
#include "platform/disk.h"
#include "platform/system.h"

namespace tsspool {
namespace {

bool FillIntent(int fd, const std::string& path, const std::string& text, bool sync) {
  if (fchmod(fd, kFileMode) != 0) return LogFailure("spool intent chmod 0600 failed", path);
  errno = platform::WriteAt(fd, text.data(), text.size(), 0);
  if (errno != 0) return LogFailure("spool intent write failed", path);
  return !sync || platform::FlushToDisk(fd) == 0 || LogFailure("spool intent fsync failed", path);
}

}  // namespace

platform::UniqueFd CreateIntent(const std::string& path, const Entry& entry, bool sync) {
  platform::UniqueFd file(open(path.c_str(), O_WRONLY | O_CREAT | O_EXCL | O_CLOEXEC, kFileMode));
  if (!file) {
    LogFailure("spool intent open failed", path);
    return {};
  }
  if (flock(file.get(), LOCK_EX) != 0) LogFailure("spool intent flock failed", path);
  if (FillIntent(file.get(), path, BuildSidecarText(entry, platform::BootId()), sync)) return file;
  RemoveQuietly(path);
  return {};
}

bool CommitPayload(const std::string& partial, const std::string& payload, RoomClaim& claim) {
  if (chmod(partial.c_str(), kFileMode) != 0) {
    return LogFailure("spool payload chmod 0600 failed", partial);
  }
  return FsyncPath(partial) && (claim.RenameAndRelease(partial, payload) ||
                                LogFailure("spool payload rename failed", payload));
}

AERROR Write(const std::string& dir, const Entry& entry, const PayloadWriter& save,
             std::string* out_uuid, long long reservation) {
  RoomClaim claim(reservation);
  if (!EnsureSpoolDir(dir)) return AERROR::FOLDER_CREATION_FAILED;
  const std::string uuid = NewUUID();
  const EntryFiles files(dir, uuid);
  const platform::UniqueFd intent = CreateIntent(files.intent, entry, true);
  if (!intent) return AERROR::SAVE_FAILED;
  ScopeExit clean_up([&] {
    for (const std::string& path : {files.partial, files.payload, files.intent})
      RemoveQuietly(path);
  });

  claim.Bind(files.partial);
  AERROR saved = save(files.partial);
  // Whoever resumes an entry trusts its payload.
  if (saved == AERROR::SUCCESS && StatSize(files.partial) != entry.size)
    saved = AERROR::SAVE_FAILED;
  if (saved != AERROR::SUCCESS) {
    TS_LOG(ERROR, kLogCache, "spool payload save failed for %s: %d", entry.remote_path.c_str(),
           saved);
    return saved;
  }
  if (!CommitPayload(files.partial, files.payload, claim)) return AERROR::SAVE_FAILED;
  if (rename(files.intent.c_str(), files.sidecar.c_str()) != 0) {
    LogFailure("spool sidecar rename failed", files.sidecar);
    return AERROR::SAVE_FAILED;
  }
  clean_up.Cancel();
  if (out_uuid) *out_uuid = uuid;
  return AERROR::SUCCESS;
}

}  // namespace tsspool
