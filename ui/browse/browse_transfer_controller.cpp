// The list and the queue. What gets queued is in browse_downloads.cpp and browse_uploads.cpp.
#include "ui/browse/browse_transfer_controller.h"

#include "browse/tsbrowse.h"
#include "ui/browse/browse_errors.h"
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

QString Describe(const BrowseTransfer& row, bool with_size) {
  return "op=" + QString::number(row.opId) +
         " kind=" + (row.kind == Kind::upload ? "upload" : "download") +
         (with_size ? " bytes=" + QString::number(row.total) : "") + " drive_guid=" + row.driveGuid;
}

// The storage's own words where it has some.
QString FailureText(const AppLocalizations& texts, const std::exception_ptr& error) {
  const auto refusal = errorAs<TsbrException>(error);
  if (refusal && refusal->msg != "transfer failed") return refusal->msg;
  return browseOpErrorText(texts, asOpError(error, {}));
}

}  // namespace

BrowseTransferController::BrowseTransferController(const Needs& needs) : needs_(needs) {
  idle_.Complete();
  connect(&needs.sessions, &TsbrSessionManager::opened, this, &BrowseTransferController::Resume);
}

bool BrowseTransferController::IsBusy(const QString& key) const {
  const Job job = by_key_.value(key);
  if (!job || job->row.isTerminal()) return false;
  TsLog::m("browse", "같은 대상의 전송이 이미 돌고 있어 건너뛴다");
  return true;
}

bool BrowseTransferController::IsListed(const Job& job) const {
  return by_key_.value(job->row.key()) == job;
}

void BrowseTransferController::Add(const Job& job) {
  Drop(job->row.key());
  job->row.order = next_order_++;
  job->row.status = Status::queued;
  job->shown = nullptr;
  rows_[job->row.order] = by_key_[job->row.key()] = job;
  ++live_;
}

void BrowseTransferController::Enqueue(const Job& job) {
  lanes_[job->row.driveGuid].waiting[static_cast<int>(job->row.kind)].push_back(job->row.order);
}

void BrowseTransferController::Drop(const QString& key) {
  if (const Job job = by_key_.take(key)) rows_.erase(job->row.order);
}

// Nobody can dismiss these, so a session of many uploads would keep them all.
void BrowseTransferController::DropUnseen() {
  std::erase_if(rows_, [this](const auto& entry) {
    const BrowseTransfer& row = entry.second->row;
    const bool unseen = row.status == Status::cancelled ||
                        (row.status == Status::completed && row.kind == Kind::upload);
    if (unseen) by_key_.remove(row.key());
    return unseen;
  });
}

void BrowseTransferController::End(const Job& job, Status status) {
  if (IsListed(job)) --live_;
  job->row.status = status;
  job->row.speed = 0;
  job->shown = nullptr;
  job->drive.session = nullptr;
}

void BrowseTransferController::Fail(const Job& job, const std::exception_ptr& error) {
  job->row.errorMessage = FailureText(needs_.l10n.texts(), error);
  if (!job->stranded.isEmpty()) job->row.errorMessage += " (" + job->stranded + ")";
  if (isReauthRequired(asOpError(error, job->row.driveGuid))) OnLapsedSignIn(job, error);
  End(job, Status::failed);
  if (job->row.kind == Kind::upload && !job->lapsed) emit uploadFailed(job->row.name);
}

// The rest of the queue would fail one by one, seconds apart.
void BrowseTransferController::OnLapsedSignIn(const Job& job, const std::exception_ptr& error) {
  const QString guid = job->row.driveGuid;
  if (job->drive.session) job->drive.session->lapsed = true;
  job->lapsed = true;
  lanes_[guid].held = true;
  // From the loop: the list is in the middle of a change.
  PostToLoop([alive = QPointer(this), guid, error] {
    if (!alive) return;
    if (alive->needs_.sessions.current(guid)) return alive->Resume(guid);
    alive->needs_.browser.reportLapsedSignIn(guid, asOpError(error, guid));
  });
}

