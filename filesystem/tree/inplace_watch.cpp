#include "filesystem/tree/inplace_watch.h"

#include <algorithm>
#include <thread>
#include <utility>

#include "common/file_list.h"
#include "common/log.h"
#include "common/protocol_call.h"
#include "common/scope_exit.h"
#include "filesystem/base/bindings.h"
#include "filesystem/tree/file.h"

namespace {

constexpr std::chrono::minutes kWatchTime{5};
constexpr std::chrono::seconds kLookInterval{10};
constexpr std::chrono::milliseconds kGoneCheck{500};
constexpr char kGone[] = "the node or the mount is gone";

}  // namespace

void InplaceWatch::Start(Subject subject) {
  (new InplaceWatch(std::move(subject)))->ScheduleNextLook();
}

// Only the pause has a thread of its own. The look is a job of the meta queue, for which an unmount
// waits: so the drive can't die under it.
void InplaceWatch::ScheduleNextLook() {
  std::thread([this, due = platform::Now() + kLookInterval] {
    while (platform::Now() < due && !subject_.node.expired())
      std::this_thread::sleep_for(kGoneCheck);
    if (subject_.node.expired()) return End(kGone);
    // A refusal has called Canceled.
    static_cast<void>(QueueAsyncMeta(this, nullptr, ASYNCQ_PRIORITY::kNormal));
  }).detach();
}

void InplaceWatch::Process(void*) {
  const std::shared_ptr<File> node = subject_.node.lock();
  if (const char* why = node ? Look(*node) : kGone) return End(why);
  ScheduleNextLook();
}

void InplaceWatch::Canceled(void*) { End(kGone); }

const char* InplaceWatch::Look(File& node) {
  const std::shared_ptr<IProtocol_V2> protocol = node.GetProtocol();
  if (!protocol) return kGone;
  if (node.IsUnlinked() || node.BuildPath('/') != subject_.path) return "deleted or moved";
  if (node.IsModified() || node.GetUploadState() != UPLOAD_STATE::NONE) {
    return "changed again -- its own upload follows";
  }

  FileList listing;
  const AERROR result = CallProtocol(*protocol, nullptr, [&](char** msg) {
    return protocol->GetFileList(subject_.parent_id.c_str(), &listing, msg);
  });
  const auto& items = listing.GetFileList();
  const auto found =
      std::ranges::find(items, subject_.name, [](const auto& item) { return item->name; });
  const char* const not_seen =
      platform::Now() - started_ >= kWatchTime ? "no late writes seen" : nullptr;
  if (result != AERROR::SUCCESS || found == items.end()) return not_seen;
  const _FS_FILE_V2& item = **found;
  if (item.size != subject_.failed_size) {
    // Late writes that are still under way look like somebody else's work, too.
    const Version seen(item.size, item.mtime);
    if (std::exchange(last_seen_, seen) != seen) return not_seen;
    if (!node.IsListedAsOther(item) || node.KnownVersions().IsKnown(item)) return not_seen;
    bool is_whole = false;
    const AERROR whose = CheckContent(node, *protocol, item, &is_whole);
    // Which no open sees while the watch goes on.
    if (whose == AERROR::ALREADY_EXISTS) return "saved by somebody else";
    if (whose != AERROR::SUCCESS) return not_seen;
    if (is_whole && item.size == node.Size()) {  // Stored late, and with another time.
      node.own_writes().NoteFormerVersion({item.size, item.mtime});
      return not_seen;
    }
  }

  TS_LOG(
      WARNING, kLogFileSystem,
      "INPLACE-WATCH-OVERWRITTEN path=%s server_size=%lld -- the failed PUT's late writes landed "
      "on this file; uploading it again (#1188)",
      subject_.path.c_str(), item.size);
  return node.ReuploadFromCache(subject_.sent) ? "re-upload queued" : "re-upload NOT queued";
}

AERROR InplaceWatch::CheckContent(File& node, IProtocol_V2& protocol, const _FS_FILE_V2& listed,
                                  bool* is_whole) const {
  const ServerCopy ours{.server = node.server(), .sent = subject_.sent};
  // One of the node's, as an unmount closes them: it waits for no long download.
  const auto handle = node.OpenHandleRead(node.Self());
  const ScopeExit close([&] { node.CloseHandle(handle.get()); });
  return ours.CheckContent(protocol, node.BuildServerId(), listed, handle, is_whole);
}

void InplaceWatch::End(const char* why) {
  if (const std::shared_ptr<File> node = subject_.node.lock()) node->EndInplaceWatch();
  TS_LOG(MESSAGE, kLogFileSystem, "INPLACE-WATCH-END path=%s -- %s (#1188)", subject_.path.c_str(),
         why);
  delete this;
}
