#include "filesystem/tree/inplace_watch.h"

#include <algorithm>
#include <thread>
#include <utility>

#include "common/log.h"
#include "common/protocol_call.h"
#include "common/scope_exit.h"
#include "filesystem/base/bindings.h"
#include "filesystem/item/transfer_adapters.h"
#include "filesystem/tree/file.h"

namespace {

constexpr std::chrono::seconds kLookInterval{10};
constexpr std::chrono::milliseconds kGoneCheck{500};
constexpr char kGone[] = "the node or the mount is gone";

// Receives a download and finds out whether it has anything in common with our content. Late writes
// that stop half-way leave a mix, of which neither upload's checksums tell.
class Likeness final : public IFetchCallback {
 public:
  Likeness(ICacheIO& ours, long long size) : ours_(ours), size_(size) {}

  AERROR FetchWrite(long long offset, const char* data, long length, long* written) override {
    buffer_.assign(length, '\0');
    _READDATA read = {.buffer = buffer_.data(),
                      .offset = offset,
                      .length = std::clamp(size_ - offset, 0LL, static_cast<long long>(length)),
                      .file_size = size_};
    if (read.length > 0 && ours_.Read(&read) != AERROR::SUCCESS) return AERROR::CACHE_READ_FAILED;
    for (long long i = 0; i < read.done; ++i) {
      run_ = buffer_[i] == data[i] ? run_ + 1 : 0;
      is_alike_ |= run_ >= std::min(kTooLongForChance, size_);
    }
    if (written) *written = length;
    return is_alike_ ? AERROR::CANCEL : AERROR::SUCCESS;
  }

  bool is_alike() const { return is_alike_; }

 private:
  static constexpr long long kTooLongForChance = 8;

  ICacheIO& ours_;
  const long long size_;
  std::string buffer_;
  long long run_ = 0;
  bool is_alike_ = false;
};

}  // namespace

void InplaceWatch::Start(std::weak_ptr<File> node, std::string path, platform::TimePoint until) {
  (new InplaceWatch(std::move(node), std::move(path), until))->ScheduleNextLook();
}

// Only the pause has a thread of its own. The look is a job of the meta queue, for which an unmount
// waits: so the drive can't die under it.
void InplaceWatch::ScheduleNextLook() {
  std::thread([this, due = platform::Now() + kLookInterval] {
    while (platform::Now() < due && !node_.expired()) std::this_thread::sleep_for(kGoneCheck);
    if (node_.expired()) return End(kGone);
    // A refusal has called Canceled.
    static_cast<void>(QueueAsyncMeta(this, nullptr, ASYNCQ_PRIORITY::kNormal));
  }).detach();
}

void InplaceWatch::Process(void*) {
  const std::shared_ptr<File> node = node_.lock();
  if (const char* why = node ? Look(*node) : kGone) return End(why);
  ScheduleNextLook();
}

void InplaceWatch::Canceled(void*) { End(kGone); }

const char* InplaceWatch::Look(File& node) {
  const std::shared_ptr<IProtocol_V2> protocol = node.GetProtocol();
  if (!protocol) return kGone;
  if (node.IsUnlinked()) return "deleted";
  if (node.IsModified() || node.GetUploadState() != UPLOAD_STATE::NONE) {
    return "changed again -- its own upload follows";
  }

  const char* const not_seen = platform::Now() >= until_ ? "no late writes seen" : nullptr;
  _FS_FILE_V2 found = node.ReadData(AsLastReported);
  const std::string place = node.PlaceOnServer();
  const AERROR look = RefreshItem(*protocol, place, &found, nullptr);
  if (IsNotFound(look) && !node.IsMovePending() && node.PlaceOnServer() == place) return "gone";
  if (look != AERROR::SUCCESS || node.KnownCopy().IsKnown(found)) return not_seen;
  // Late writes that are still under way look like somebody else's work, too.
  const Version seen(found.size, found.mtime);
  if (std::exchange(last_seen_, seen) != seen) return not_seen;
  const Whose writer = FindWriter(node, *protocol, found);
  // Which no open sees while the watch goes on.
  if (writer == Whose::kOthers) return "saved by somebody else";
  if (writer != Whose::kOurs) return not_seen;
  TS_LOG(
      WARNING, kLogFileSystem,
      "INPLACE-WATCH-OVERWRITTEN path=%s server_size=%lld -- the failed PUT's late writes landed "
      "on this file; uploading it again (#1188)",
      path_.c_str(), found.size);
  return node.ReuploadFromCache() ? "re-upload queued" : "re-upload NOT queued";
}

Whose InplaceWatch::FindWriter(File& node, IProtocol_V2& protocol, const _FS_FILE_V2& found) const {
  const std::string place = node.PlaceOnServer();
  const ServerCopy known = node.KnownCopy(place);
  if (known.sent.empty()) return Whose::kUnknown;
  // One of the node's, as an unmount closes them: it waits for no long download.
  const auto handle = node.OpenHandle(_FS_HANDLE::kRead, node.Self());
  const ScopeExit close([&] { node.CloseHandle(handle.get()); });
  unsigned long long whole = 0;
  const Whose whose = known.WhoseIs(protocol, place, found, handle, &whole);
  if (whole == node.unsent().ContentVersion()) {  // Ours, stored late, and with another time.
    ServerPlaces::Instance().NoteVersion(protocol, place, {found.size, found.mtime});
    return Whose::kToStay;
  }
  if (whose != Whose::kOthers || !node.IsContentCached()) return whose;
  // What may be a mix is uploaded over as well: that is refused, and so both versions stay.
  PreventTimeoutCacheIO ours(node.GetCacheObject());
  Likeness likeness(ours, node.Size());
  const AERROR read = CallProtocol(protocol, nullptr, [&](char** msg) {
    return protocol.Read(place.c_str(), 0, found.size, handle, &likeness, msg);
  });
  if (likeness.is_alike()) return Whose::kOurs;
  return read == AERROR::SUCCESS ? whose : Whose::kUnknown;
}

void InplaceWatch::End(const char* why) {
  if (const std::shared_ptr<File> node = node_.lock()) node->EndInplaceWatch();
  TS_LOG(MESSAGE, kLogFileSystem, "INPLACE-WATCH-END path=%s -- %s (#1188)", path_.c_str(), why);
  delete this;
}
