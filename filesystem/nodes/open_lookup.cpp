#include "filesystem/nodes/open_lookup.h"

#include "common/log.h"
#include "common/protocol_call.h"
#include "filesystem/engine/bindings.h"
#include "filesystem/engine/interruptible_wait.h"
#include "filesystem/nodes/file_operation.h"
#include "filesystem/serverops/server_op.h"

using Clock = std::chrono::steady_clock;

std::shared_ptr<OpenLookup> OpenLookup::Start(std::weak_ptr<FileOperation> node, bool had_content) {
  const auto lookup = std::make_shared<OpenLookup>(std::move(node), had_content);
  lookup->queued_ = lookup;
  // A refusal has called Canceled, which is the answer then.
  static_cast<void>(QueueAsyncMeta(lookup.get(), nullptr, ASYNCQ_PRIORITY::kHigh));
  return lookup;
}

bool OpenLookup::IsRefusal(AERROR result) {
  return IsNotFound(result) || result == AERROR::ACCESS_DENIED;
}

void OpenLookup::Process(void*) {
  constexpr int kAttempts = 3;
  AERROR result = AERROR::RETRY;
  for (int attempt = 0; attempt < kAttempts && result == AERROR::RETRY; ++attempt) result = Ask();
  Finish(result);
}

void OpenLookup::Canceled(void*) { Finish(AERROR::CANCEL); }

AERROR OpenLookup::Ask() {
  const std::shared_ptr<FileOperation> node = node_.lock();
  const std::shared_ptr<IProtocol_V2> protocol = node ? node->GetProtocol() : nullptr;
  if (!protocol) return AERROR::CANCEL;
  const platform::TimePoint asked = platform::Now();
  _FS_FILE_V2 found = node->ReadData(AsLastReported);
  const std::string id = found.id;
  if (id.empty()) return AERROR::FILE_NOT_FOUND;  // To many a server that would be its root.
  std::string message;
  const AERROR result = RefreshItem(*protocol, id, &found, &message);
  if (result == AERROR::SUCCESS) return node->TakeLookupAnswer(found, asked, had_content_);

  TS_LOG(WARNING, kLogFileSystem, "Open: refresh failed - %s: %s %s",
         node->SnapshotFilename().c_str(), GetAERRORA(result), message.c_str());
  // Or the kernel would serve the reader from the pages that it has kept.
  if (IsRefusal(result)) node->DO_NOTIFY(NE_UPDATECONTENT, node->BuildPath('/'));
  return result;
}

void OpenLookup::Finish(AERROR result) {
  const std::shared_ptr<OpenLookup> self = std::move(queued_);
  std::lock_guard lock(mutex_);
  result_ = result;
  answered_.notify_all();
}

std::optional<AERROR> OpenLookup::Await(std::chrono::milliseconds patience) {
  std::unique_lock lock(mutex_);
  const auto left =
      std::chrono::ceil<std::chrono::milliseconds>(started_ + patience - Clock::now());
  if (!result_ && left.count() > 0) {
    WaitInterruptibly(answered_, lock, left, [this] { return result_.has_value(); });
  }
  return result_;
}

AERROR OpenLookup::AwaitUnless(const std::function<bool()>& give_up) {
  constexpr std::chrono::milliseconds kGiveUpCheck{10};
  std::unique_lock lock(mutex_);
  while (!answered_.wait_for(lock, kGiveUpCheck, [this] { return result_.has_value(); })) {
    if (give_up() || IsRequestInterrupted()) return AERROR::CANCEL;
  }
  return *result_;
}

bool OpenLookup::IsPending(std::chrono::milliseconds patience) {
  std::lock_guard lock(mutex_);
  return !result_ && Clock::now() < started_ + patience;
}
