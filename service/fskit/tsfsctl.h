// The vocabulary of the control channel between the service and the FSKit extension. The channel
// lives in extended attributes ("slots") of the volume's root: the service writes a request, reads
// its reply until that no longer says "running", and removes both. Reading the events slot empties
// the extension's queue. Nothing here holds a lock.
#pragma once

#include <cstdint>
#include <map>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace tsfsctl {

using RequestId = std::uint64_t;

// The most that one slot holds. A longer text travels in chunks, and a manifest takes its place.
inline constexpr size_t kChunkSize = 131072;
inline constexpr std::string_view kRunningReply = R"({"state":"running"})";

// ---- Slot names ----

enum class SlotKind { kNone, kRequest, kRequestChunk, kReply, kReplyChunk, kEvents };

struct SlotInfo {
  SlotKind kind = SlotKind::kNone;
  RequestId id = 0;
  std::uint32_t chunk = 0;

  bool operator==(const SlotInfo&) const = default;
};

bool IsControlName(std::string_view name);
SlotInfo ParseSlotName(std::string_view name);

std::string ReqName(RequestId id);
std::string RepName(RequestId id);
std::string ReqChunkName(RequestId id, std::uint32_t chunk);
std::string RepChunkName(RequestId id, std::uint32_t chunk);
std::string EventsName();

// ---- Chunks ----

struct Manifest {
  std::uint32_t chunks = 0;
  std::uint64_t bytes = 0;
};

// Views of `value`; none when it fits into one slot.
std::vector<std::string_view> SplitChunks(std::string_view value);

// What stands in the request slot for a request in chunks.
std::string ManifestText(size_t chunks, size_t bytes);
std::optional<Manifest> ParseManifest(std::string_view text);

// What stands in the reply slot for a reply in chunks.
std::string ReplyManifestText(size_t chunks, size_t bytes);
bool IsReplyManifest(std::string_view text);
std::optional<Manifest> ParseReplyManifest(std::string_view text);

class ChunkAssembler {
 public:
  void Add(RequestId id, std::uint32_t index, std::string bytes);
  // The whole text when exactly the announced pieces are there; they are then forgotten.
  std::optional<std::string> Complete(RequestId id, const Manifest& manifest);
  bool Drop(RequestId id) { return pieces_.erase(id) != 0; }

 private:
  std::map<RequestId, std::map<std::uint32_t, std::string>> pieces_;
};

}  // namespace tsfsctl
