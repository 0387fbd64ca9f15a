// The service's events about the file `name` of the drive "Work", as it sends them.
#pragma once

#include "ui/ffi/tests/fake_channels.h"

namespace test {

class UploadEvents : public FakeFsChannel {
 public:
  static constexpr char kMount[] = "/Volumes/Work_ann";

  void send(JsonObject data) { publish(JsonOf({{"cmd", "fs_event"}, {"data", data}})); }
  void about(const std::string& name, JsonObject data) {
    data.Insert("origin_path", "Work/" + name);
    data.Insert("path", mount + "/" + name);
    data.Insert("id", name);
    data.Insert("mount_point", mount);
    send(data);
  }

  void begin(const std::string& name) {
    about(name, JsonOf({{"method", "upload"}, {"status", "begin"}, {"drive_label", "Work"}}));
  }
  void progress(const std::string& name, long long sent, long long total) {
    about(name, JsonOf({{"method", "upload"},
                        {"status", "uploading"},
                        {"sent", sent},
                        {"total", total},
                        {"speed", 2.5e6}}));
  }
  void finish(const std::string& name) {
    about(name, JsonOf({{"method", "upload"}, {"status", "finished"}}));
  }
  void fail(const std::string& name, const std::string& message = "AERROR::FILE_WRITE_FAILED") {
    begin(name);
    finish(name);
    about(name,
          JsonOf({{"method", "error"}, {"op", "upload"}, {"status", 0}, {"message", message}}));
  }
  // These name the path inside the drive, and neither id nor mount point.
  void save(const std::string& name, const char* status, const std::string& target) {
    send(JsonOf({{"method", "uploadsave"},
                 {"status", status},
                 {"origin_path", "Work/" + name},
                 {"path", "/" + name},
                 {"target_path", target}}));
  }

  std::string mount = kMount;
};

}  // namespace test
