// The extension renews a drive's tokens by itself. These carry them to the agent, which stores
// them.
#pragma once

#include <functional>
#include <optional>

#include "platform/clock.h"
#include "service/fskit/ctl_channel.h"

struct MergedProtocolInfo {
  JsonObject info;
  size_t values = 0;   // That the extension reported.
  size_t changed = 0;  // Of these.
};

// `base` with those of `values` that differ, each as a text. Throws for an object or an array.
MergedProtocolInfo MergeProtocolInfo(const JsonObject& base, const JsonObject& values);

// Asks the extension for its values of the drive's `protocol_info` and merges them. Nothing when
// the drive has no "pid" or no usable answer comes.
std::optional<MergedProtocolInfo> FetchProtocolInfo(const CtlChannel& channel,
                                                    const JsonObject& protocol_info);

// At most one write-back every two seconds, but a forced one overtakes one that was not.
bool ShouldWriteBackProtocolInfo(std::chrono::nanoseconds since_last, bool force, bool last_force);

// Answers the extension's "protocol_info_changed". One thread at a time.
class TokenWriteBack {
 public:
  using Publisher = std::function<void(const JsonObject& message)>;

  TokenWriteBack(CtlChannel channel, const JsonObject& protocol_info, Publisher publish)
      : channel_(std::move(channel)), base_(protocol_info.Copy()), publish_(std::move(publish)) {}

  void operator()(bool force);

 private:
  CtlChannel channel_;
  JsonObject base_;
  Publisher publish_;
  std::optional<platform::TimePoint> last_written_;
  bool last_force_ = false;
};
