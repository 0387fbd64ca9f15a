#include "service/fskit/token_write_back.h"

#include "common/control/result_codes.h"
#include "common/log.h"
#include "service/pipe/messages.h"

namespace {

constexpr std::chrono::seconds kPauseBetweenWriteBacks{2};

// The extension reports every value as a text, also one that is stored as a number or an object.
bool StandsFor(const std::string& text, const JsonObject& stored) {
  if (stored.IsText()) return std::string(stored) == text;
  if (stored.ToText() == text) return true;
  const auto parsed = JsonObject::Parse(text);
  return (stored.IsObject() || stored.IsArray()) && parsed && parsed->ToText() == stored.ToText();
}

}  // namespace

MergedProtocolInfo MergeProtocolInfo(const JsonObject& base, const JsonObject& values) {
  MergedProtocolInfo merged{base.Copy()};
  for (const std::string& name : values.GetKeys()) {
    ++merged.values;
    const std::string text = values[name];
    if (base[name].IsValid() && StandsFor(text, base[name])) continue;
    merged.info.Insert(name.c_str(), text);
    ++merged.changed;
  }
  return merged;
}

std::optional<MergedProtocolInfo> FetchProtocolInfo(const CtlChannel& channel,
                                                    const JsonObject& protocol_info) try {
  if (!protocol_info.Find("pid")) return std::nullopt;
  const JsonObject request = JsonOf(
      {{"cmd", "get_protocol_info"}, {"data", JsonOf({{"pid", protocol_info.TextAt("pid")}})}});
  JsonObject reply;
  if (channel.Request(request, reply) != ret_code::kSuccess) return std::nullopt;
  const JsonObject live(reply.TextAt("result"));
  return MergeProtocolInfo(protocol_info, live["values"]);
} catch (AERROR) {
  TS_LOG(WARNING, kLogService, "FSKit session: get_protocol_info reply parse failed -- %s",
         channel.mount_point().c_str());
  return std::nullopt;
}

bool ShouldWriteBackProtocolInfo(std::chrono::nanoseconds since_last, bool force, bool last_force) {
  return since_last >= kPauseBetweenWriteBacks || (force && !last_force);
}

void TokenWriteBack::operator()(bool force) {
  if (last_written_ &&
      !ShouldWriteBackProtocolInfo(platform::Now() - *last_written_, force, last_force_)) {
    return;
  }
  const auto live = FetchProtocolInfo(channel_, base_);
  if (!live) return;
  const char* mount_point = channel_.mount_point().c_str();
  if (live->changed == 0) {
    TS_LOG(DEBUG, kLogService,
           "FSKit session: write_protocol_info(ProtocolManager) skipped -- no changed keys "
           "(values=%zu) -- %s",
           live->values, mount_point);
    return;
  }
  const JsonObject message = WriteProtocolInfoMessage("ProtocolManager", force, live->info);
  publish_(message);
  last_written_ = platform::Now();
  last_force_ = force;
  TS_LOG(DEBUG, kLogService,
         "FSKit session: write_protocol_info(ProtocolManager) published force=%d values=%zu "
         "changed=%zu (%zu bytes) -- %s",
         force, live->values, live->changed, message.ToText().size(), mount_point);
}