void BrowseTransferController::Resume(const QString& driveGuid) {
  const auto lane = lanes_.find(driveGuid);
  if (lane == lanes_.end() || !std::exchange(lane->second.held, false)) return;
  QStringList again;
  for (const auto& [order, job] : rows_) {
    if (job->lapsed && job->row.driveGuid == driveGuid) again.append(job->row.key());
  }
  for (const QString& key : again) Spawn(retry(key));
  Dispatch();
}

void BrowseTransferController::Dispatch() {
  for (const Kind kind : {Kind::download, Kind::upload}) {
    const auto of_kind = [kind](const Job& job) { return job->row.kind == kind; };
    while (std::ranges::count_if(running_, of_kind) < kMostActive) {
      const Job job = TakeNext(kind);
      if (!job) break;
      Spawn(Run(job));
    }
  }
  PublishSoon();
}

BrowseTransferController::Job BrowseTransferController::TakeNext(Kind kind) {
  std::deque<qint64>* best = nullptr;
  for (auto& [guid, lane] : lanes_) {
    std::deque<qint64>& waiting = lane.waiting[static_cast<int>(kind)];
    const auto is_queued = [this](qint64 order) {
      return rows_.contains(order) && rows_[order]->row.status == Status::queued;
    };
    while (!waiting.empty() && !is_queued(waiting.front())) waiting.pop_front();
    if (waiting.empty() || lane.held) continue;
    if (lane.active >= rows_[waiting.front()]->drive.session->transferLimit) continue;
    if (!best || waiting.front() < best->front()) best = &waiting;
  }
  if (!best) return nullptr;
  const Job job = rows_[best->front()];
  best->pop_front();
  return job;
}

Task<> BrowseTransferController::Run(Job job) {
  BrowseTransfer& row = job->row;
  row.status = Status::active;
  row.opId = TsbrCalls::newId();
  job->shown = nullptr;
  if (running_.empty()) {
    DropUnseen();
    idle_ = Completer<>();
    poll_timer_ = needs_.clock.Every(kPollPeriod, [this] { Spawn(ErrorOf(PollOnce())); });
  }
  running_.push_back(job);
  ++lanes_[row.driveGuid].active;
  TsLog::m("browse", "전송 시작 " + Describe(row, true));

  // Not within Dispatch: transfers that fail at once would nest as deep as the queue is long.
  const Completer<> turn;
  PostToLoop([turn] { turn.Complete(); });
  co_await WhileAlive(this, turn.Wait());
  const std::exception_ptr error = co_await ErrorOf(needs_.backend.run(job));

  std::erase(running_, job);
  --lanes_[row.driveGuid].active;
  const auto refusal = errorAs<TsbrException>(error);
  if (!error) {
    TsLog::m("browse", "전송 완료 " + Describe(row, true));
    row.sent = row.total;
    End(job, Status::completed);
  } else if (job->cancelRequested || (refusal && refusal->code == TSBR_CANCELLED)) {
    TsLog::m("browse", "전송 취소 " + Describe(row, false));
    End(job, Status::cancelled);
  } else {
    if (!job->started) {
      TsLog::w("browse", "전송을 시작하지 못했다 op=" + QString::number(row.opId), error);
    }
    Fail(job, error);
    TsLog::w("browse", "전송 실패 " + Describe(row, false) + " msg=" + row.errorMessage, error);
  }
  if (running_.empty()) {
    poll_timer_.Cancel();
    idle_.Complete();
  }
  if (!error && row.kind == Kind::upload) {
    needs_.browser.noteUploaded(row.driveGuid, row.remoteName(), row.parentPath(), job->remoteId,
                                row.total, job->temporaryName);
  }
  Dispatch();
  if (!error && row.kind == Kind::download) emit downloadCompleted(row.localPath);
}

