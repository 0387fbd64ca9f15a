#include "filesystem/operations/backup_guard.h"

#include "common/log.h"
#include "filesystem/operations/file_operation.h"

namespace {

// A file that is just being closed, or deleted, looks for a moment like one that has failed.
constexpr std::chrono::milliseconds kLongestFalseFailure{1000};

}  // namespace

BackupGuard::BackupGuard(std::shared_ptr<FileOperation> document, std::string backup_id)
    : document_(std::move(document)), backup_id_(std::move(backup_id)) {}

GuardAnswer BackupGuard::operator()(GuardQuestion question) {
  const UploadProbe probe = Probe();
  const std::string path = document_->BuildPath('/');
  // What wants the backup's name is going to overwrite it, and may be the document itself.
  if (probe == UploadProbe::kLanded || question.name_wanted) {
    TS_LOG(DEBUG, kLogFileSystem,
           "B-PATHOP DELETE guard passed: replacement PUT for '%s' landed (waited=%lldms) - "
           "deleting backup %s",
           path.c_str(), WaitedMs(), backup_id_.c_str());
    return GuardAnswer::kDelete;
  }
  const bool is_unmounting = document_->GetFileSystem()->IsGoingAway();
  if (probe == UploadProbe::kUnderWay && !is_unmounting) return GuardAnswer::kNotYet;
  // Its upload goes on then, unless the user has given it up.
  if (probe == UploadProbe::kFailed && !is_unmounting && document_->jobs().AwaitsServer() &&
      document_->IsModified())
    return GuardAnswer::kAwaitServer;

  TS_LOG(ERROR, kLogFileSystem,
         "B-PATHOP DELETE SKIPPED (safe-save backup guard): replacement PUT for '%s' did not land "
         "(%s, waited=%lldms) - keeping backup on the server: %s",
         path.c_str(),
         probe == UploadProbe::kFailed ? "upload failed" : "still in flight at the unmount",
         WaitedMs(), backup_id_.c_str());
  return GuardAnswer::kKeep;
}

UploadProbe BackupGuard::Probe() {
  if (document_->jobs().IsGivenUpSince(start_)) return UploadProbe::kFailed;
  if (document_->IsUnlinked()) {
    // The next save has replaced it, or the user wants neither.
    const auto next = document_->FindSiblingByName(document_->SnapshotFilename());
    if (!next || next->IsFolder() || next->IsOfflineOnly()) return UploadProbe::kLanded;
    document_ = next;
  }
  const UploadProbe probe = document_->jobs().ProbeSafeSaveUpload();
  if (probe != UploadProbe::kFailed) {
    failed_since_.reset();
    return probe;
  }
  if (!failed_since_) failed_since_ = Clock::now();
  return Clock::now() - *failed_since_ < kLongestFalseFailure ? UploadProbe::kUnderWay : probe;
}

long long BackupGuard::WaitedMs() const {
  return (Clock::now() - start_) / std::chrono::milliseconds(1);
}

DeleteGuard OnlyIfKnown(DeleteGuard guard) {
  return [guard = std::move(guard)](GuardQuestion question) {
    const GuardAnswer answer = guard ? guard(question) : GuardAnswer::kDelete;
    return answer == GuardAnswer::kDelete ? GuardAnswer::kDeleteIfKnown : answer;
  };
}
