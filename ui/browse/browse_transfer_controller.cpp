// The list and the queue. What gets queued is in browse_downloads.cpp and browse_uploads.cpp.
#include "ui/browse/browse_transfer_controller.h"

#include "browse/tsbrowse.h"
#include "common/aerror.h"
#include "ui/browse/browse_errors.h"
#include "ui/browse/drive_lock_controller.h"
#include "ui/browse/flow.h"
#include "ui/browse/protocol_file_repository.h"
#include "ui/l10n/localization_scope.h"
#include "ui/log/ts_log.h"

namespace ui {
namespace {

using Status = BrowseTransferStatus;
using Kind = BrowseTransferKind;

constexpr Duration kPollPeriod = std::chrono::seconds(1);
// A long list is not copied for each small file that ends.
constexpr size_t kShortList = 200;
constexpr Duration kLongListPause = std::chrono::milliseconds(200);

QString describe(const BrowseTransfer& row, bool with_size) {
  return "op=" + QString::number(row.opId) +
         " kind=" + (row.kind == Kind::upload ? "upload" : "download") +
         (with_size ? " bytes=" + QString::number(row.total) : "") + " drive_guid=" + row.driveGuid;
}

// The storage's own words where it has some, and ours where we have some.
QString failureText(const AppLocalizations& texts, const BrowseTransfer& row,
                    const std::exception_ptr& error) {
  const auto refusal = errorAs<TsbrException>(error);
  const bool wordless = refusal && refusal->msg == "transfer failed";
  const bool upload = row.kind == Kind::upload;
  if (refusal && refusal->code == TSBR_ALREADY_EXISTS && row.overwrite)
    return texts.uploadsReasonSavedByOthers();
  if (refusal && refusal->code == TSBR_IO_FAILED && upload) {
    if (refusal->aerror == AERROR::FILE_OPEN_FAILED) return texts.uploadsReasonLocalUnreadable();
    // So a full storage shows.
    if (wordless) return texts.uploadsReasonWriteRejected();
    if (refusal->aerror == AERROR::FILE_WRITE_FAILED)
      return texts.uploadsReasonWriteRejected() + " (" + refusal->msg + ')';
  }
  if (refusal && !wordless && refusal->code != TSBR_ALREADY_EXISTS) return refusal->msg;
  const std::exception_ptr failure = asOpError(error, {});
  if (wordless && isFileOpError(failure, FileOpErrorKind::unknown))
    return upload ? texts.uploadsReasonUnknown() : texts.uploadsReasonUnknownDownload();
  return browseOpErrorText(texts, failure);
}

}  // namespace

BrowseTransferController::BrowseTransferController(const Needs& needs) : needs_(needs) {
  idle_.complete();
  connect(&needs.sessions, &TsbrSessionManager::opened, this, &BrowseTransferController::resume);
}

bool BrowseTransferController::isBusy(const QString& key) const {
  const Job job = by_key_.value(key);
  if (!job || job->row.isTerminal()) return false;
  TsLog::m("browse", "같은 대상의 전송이 이미 돌고 있어 건너뛴다");
  return true;
}

bool BrowseTransferController::isListed(const Job& job) const {
  return by_key_.value(job->row.key()) == job;
}

void BrowseTransferController::enter(const Job& job, std::variant<Waiting, Running, Ended> stage) {
  const auto* ended = std::get_if<Ended>(&stage);
  job->row.status = ended                                    ? ended->how
                    : std::holds_alternative<Running>(stage) ? Status::active
                                                             : Status::queued;
  job->row.cancelling = false;
  job->stage = std::move(stage);
  job->shown = nullptr;
}

void BrowseTransferController::add(const Job& job) {
  drop(job->row.key());
  job->row.order = next_order_++;
  rows_[job->row.order] = by_key_[job->row.key()] = job;
  ++live_;
}

void BrowseTransferController::enqueue(const Job& job, const DriveAccess& drive) {
  enter(job, Waiting{drive});
  lanes_[job->row.driveGuid].waiting[static_cast<int>(job->row.kind)].push_back(job->row.order);
}

void BrowseTransferController::drop(const QString& key) {
  if (const Job job = by_key_.take(key)) rows_.erase(job->row.order);
}

// Nobody can dismiss these, so a session of many uploads would keep them all.
void BrowseTransferController::dropUnseen() {
  std::erase_if(rows_, [this](const auto& entry) {
    const BrowseTransfer& row = entry.second->row;
    const bool unseen = row.status == Status::cancelled ||
                        (row.status == Status::completed && row.kind == Kind::upload);
    if (unseen) by_key_.remove(row.key());
    return unseen;
  });
}

void BrowseTransferController::end(const Job& job, Ended end) {
  if (isListed(job)) --live_;
  job->row.speed = 0;
  enter(job, end);
}

void BrowseTransferController::fail(const Job& job, const std::exception_ptr& error) {
  job->row.errorMessage = failureText(needs_.l10n.texts(), job->row, error);
  const bool lapsed = isReauthRequired(asOpError(error, job->row.driveGuid));
  if (lapsed) onLapsedSignIn(job, error);
  end(job, {Status::failed, lapsed});
  if (lapsed) return;
  if (job->row.kind == Kind::upload) return emit uploadFailed(job->row.name);
  emit downloadFailed();
}

std::exception_ptr BrowseTransferController::unusableName() const {
  return std::make_exception_ptr(
      FileOpException(FileOpErrorKind::unknown, needs_.l10n.texts().uploadsReasonInvalidName()));
}

// The rest of the queue would fail one by one, seconds apart.
void BrowseTransferController::onLapsedSignIn(const Job& job, const std::exception_ptr& error) {
  const QString guid = job->row.driveGuid;
  if (const auto* running = std::get_if<Running>(&job->stage))
    running->attempt->drive.session->lapsed = true;
  lanes_[guid].held = true;
  // From the loop: the list is in the middle of a change.
  postToLoop([alive = QPointer(this), guid, error] {
    if (!alive) return;
    if (alive->needs_.sessions.current(guid)) return alive->resume(guid);
    alive->needs_.browser.reportLapsedSignIn(guid, asOpError(error, guid));
  });
}

void BrowseTransferController::resume(const QString& driveGuid) {
  const auto lane = lanes_.find(driveGuid);
  if (lane == lanes_.end() || !std::exchange(lane->second.held, false)) return;
  QStringList again;
  for (const auto& [order, job] : rows_) {
    const auto* ended = std::get_if<Ended>(&job->stage);
    if (ended && ended->lapsed && job->row.driveGuid == driveGuid) again.append(job->row.key());
  }
  for (const QString& key : again) spawn(retry(key));
  dispatch();
}

void BrowseTransferController::dispatch() {
  for (const Kind kind : {Kind::download, Kind::upload}) {
    const auto of_kind = [kind](const Job& job) { return job->row.kind == kind; };
    while (std::ranges::count_if(running_, of_kind) < kMostActive) {
      const Job job = takeNext(kind);
      if (!job) break;
      spawn(run(job));
    }
  }
  publishSoon();
}

BrowseTransferController::Job BrowseTransferController::takeNext(Kind kind) {
  std::deque<qint64>* best = nullptr;
  for (auto& [guid, lane] : lanes_) {
    std::deque<qint64>& waiting = lane.waiting[static_cast<int>(kind)];
    const auto waits = [this](qint64 order) -> const Waiting* {
      const auto row = rows_.find(order);
      return row == rows_.end() ? nullptr : std::get_if<Waiting>(&row->second->stage);
    };
    while (!waiting.empty() && !waits(waiting.front())) waiting.pop_front();
    if (waiting.empty() || lane.held) continue;
    if (lane.active >= waits(waiting.front())->drive.session->transferLimit) continue;
    if (!best || waiting.front() < best->front()) best = &waiting;
  }
  if (!best) return nullptr;
  const Job job = rows_[best->front()];
  best->pop_front();
  return job;
}

Task<> BrowseTransferController::run(Job job) {
  BrowseTransfer& row = job->row;
  const auto attempt = std::make_shared<TransferAttempt>(std::get<Waiting>(job->stage).drive);
  row.opId = attempt->opId;
  enter(job, Running{attempt});
  if (running_.empty()) {
    dropUnseen();
    idle_ = Completer<>();
    poll_timer_ = needs_.clock.every(kPollPeriod, [this] { spawn(errorOf(pollOnce())); });
  }
  running_.push_back(job);
  ++lanes_[row.driveGuid].active;
  TsLog::m("browse", "전송 시작 " + describe(row, true));

  // Not within dispatch(): transfers that fail at once would nest as deep as the queue is long.
  const Completer<> turn;
  postToLoop([turn] { turn.complete(); });
  co_await whileAlive(this, turn.wait());
  const std::exception_ptr error = co_await errorOf(carryOut(job, attempt));

  std::erase(running_, job);
  --lanes_[row.driveGuid].active;
  const auto refusal = errorAs<TsbrException>(error);
  if (!error) {
    TsLog::m("browse", "전송 완료 " + describe(row, true));
    row.sent = row.total;
    end(job, {Status::completed});
  } else if (attempt->cancelled || (refusal && refusal->code == TSBR_CANCELLED)) {
    TsLog::m("browse", "전송 취소 " + describe(row, false));
    end(job, {Status::cancelled});
  } else {
    fail(job, error);
    TsLog::w("browse", "전송 실패 " + describe(row, false) + " msg=" + row.errorMessage, error);
  }
  if (running_.empty()) {
    poll_timer_.cancel();
    idle_.complete();
  }
  dispatch();
  if (!error && row.kind == Kind::download) emit downloadCompleted(row.localPath);
}

Task<> BrowseTransferController::carryOut(Job job, TsbrTransferBackend::Attempt attempt) {
  // The session that it has waited with may be of no use by now.
  attempt->drive = co_await needs_.repository.hold(attempt->drive);
  BrowseTransfer& row = job->row;
  if (const auto* file = std::get_if<FileDownload>(&job->order)) {
    const FileEntry entry{.path = row.remotePath, .remoteId = file->remoteId};
    row.localPath = co_await needs_.backend.download(attempt, entry, row.localPath);
    row.name = browseBasename(row.localPath);
    co_return;
  }
  const std::string replaced = std::get<Upload>(job->order).replaced;
  if (!replaced.empty()) {
    // It may have waited for hours.
    const bool locked = co_await needs_.locks.isLocked(row.driveGuid, row.remotePath);
    if (locked) throw BrowseLockedException(true);
  }
  const QString id =
      co_await needs_.backend.upload(attempt, row.localPath, row.remotePath, replaced);
  needs_.browser.noteUploaded(row.driveGuid, row.remoteName(), row.parentPath(), id, row.total);
}

Task<> BrowseTransferController::pollOnce() {
  const std::vector<Job> polled = running_;
  for (const Job& job : polled) {
    const qint64 op_id = job->row.opId;
    const std::optional<BrowseTransferProgress> progress = co_await needs_.backend.progress(op_id);
    if (!progress || job->row.opId != op_id || job->row.status != Status::active) continue;
    if (progress->total > 0) job->row.total = progress->total;
    job->row.sent = progress->transferred;
    job->row.speed = progress->speed;
    job->shown = nullptr;
  }
  publish();
}

Task<> BrowseTransferController::cancel(QString key) {
  const Job job = by_key_.value(key);
  if (!job || job->row.isTerminal()) return readyTask();
  const bool runs = std::holds_alternative<Running>(job->stage);
  Task<> issued = runs ? cancelJob(job) : readyTask();
  if (!runs) end(job, {Status::cancelled});
  publish();
  return issued;
}

Task<> BrowseTransferController::cancelJob(const Job& running) {
  running->row.cancelling = true;
  running->shown = nullptr;
  return needs_.backend.cancel(std::get<Running>(running->stage).attempt);
}

Task<> BrowseTransferController::cancelAll() {
  ++cancel_generation_;
  // The queued ones first, or they would take the places of the active ones.
  for (const auto& [order, job] : rows_) {
    if (auto* ended = std::get_if<Ended>(&job->stage)) ended->lapsed = false;
    if (std::holds_alternative<Waiting>(job->stage)) end(job, {Status::cancelled});
  }
  std::vector<Task<>> cancels;
  for (const Job& job : running_) cancels.push_back(cancelJob(job));
  publish();
  for (Task<>& cancel : cancels) co_await cancel;
}

Task<> BrowseTransferController::idle() { return whileAlive(this, idle_.wait()); }

Task<> BrowseTransferController::retry(QString key) {
  const Job ended = by_key_.value(key);
  // A download without a local path is an item whose name can't be used.
  if (!ended || !ended->row.isTerminal() || ended->row.localPath.isEmpty()) co_return;
  const auto job = std::make_shared<Row>(Row{.row = ended->row, .order = ended->order});
  job->row.sent = job->row.opId = 0;
  job->row.errorMessage.clear();
  enter(job, Waiting{});
  add(job);
  publish();

  DriveAccess drive;
  std::exception_ptr error;
  try {
    drive = co_await needs_.repository.hold(job->row.driveGuid);
  } catch (...) {
    error = std::current_exception();
  }
  if (job->row.isTerminal()) co_return;  // It was cancelled.
  if (error) {
    fail(job, error);
    const QString kind = job->row.kind == Kind::upload ? "업로드" : "다운로드";
    TsLog::w("browse", kind + " 재시도 항목 실패 drive_guid=" + job->row.driveGuid +
                           " msg=" + job->row.errorMessage);
  } else if (const bool upload = std::holds_alternative<FolderUpload>(job->order);
             upload || std::holds_alternative<FolderDownload>(job->order)) {
    const auto folder = std::make_shared<Row>(*job);
    end(job, {Status::cancelled});
    drop(key);
    Task<BrowseFailures> queued = upload ? uploadFolder(folder, drive) : walkFolder(folder, drive);
    const BrowseFailures failures = co_await std::move(queued);
    BrowseFailures unheard;
    if (!failures.empty()) placeJob(folder, drive, failures.front().error, unheard);
  } else {
    enqueue(job, drive);
  }
  dispatch();
}

void BrowseTransferController::dismiss(const QString& key) {
  const Job job = by_key_.value(key);
  if (!job || !job->row.isTerminal()) return;
  drop(key);
  publish();
}

void BrowseTransferController::dismissFinishedDownloads() {
  for (const auto& row : state().finishedDownloadRows()) {
    if (by_key_.value(row->key()) && by_key_[row->key()]->shown == row) drop(row->key());
  }
  publish();
}

void BrowseTransferController::reset() {
  rows_.clear();
  by_key_.clear();
  for (auto& [guid, lane] : lanes_) lane = {.active = lane.active};
  live_ = 0;
  publish();
}

void BrowseTransferController::publish() {
  publish_timer_.cancel();
  BrowseTransferState next;
  next.activeCount = live_;
  next.transfers.reserve(rows_.size());
  for (const auto& [order, job] : rows_) {
    if (!job->shown) job->shown = std::make_shared<const BrowseTransfer>(job->row);
    next.transfers.append(job->shown);
  }
  setState(std::move(next));
  active_count_.set(live_);
}

void BrowseTransferController::publishSoon() {
  if (rows_.size() <= kShortList || live_ == 0 || state().activeCount == 0) return publish();
  if (publish_timer_.active()) return;
  publish_timer_ = needs_.clock.after(kLongListPause, [this] { publish(); });
}

}  // namespace ui
