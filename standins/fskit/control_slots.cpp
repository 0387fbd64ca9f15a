#include "standins/fskit/control_slots.h"

#include <cstdlib>

#include "platform/volume_attr.h"
#include "standins/fskit/script.h"

namespace tsfsext {

using platform::kAttrPartSize;
using platform::kAttrRestSuffix;
using tsfsctl::SlotKind;

int ControlSlots::Set(const std::string& name, std::string_view part) {
  const std::lock_guard lock(mutex_);
  if (name.ends_with(kAttrRestSuffix)) {
    rests_[name] = part;
    return 0;
  }
  std::string value(part);
  if (const auto rest = rests_.extract(name + kAttrRestSuffix)) value += rest.mapped();
  return Write(tsfsctl::ParseSlotName(name), std::move(value));
}

int ControlSlots::Get(const std::string& name, std::string& part) {
  const std::lock_guard lock(mutex_);
  if (auto rest = rests_.extract(name)) {
    part = std::move(rest.mapped());
    return 0;
  }
  const auto value = Read(tsfsctl::ParseSlotName(name));
  if (!value) return platform::kNoSuchAttr;
  part = value->substr(0, kAttrPartSize);
  if (part.size() == kAttrPartSize) rests_[name + kAttrRestSuffix] = value->substr(kAttrPartSize);
  return 0;
}

int ControlSlots::Remove(const std::string& name) {
  const tsfsctl::SlotInfo slot = tsfsctl::ParseSlotName(name);
  if (slot.kind == SlotKind::kNone) return platform::kNoSuchAttr;
  const std::lock_guard lock(mutex_);
  if (slot.kind == SlotKind::kRequest) chunks_.Drop(slot.id);
  if (slot.kind == SlotKind::kReply) {
    requests_.Remove(slot.id);
    late_replies_.erase(slot.id);
  }
  return 0;
}

int ControlSlots::Write(const tsfsctl::SlotInfo& slot, std::string value) {
  if (slot.kind == SlotKind::kRequestChunk) {
    chunks_.Add(slot.id, slot.chunk, std::move(value));
    return 0;
  }
  if (slot.kind != SlotKind::kRequest) return EINVAL;
  const auto manifest = tsfsctl::ParseManifest(value);
  if (!manifest) return Serve(slot.id, value);
  const auto whole = chunks_.Complete(slot.id, *manifest);
  chunks_.Drop(slot.id);
  return whole ? Serve(slot.id, *whole) : EINVAL;
}

int ControlSlots::Serve(tsfsctl::RequestId id, const std::string& text) {
  if (!requests_.Begin(id, platform::Now())) return EAGAIN;
  Journal(text);
  const JsonObject request = JsonObject::Parse(text).value_or(JsonObject());
  const JsonObject whole_script = ReadScript();
  const JsonObject script =
      whole_script.Find(("replies/" + request.TextAt("cmd")).c_str()).value_or(JsonObject());
  if (script.BoolAt("die")) std::_Exit(EXIT_FAILURE);

  std::string reply = script.TextAt("text", drive_.Answer(request).ToText());
  if (const std::chrono::milliseconds delay(script.NumberAt("delay_ms")); delay.count() > 0) {
    late_replies_[id] = {std::move(reply), platform::Now() + delay};
  } else {
    requests_.Complete(id, std::move(reply));
  }
  return 0;
}

std::optional<std::string> ControlSlots::Read(const tsfsctl::SlotInfo& slot) {
  if (slot.kind == SlotKind::kEvents) return drive_.DrainEvents();
  const bool is_reply = slot.kind == SlotKind::kReply || slot.kind == SlotKind::kReplyChunk;
  if (!is_reply || !requests_.Exists(slot.id)) return std::nullopt;
  if (const auto late = late_replies_.find(slot.id);
      late != late_replies_.end() && platform::Now() >= late->second.due) {
    requests_.Complete(slot.id, std::move(late_replies_.extract(late).mapped().text));
  }
  const std::string* reply = requests_.Take(slot.id);
  const auto chunks = tsfsctl::SplitChunks(reply ? std::string_view(*reply) : "");
  if (slot.kind == SlotKind::kReplyChunk) {
    if (slot.chunk >= chunks.size()) return std::nullopt;
    return std::string(chunks[slot.chunk]);
  }
  if (!reply) return std::string(tsfsctl::kRunningReply);
  return chunks.empty() ? *reply : tsfsctl::ReplyManifestText(chunks.size(), reply->size());
}

}  // namespace tsfsext
