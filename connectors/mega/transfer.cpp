// Streaming reads, and uploads whose bytes the SDK pulls from the cache.
#include <algorithm>
#include <thread>

#include "common/http/upload_context.h"
#include "common/log.h"
#include "common/path.h"
#include "common/rfc3339.h"
#include "connectors/mega/mega.h"

namespace MEGANZ {
namespace {

using namespace std::chrono_literals;

// How often a waiting caller looks after its handle and its source.
constexpr auto kTick = 300ms;
constexpr auto kRetryPause = 100ms;
constexpr int kMostRetries = 4;
constexpr size_t kReadFailed = static_cast<size_t>(-1);

bool IsClosed(const std::shared_ptr<_FS_HANDLE>& handle) { return handle && !handle->IsOpened(); }

// The SDK may ask for a chunk a second time, and takes one that is not full for a failure.
size_t read_callback(char* buffer, int64_t position, int64_t size, void* context) {
  auto* const file = static_cast<_UPLOADCTX*>(context);
  if (!file || !file->Seek(position)) return kReadFailed;
  int64_t filled = 0;
  while (filled < size) {
    const long long count = file->Read(buffer + filled, size - filled);
    if (count < 0) return kReadFailed;
    if (count == 0) break;
    filled += count;
  }
  return filled;
}

// The SDK takes a file with the name, size and time of the one in the folder for the same, and
// reports success without sending it. So new content never gets the old time.
int64_t TimeForUpload(const _FS_FILE_V2& record, mega::MegaNode* old) {
  const int64_t time = RFC3339ToLocalTM(record.mtime);
  const bool alike = old && old->getSize() == record.size && old->getModificationTime() == time;
  return alike ? time + 1 : time;
}

}  // namespace

AERROR MEGA::Read(const char* id, long long offset, long long length,
                  std::shared_ptr<_FS_HANDLE> handle, IFetchCallback* sink, char** /*msg*/) {
  if (!client_ || !id || !sink) return AERROR::INVALID_PARAMETER;
  if (const AERROR ended = CheckSession()) return ended;
  TS_LOG(DEBUG, kLogProtocol, "%s id [%s]", __func__, id);
  const Node file = Find(id, kAttrFile);
  if (!file) return AERROR::FAILED;
  sink->FetchVersion(file->getSize(), "");
  const long long rest = file->getSize() - offset;
  if (rest <= 0) return AERROR::SUCCESS;

  _RAWRITECTX read(handle, sink, offset, length > 0 ? std::min(length, rest) : rest);
  auto listener = std::make_unique<Listener>(&read);
  client_->startStreaming(file.get(), offset, read.length(), listener.get());
  while (!listener->FinishesWithin(kTick)) {
    if (!IsClosed(handle)) continue;
    Abandon(std::move(listener));
    return AERROR::READ_CANCELED;
  }
  const int status = listener->Result();
  if (status != kSdkOk || read.delivered() != read.length()) {
    TS_LOG(ERROR, kLogProtocol, "Read error %s", id);
    const AERROR failure = status == kSdkOk ? AERROR::FAILED : ResultOf(status);
    return ReadResult(read, IsClosed(handle) ? AERROR::READ_CANCELED : failure);
  }
  TS_LOG(DEBUG, kLogProtocol, "Read %s", id);
  return AERROR::SUCCESS;
}

// A stream can only be stopped when bytes arrive. Its caller need not wait for a silent service,
// but the listener must stay until the SDK is done with it.
void MEGA::Abandon(std::unique_ptr<Listener> read) {
  read->Abandon();
  const std::lock_guard lock(abandoned_mutex_);
  std::erase_if(abandoned_reads_, [](const std::unique_ptr<Listener>& old) {
    if (!old->FinishesWithin(0ms)) return false;
    old->wait();
    return true;
  });
  abandoned_reads_.push_back(std::move(read));
}

AERROR MEGA::Upload(const char* parent, std::shared_ptr<_FS_HANDLE> handle, ICacheIO* source,
                    _FS_FILE_V2* record, UPLOAD_FLAG flag, char** /*msg*/) {
  if (!client_ || !parent || !source || !record) return AERROR::INVALID_PARAMETER;
  if (const AERROR ended = CheckSession()) return ended;
  const char* const name = record->name.c_str();
  const std::string path = JoinPath(parent, name);
  TS_LOG(DEBUG, kLogProtocol, "%s id [%s]", __func__, path.c_str());
  for (int retries = 0; !IsClosed(handle); ++retries) {
    if (flag == UPLOAD_FLAG::kNewName && Find(path)) return AERROR::ALREADY_EXISTS;
    const int status = TryUpload(parent, handle, *source, *record);
    if (status == kSdkOk) {
      TS_LOG(DEBUG, kLogProtocol, "Uploaded %s", name);
      return Refill(path, record);
    }
    const bool passing = status == kSdkTryAgain || status == kSdkReadError;
    if (passing && !client_->isOnline()) return AERROR::FAILED;
    if (!passing || retries == kMostRetries) {
      TS_LOG(ERROR, kLogProtocol, "Upload  %d : %s", status, name);
      return ResultOf(status);
    }
    std::this_thread::sleep_for(kRetryPause);
    TS_LOG(ERROR, kLogProtocol, "Upload Failed %d, retry : %s", status, name);
  }
  TS_LOG(ERROR, kLogProtocol, "Upload Failed %s, HANDLE_STATE::CLOSED", name);
  return AERROR::FAILED;
}

// Gives the SDK's error code. Unlike a read it is never abandoned: it might land after a later one.
int MEGA::TryUpload(const std::string& parent, const std::shared_ptr<_FS_HANDLE>& handle,
                    ICacheIO& source, const _FS_FILE_V2& record) {
  const std::string path = JoinPath(parent, record.name);
  const Node folder = Find(parent);
  if (!folder) {
    TS_LOG(ERROR, kLogProtocol, "Destination folder not found %s", path.c_str());
    return kSdkNotFound;
  }
  const Node old = Find(path);
  if (old && !old->isFile()) return kSdkExists;

  _UPLOADCTX file(handle, &source, 0, record.size);
  Listener listener;
  client_->startUploadTS(record.name.c_str(), record.size, TimeForUpload(record, old.get()),
                         read_callback, &file, folder.get(), &listener);
  for (Listener::Progress reported; !listener.FinishesWithin(kTick);) {
    if (const Listener::Progress now = listener.progress(); now != reported) {
      ReportProgress(handle.get(), record.size, reported = now);
    }
  }
  return listener.Result();
}

}  // namespace MEGANZ
