#pragma once

#include <map>
#include <mutex>
#include <string>

#include "service/fskit/tsfsctl_serving.h"
#include "standins/fskit/folder_drive.h"

namespace tsfsext {

// The serving side of the control channel: the extended attributes of the volume's root, in the
// parts in which Linux carries them (platform/volume_attr.h). All answer 0 or an errno. Any thread.
class ControlSlots {
 public:
  explicit ControlSlots(FolderDrive& drive) : drive_(drive) {}

  int Set(const std::string& name, std::string_view part);
  int Get(const std::string& name, std::string& part);
  int Remove(const std::string& name);

 private:
  struct LateReply {
    std::string text;
    platform::TimePoint due;
  };

  int Write(const tsfsctl::SlotInfo& slot, std::string value);
  int Serve(tsfsctl::RequestId id, const std::string& text);
  std::optional<std::string> Read(const tsfsctl::SlotInfo& slot);

  FolderDrive& drive_;
  std::mutex mutex_;
  std::map<std::string, std::string> rests_;  // Second parts that wait for the first, or a reader.
  tsfsctl::ChunkAssembler chunks_;
  tsfsctl::RequestTable requests_;
  std::map<tsfsctl::RequestId, LateReply> late_replies_;
};

}  // namespace tsfsext