Task<> BrowseTransferController::PollOnce() {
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
  Publish();
}

Task<> BrowseTransferController::cancel(QString key) {
  const Job job = by_key_.value(key);
  if (!job || job->row.isTerminal()) return Ready();
  if (job->row.status == Status::active) return needs_.backend.cancel(job);
  End(job, Status::cancelled);
  Publish();
  return Ready();
}

Task<> BrowseTransferController::cancelAll() {
  ++cancel_generation_;
  // The queued ones first, or they would take the places of the active ones.
  for (const auto& [order, job] : rows_) {
    job->lapsed = false;
    if (job->row.status == Status::queued) End(job, Status::cancelled);
  }
  std::vector<Task<>> cancels;
  for (const Job& job : running_) cancels.push_back(needs_.backend.cancel(job));
  Publish();
  for (Task<>& cancel : cancels) co_await cancel;
}

Task<> BrowseTransferController::idle() { return WhileAlive(this, idle_.Wait()); }

Task<> BrowseTransferController::retry(QString key) {
  const Job ended = by_key_.value(key);
  // A download without a local path is an item whose name can't be used.
  if (!ended || !ended->row.isTerminal() || ended->row.localPath.isEmpty()) co_return;
  const auto job = std::make_shared<Row>(*ended);
  job->row.sent = job->row.opId = 0;
  job->row.errorMessage.clear();
  job->started = job->cancelRequested = job->lapsed = false;
  Add(job);
  Publish();

  std::exception_ptr error;
  try {
    const DriveAccess drive = co_await needs_.repository.hold(job->row.driveGuid);
    if (job->row.isTerminal()) co_return;
    job->drive = drive;
    if (job->row.kind == Kind::upload) co_await CheckUploadTarget(job);
  } catch (...) {
    error = std::current_exception();
  }
  if (job->row.isTerminal()) co_return;
  if (error) {
    Fail(job, error);
    if (job->row.kind == Kind::upload) {
      TsLog::w("browse", "업로드 재시도 항목 실패 drive_guid=" + job->row.driveGuid +
                             " msg=" + job->row.errorMessage);
    }
  } else if (job->isFolder) {
    const auto folder = std::make_shared<Row>(*job);
    End(job, Status::cancelled);
    Drop(key);
    const BrowseFailures busy = co_await WalkFolder(folder);
    BrowseFailures unheard;
    if (!busy.empty()) Place(folder, busy.front().error, unheard);
  } else {
    Enqueue(job);
  }
  Dispatch();
}

void BrowseTransferController::dismiss(const QString& key) {
  const Job job = by_key_.value(key);
  if (!job || !job->row.isTerminal()) return;
  Drop(key);
  Publish();
}

void BrowseTransferController::dismissFinishedDownloads() {
  for (const auto& row : state().finishedDownloadRows()) {
    if (by_key_.value(row->key()) && by_key_[row->key()]->shown == row) Drop(row->key());
  }
  Publish();
}

void BrowseTransferController::reset() {
  rows_.clear();
  by_key_.clear();
  for (auto& [guid, lane] : lanes_) lane = {.active = lane.active};
  live_ = 0;
  Publish();
}

void BrowseTransferController::Publish() {
  publish_timer_.Cancel();
  BrowseTransferState next;
  next.activeCount = live_;
  next.transfers.reserve(rows_.size());
  for (const auto& [order, job] : rows_) {
    if (!job->shown) job->shown = std::make_shared<const BrowseTransfer>(job->row);
    next.transfers.append(job->shown);
  }
  SetState(std::move(next));
  active_count_.Set(live_);
}

void BrowseTransferController::PublishSoon() {
  if (rows_.size() <= kShortList || live_ == 0 || state().activeCount == 0) return Publish();
  if (publish_timer_.active()) return;
  publish_timer_ = needs_.clock.After(kLongListPause, [this] { Publish(); });
}

}  // namespace ui
