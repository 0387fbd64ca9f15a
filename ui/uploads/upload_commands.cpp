// Retry, cancel and save, for one failed upload or many.
#include "ui/log/ts_log.h"
#include "ui/state/worker.h"
#include "ui/uploads/upload_save.h"
#include "ui/uploads/uploads_controller.h"
#include "ui/uploads/uploads_repository.h"

namespace ui {
namespace {

// So many items that need no waiting may follow each other before the window has its turn.
constexpr int kItemsPerTurn = 200;

struct NeedsMount {};

QString nameOf(UploadAction action) {
  return action == UploadAction::cancel  ? "cancel"
         : action == UploadAction::retry ? "retry"
                                         : "saveAs";
}

Task<> nextTurn() {
  const Completer<> turn;
  postToLoop([turn] { turn.complete(); });
  return turn.wait();
}

// The service's code, when that says that the drive no longer has the content.
std::optional<int> codeOfGoneContent(const std::exception_ptr& error) try {
  std::rethrow_exception(error);
} catch (const UploadCommandException& refusal) {
  return refusal.contentIsGone() ? refusal.code : std::nullopt;
} catch (...) {
  return std::nullopt;
}

}  // namespace

Task<> UploadsController::retry(QStringList keys) {
  return runBatch(keys, UploadAction::retry, [this](Job job) { return retryJob(job); });
}

Task<> UploadsController::cancel(QStringList keys, qint64 lastArrival) {
  return runBatch(keys, UploadAction::cancel, [this, lastArrival](Job job) {
    return job.arrival > lastArrival ? readyTask(false) : cancelJob(job);
  });
}

Task<> UploadsController::saveOne(QString key, QString targetPath) {
  return runBatch({key}, UploadAction::saveAs,
                  [this, targetPath](Job job) { return saveJob(job, targetPath, nullptr); });
}

Task<> UploadsController::saveToFolder(QString folder, QStringList keys) {
  return runBatch(keys, UploadAction::saveAs,
                  [this, folder, targets = std::make_shared<FreeSaveTargets>()](Job job) {
                    return saveJob(job, saveTargetFor(folder, job.item->originPath), targets);
                  });
}

Task<> UploadsController::runBatch(QStringList keys, UploadAction action, Command command) {
  if (keys.isEmpty()) co_return;
  const QPointer alive(this);
  const int generation = generation_;
  live_.commandError.reset();
  live_.batchTotal += keys.size();
  publish();

  UploadCommandError counts;
  int& not_mounted = action == UploadAction::saveAs ? counts.saveNeedsMount : counts.needsMount;
  for (int done = 1; done <= keys.size(); ++done) {
    const Outcome outcome = co_await runOne(keys.at(done - 1), action, command);
    if (done % kItemsPerTurn == 0) co_await nextTurn();
    if (!alive || generation != generation_) co_return;
    counts.skipped += outcome == Outcome::skipped;
    counts.failed += outcome == Outcome::failed;
    not_mounted += outcome == Outcome::needsMount;
    ++live_.batchDone;
    if (done < keys.size()) publishSoon();
  }
  live_.batchTotal -= keys.size();
  live_.batchDone -= keys.size();
  live_.commandError = counts;
  if (counts == UploadCommandError()) live_.commandError.reset();
  publish();
}

Task<UploadsController::Outcome> UploadsController::runOne(QString key, UploadAction action,
                                                           Command command) {
  const UploadItemPtr item = live_.find(key);
  if (!item || item->busy) co_return Outcome::done;
  // The user meant the failed upload. One that has begun since carries a newer save of the file.
  if (!item->canCommand() || !item->isFailed()) co_return Outcome::skipped;

  const QPointer alive(this);
  const Job job{item, places_.value(key).arrival};
  change(job, [](UploadItem& row) {
    row.busy = true;
    row.failedAction.reset();
    row.failedNeedsMount = false;
  });
  Outcome outcome = Outcome::done;
  std::exception_ptr error;
  try {
    const bool done = co_await command(job);
    if (!done) outcome = Outcome::skipped;
  } catch (const NeedsMount&) {
    outcome = Outcome::needsMount;
    TsLog::m("ipc", "드라이브가 마운트돼 있지 않아 " + nameOf(action) + " 를 보내지 않았다");
  } catch (...) {
    error = std::current_exception();
  }
  if (alive && error) outcome = co_await afterFailure(job, action, error);
  if (!alive) co_return outcome;

  change(job, [&](UploadItem& row) {
    row.busy = false;
    if (error && action == UploadAction::saveAs) row.saving = false;
    if (outcome == Outcome::failed || outcome == Outcome::needsMount) row.failedAction = action;
    row.failedNeedsMount = outcome == Outcome::needsMount;
  });
  co_return outcome;
}

// A drive that has been unmounted since the failure has put the content into the recovery folder.
Task<UploadsController::Outcome> UploadsController::afterFailure(Job job, UploadAction action,
                                                                 std::exception_ptr error) {
  const QPointer alive(this);
  const QString key = job.item->originPath;
  const std::optional<int> code = codeOfGoneContent(error);
  std::optional<RecoveredCopies> copies;
  if (code && action != UploadAction::cancel) copies = co_await findRecovered(QStringList(key));
  const bool kept = copies && copies->contains(key);
  const bool lost = copies && !kept && code == static_cast<int>(AERROR::CACHE_NOT_OPENED);
  if (!alive || (!kept && !lost)) {
    TsLog::w("ipc", "업로드 명령이 실패했다 (건너뛰지 않고 계속한다)", error);
    co_return Outcome::failed;
  }
  change(job, [&](UploadItem& row) {
    row.recovery = lost ? UploadRecovery::lost : UploadRecovery::kept;
    row.recoveredPath = copies->value(key);
    row.failedAction.reset();
  });
  TsLog::m("ipc", nameOf(action) + " 가 code=" + QString::number(*code) + " — 보관 폴더 " +
                      (lost ? "lost" : "kept") + " (tessara3#1249)");
  co_return Outcome::done;
}

Task<> UploadsController::findUnsent(std::vector<Job> unsent) {
  const QPointer alive(this);
  const int generation = generation_;
  QStringList keys;
  for (const Job& job : unsent) keys << job.item->originPath;
  const std::optional<RecoveredCopies> copies = co_await findRecovered(keys);
  if (!alive || !copies || generation != generation_) co_return;
  for (const Job& job : unsent) {
    const QString& key = job.item->originPath;
    const UploadItemPtr shown = live_.find(key);  // Not if it was under way at the unmount.
    if (copies->contains(key) && (!shown || isSameJob(job)))
      showKept(shown ? *shown : *job.item, copies->value(key));
  }
  publishSoon();
}

void UploadsController::showRecovered(const RecoveredCopies& copies) {
  const RecoveredCopies before = std::exchange(recovered_, {});
  for (auto copy = before.begin(); copy != before.end(); ++copy) {
    const UploadItemPtr shown = live_.find(copy.key());
    const bool is_gone = copies.value(copy.key()) != copy.value();
    if (is_gone && shown && shown->recoveredPath == copy.value()) remove(copy.key());
  }
  for (auto copy = copies.begin(); copy != copies.end(); ++copy) {
    const QString& key = copy.key();
    const UploadItemPtr shown = live_.find(key);
    const bool is_known = before.value(key) == copy.value();
    if (!is_known && !shown) {
      showKept({.originPath = key, .path = key, .driveLabel = key.section('/', 0, 0)},
               copy.value());
    } else if (!is_known && shown->isFailed() && isKnownUnmounted(*shown)) {
      showKept(*shown, copy.value());
    } else if (!is_known) {
      continue;  // Its drive still has it.
    }
    recovered_[key] = copy.value();
  }
  publishSoon();
}

void UploadsController::showKept(UploadItem row, const QString& copy) {
  row.status = UploadStatus::failed;
  row.recovery = UploadRecovery::kept;
  row.recoveredPath = copy;
  row.failedAction.reset();
  store(std::move(row), false);
}

Task<std::optional<UploadsController::RecoveredCopies>> UploadsController::findRecovered(
    QStringList keys) {
  const Needs needs = needs_;
  const bool by_copy = co_await needs.saveByCopy();
  if (by_copy) co_return std::nullopt;
  co_return co_await needs.findRecovered(keys);
}

Task<bool> UploadsController::retryJob(Job job) {
  co_await uploadCommand(*needs_.agent, "retry", job.item->id, job.item->mountPoint);
  co_return true;
}

Task<bool> UploadsController::cancelJob(Job job) {
  // The drive may be off, or have newer changes of that file, which a command would drop.
  if (job.item->recovery != UploadRecovery::none) {
    remove(job.item->originPath);
    co_return true;
  }
  if (isKnownUnmounted(*job.item)) throw NeedsMount();
  const QPointer alive(this);
  try {
    co_await uploadCommand(*needs_.agent, "cancel", job.item->id, job.item->mountPoint);
  } catch (const UploadCommandException& refusal) {
    if (!refusal.contentIsGone()) throw;
    TsLog::m("ipc", "upload_api_command cancel: 파일이 이미 없다(code=" +
                        QString::number(*refusal.code) + ") — 행을 지운다");
  }
  if (alive && isSameJob(job)) remove(job.item->originPath);
  co_return true;
}

// Without `free_targets` the user has chosen the very name, and agreed to replace what has it.
Task<bool> UploadsController::saveJob(Job job, QString target,
                                      std::shared_ptr<FreeSaveTargets> free_targets) {
  if (isKnownUnmounted(*job.item)) throw NeedsMount();
  if (target.isEmpty()) co_return false;
  const QPointer alive(this);
  const bool by_copy = co_await needs_.saveByCopy();
  auto prepare = [target, free_targets, mount = job.item->mountPoint] {
    checkSaveTarget(target, mount);
    if (free_targets) return free_targets->claim(target);
    makeParentFolder(target);
    return target;
  };
  target = co_await runOnWorker(std::move(prepare));
  if (!alive || !isSameJob(job)) co_return false;

  change(job, [](UploadItem& row) { row.saving = true; });
  publishSoon();
  if (by_copy) {
    co_await copyOne(job, target);
  } else {
    co_await uploadCommand(*needs_.agent, "save_as", job.item->id, job.item->mountPoint, target);
  }
  co_return true;
}

Task<> UploadsController::copyOne(Job job, QString target) {
  if (!job.item->path.startsWith('/')) {
    throw std::logic_error("업로드 행에 마운트 경로가 없다 — 복사할 곳을 모른다");
  }
  const QPointer alive(this);
  change(job, [](UploadItem& row) { row.savedPath.clear(); });
  auto copy = [source = job.item->path, target] { copyFromDrive(source, target); };
  co_await runOnWorker(std::move(copy));
  if (!alive) co_return;
  change(job, [&](UploadItem& row) {
    row.saving = false;
    row.savedPath = target;
  });
  TsLog::m("ipc", "로컬에 저장 — 마운트에서 복사했다 (FSKit, tessara3#1096)");
}

bool UploadsController::isKnownUnmounted(const UploadItem& item) const {
  return needs_.isDriveMounted(item) == false;
}

// Arrival numbers are never used twice, not after a reset either.
bool UploadsController::isSameJob(const Job& job) const {
  return places_.value(job.item->originPath).arrival == job.arrival;
}

void UploadsController::change(const Job& job, const std::function<void(UploadItem&)>& edit) {
  if (!isSameJob(job)) return;
  UploadItem item = *live_.find(job.item->originPath);
  edit(item);
  store(std::move(item), false);
}

}  // namespace ui
