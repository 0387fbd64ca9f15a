#include "connectors/common/sized_files.h"

#include <chrono>
#include <utility>

#include "common/log.h"
#include "common/scope_exit.h"

namespace {

// All that the service says about a file's content.
std::string ToldOf(const _FS_FILE_V2& record) {
  return std::to_string(record.size) + " " + record.mtime;
}

}  // namespace

AERROR SizeCheck::Listing::AddFile(const _FS_FILE_V2* record) {
  if (!record || !(record->attr & kAttrFile)) return sink_.AddFile(record);
  _FS_FILE_V2 file = *record;
  if (check_.TakeKnown(file) || file.size >= 0) return sink_.AddFile(&file);
  untold_.push_back(std::move(file));
  return AERROR::SUCCESS;
}

AERROR SizeCheck::Listing::Finish() {
  const AERROR result = ForEachAtOnce(untold_, [this](_FS_FILE_V2& file) {
    const AERROR measured = check_.Correct(file);
    if (measured == AERROR::SUCCESS || measured == AERROR::TIMEDOUT) return measured;
    file.size = kUnreadableSize;  // One that can't be read now must not close the folder.
    return AERROR::SUCCESS;
  });
  if (result != AERROR::SUCCESS) return result;
  for (const _FS_FILE_V2& file : untold_) sink_.AddFile(&file);
  return AERROR::SUCCESS;
}

bool SizeCheck::TakeKnown(_FS_FILE_V2& record) const {
  const auto known = sizes_.Find(record.id, ToldOf(record));
  if (known) record.size = known->size;
  return known.has_value();
}

AERROR SizeCheck::Correct(_FS_FILE_V2& record) {
  if (!(record.attr & kAttrFile)) return AERROR::SUCCESS;
  if (doubts_unread_) AwaitReads(record.id);
  const std::string told = ToldOf(record);
  TakeKnown(record);
  const bool is_wrong = record.size < 0 || !sizes_.HasRead(record.id, record.size);
  if (!is_wrong && (!doubts_unread_ || sizes_.WasRead(record.id))) return AERROR::SUCCESS;
  long long size = 0;
  const AERROR result = Measure(record.id, &size);
  if (result != AERROR::SUCCESS) return is_wrong ? result : AERROR::SUCCESS;
  if (size != record.size) sizes_.Learn(record.id, told, {.size = size});
  record.size = size;
  return AERROR::SUCCESS;
}

void SizeCheck::CorrectStored(_FS_FILE_V2& record, long long sent) {
  if (!doubts_unread_) return;
  sizes_.NoteRead(record.id, sent);
  static_cast<void>(Correct(record));  // It is stored in any case.
}

void SizeCheck::AwaitReads(const std::string& id) {
  constexpr std::chrono::seconds kPatience{2};  // An open waits a little longer for its look-up.
  std::unique_lock lock(mutex_);
  read_has_told_.wait_for(lock, kPatience, [&] { return !silent_reads_.contains(id); });
}

// The answer to a question for the first byte mostly tells.
AERROR SizeCheck::Measure(const std::string& id, long long* size) {
  SizeGauge gauge;
  AERROR result = reader_(id, 1, gauge);
  gauge.counts = gauge.told < 0;
  if (gauge.counts) {
    TS_LOG(MESSAGE, kLogProtocol, "[%s] is read to its end, to learn its length", id.c_str());
    gauge.counted = 0;
    result = reader_(id, 0, gauge);
  }
  const bool is_told = gauge.told >= 0;
  if (!is_told && result != AERROR::SUCCESS) return result;
  *size = is_told ? gauge.told : gauge.counted;
  is_told ? sizes_.NoteRead(id, *size) : sizes_.NoteMeasured(id, *size);
  return AERROR::SUCCESS;
}

AERROR SizeCheck::Read(const std::string& id, IFetchCallback& sink,
                       const std::function<AERROR(IFetchCallback&)>& download) {
  std::unique_lock lock(mutex_);
  ++silent_reads_[id];
  lock.unlock();
  bool has_told = false;
  const auto on_told = [&] {
    if (std::exchange(has_told, true)) return;
    const std::lock_guard guard(mutex_);
    if (--silent_reads_[id] == 0) silent_reads_.erase(id);
    read_has_told_.notify_all();
  };
  const ScopeExit at_end(on_told);
  SizeListener listener(sink, sizes_, id, on_told);
  const AERROR result = download(listener);
  if (!listener.untold()) return result;
  long long size = 0;
  if (Measure(id, &size) != AERROR::SUCCESS) return AERROR::FILE_READ_FAILED;
  listener.set_measured(size);
  return download(listener);
}
