#include "service/fskit/tsfsctl.h"

#include <charconv>

namespace tsfsctl {
namespace {

constexpr std::string_view kPrefix = "com.orvel.tsfs.ctl.";
constexpr std::string_view kRequest = "req.", kReply = "rep.", kEvents = "events", kChunk = ".c";
constexpr std::string_view kDoneHead = R"({"state":"done",)";
constexpr std::string_view kChunksKey = R"("chunks":)", kBytesKey = R"(,"bytes":)";
constexpr ptrdiff_t kMostDigits = 20;

// These two take what they have recognised off the front of `text`.
bool TakeWord(std::string_view& text, std::string_view word) {
  if (!text.starts_with(word)) return false;
  text.remove_prefix(word.size());
  return true;
}

template <class Unsigned>
bool TakeNumber(std::string_view& text, Unsigned& number) {
  const auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), number);
  if (error != std::errc() || end - text.data() > kMostDigits) return false;
  text.remove_prefix(end - text.data());
  return true;
}

std::string SlotName(std::string_view kind, RequestId id) {
  return std::string(kPrefix).append(kind) + std::to_string(id);
}

std::string WithChunk(std::string name, std::uint32_t chunk) {
  return name.append(kChunk) + std::to_string(chunk);
}

std::string WriteManifest(std::string_view head, size_t chunks, size_t bytes) {
  return (std::string(head).append(kChunksKey) + std::to_string(chunks)).append(kBytesKey) +
         std::to_string(bytes) + "}";
}

std::optional<Manifest> ReadManifest(std::string_view head, std::string_view text) {
  Manifest manifest;
  const bool valid = TakeWord(text, head) && TakeWord(text, kChunksKey) &&
                     TakeNumber(text, manifest.chunks) && TakeWord(text, kBytesKey) &&
                     TakeNumber(text, manifest.bytes) && manifest.chunks > 0;
  return valid ? std::optional(manifest) : std::nullopt;
}

}  // namespace

bool IsControlName(std::string_view name) { return name.starts_with(kPrefix); }

SlotInfo ParseSlotName(std::string_view name) {
  if (!TakeWord(name, kPrefix)) return {};
  if (name == kEvents) return {SlotKind::kEvents};
  const bool is_request = TakeWord(name, kRequest);
  SlotInfo slot{is_request ? SlotKind::kRequest : SlotKind::kReply};
  if ((!is_request && !TakeWord(name, kReply)) || !TakeNumber(name, slot.id)) return {};
  if (name.empty()) return slot;
  slot.kind = is_request ? SlotKind::kRequestChunk : SlotKind::kReplyChunk;
  return TakeWord(name, kChunk) && TakeNumber(name, slot.chunk) && name.empty() ? slot : SlotInfo{};
}

std::string ReqName(RequestId id) { return SlotName(kRequest, id); }
std::string RepName(RequestId id) { return SlotName(kReply, id); }
std::string ReqChunkName(RequestId id, std::uint32_t n) { return WithChunk(ReqName(id), n); }
std::string RepChunkName(RequestId id, std::uint32_t n) { return WithChunk(RepName(id), n); }
std::string EventsName() { return std::string(kPrefix).append(kEvents); }

std::vector<std::string_view> SplitChunks(std::string_view value) {
  std::vector<std::string_view> chunks;
  if (value.size() <= kChunkSize) return chunks;
  for (size_t at = 0; at < value.size(); at += kChunkSize) {
    chunks.push_back(value.substr(at, kChunkSize));
  }
  return chunks;
}

std::string ManifestText(size_t chunks, size_t bytes) { return WriteManifest("{", chunks, bytes); }
std::optional<Manifest> ParseManifest(std::string_view text) { return ReadManifest("{", text); }

std::string ReplyManifestText(size_t chunks, size_t bytes) {
  return WriteManifest(kDoneHead, chunks, bytes);
}
bool IsReplyManifest(std::string_view text) { return text.starts_with(kDoneHead); }
std::optional<Manifest> ParseReplyManifest(std::string_view text) {
  return ReadManifest(kDoneHead, text);
}

void ChunkAssembler::Add(RequestId id, std::uint32_t index, std::string bytes) {
  pieces_[id][index] = std::move(bytes);
}

std::optional<std::string> ChunkAssembler::Complete(RequestId id, const Manifest& manifest) {
  const auto entry = pieces_.find(id);
  if (entry == pieces_.end()) return std::nullopt;
  const auto& pieces = entry->second;
  if (pieces.size() != manifest.chunks || pieces.rbegin()->first != manifest.chunks - 1) {
    return std::nullopt;
  }
  std::string text;
  for (const auto& [index, bytes] : pieces) text += bytes;
  if (text.size() != manifest.bytes) return std::nullopt;
  pieces_.erase(entry);
  return text;
}

}  // namespace tsfsctl
