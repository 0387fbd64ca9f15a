#include "service/fskit/control_xattr_client.h"

#include <thread>

#include "common/control/result_codes.h"
#include "platform/volume_attr.h"

namespace {

using namespace std::chrono_literals;

constexpr auto kFirstPollPause = 50ms, kLongestPollPause = 250ms;
// A manifest is only a claim: this keeps a false one from using up the memory. It allows 64 MiB.
constexpr std::uint32_t kMostReplyChunks = 512;

static_assert(tsfsctl::kChunkSize <= platform::kLongestVolumeAttr);

bool MeansNoSuchRequest(int error) {
  return error == ENOENT || error == ENOTSUP || error == platform::kNoSuchAttr;
}

}  // namespace

XattrBackend LibcXattrBackend() {
  return {platform::SetVolumeAttr, platform::GetVolumeAttr, platform::RemoveVolumeAttr,
          [](std::chrono::milliseconds time) { std::this_thread::sleep_for(time); }};
}

ControlXattrClient::Reply ControlXattrClient::Request(std::string_view payload,
                                                      std::chrono::milliseconds time_limit) {
  Reply reply{.id = ++last_id_};
  reply.result = MapSetErrno(WriteRequest(reply.id, payload));
  if (reply.result != ret_code::kSuccess) return reply;
  reply.result = ReadReply(reply.id, Deadline(time_limit), reply.text);
  if (reply.result != ret_code::kSuccess) reply.text.clear();
  return reply;
}

int ControlXattrClient::DrainEvents(std::string& text) const {
  const int error = backend_.get(volume_, tsfsctl::EventsName(), text);
  if (error == 0) return ret_code::kSuccess;
  return error == ERANGE ? ret_code::kNoAnswer : ret_code::kNoSession;
}

int ControlXattrClient::MapSetErrno(int error) {
  if (error == 0) return ret_code::kSuccess;
  return error == EAGAIN ? ret_code::kExtensionBusy : ret_code::kNoSession;
}

int ControlXattrClient::WriteRequest(tsfsctl::RequestId id, std::string_view payload) const {
  const auto chunks = tsfsctl::SplitChunks(payload);
  if (chunks.empty()) return backend_.set(volume_, tsfsctl::ReqName(id), payload);
  for (std::uint32_t n = 0; n < chunks.size(); ++n) {
    if (const int error = backend_.set(volume_, tsfsctl::ReqChunkName(id, n), chunks[n])) {
      return error;
    }
  }
  return backend_.set(volume_, tsfsctl::ReqName(id),
                      tsfsctl::ManifestText(chunks.size(), payload.size()));
}

int ControlXattrClient::ReadReply(tsfsctl::RequestId id, Deadline deadline,
                                  std::string& text) const {
  const std::string slot = tsfsctl::RepName(id);
  for (auto pause = kFirstPollPause;; pause = std::min(pause * 2, kLongestPollPause)) {
    if (const int error = backend_.get(volume_, slot, text)) {
      return MeansNoSuchRequest(error) ? ret_code::kNoSession : ret_code::kNoAnswer;
    }
    if (text != tsfsctl::kRunningReply) break;
    if (deadline.HasPassed()) {
      Release(slot);
      return ret_code::kTimedOut;
    }
    backend_.sleep(pause);
  }
  auto whole = tsfsctl::IsReplyManifest(text) ? ReadChunks(id, text) : std::move(text);
  Release(slot);
  if (!whole) return ret_code::kNoAnswer;
  text = std::move(*whole);
  Release(tsfsctl::ReqName(id));
  return ret_code::kSuccess;
}

std::optional<std::string> ControlXattrClient::ReadChunks(tsfsctl::RequestId id,
                                                          std::string_view manifest_text) const {
  const auto manifest = tsfsctl::ParseReplyManifest(manifest_text);
  if (!manifest) return std::nullopt;
  tsfsctl::ChunkAssembler assembler;
  std::uint32_t read = 0;
  for (; read < std::min(manifest->chunks, kMostReplyChunks); ++read) {
    std::string chunk;
    if (backend_.get(volume_, tsfsctl::RepChunkName(id, read), chunk) != 0) break;
    assembler.Add(id, read, std::move(chunk));
  }
  for (std::uint32_t n = 0; n < read; ++n) Release(tsfsctl::RepChunkName(id, n));
  return assembler.Complete(id, *manifest);
}

// A slot that stays is collected by the extension in time.
void ControlXattrClient::Release(const std::string& slot) const { backend_.remove(volume_, slot); }
