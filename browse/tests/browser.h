// Calls the library as its host does, and waits for its events.
#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "browse/tests/folder_storage.h"
#include "browse/tsbrowse.h"
#include "common/json_object.h"

namespace test {

// Parses and frees a returned text.
JsonObject Take(char* text);
// 0 for a success.
int CodeOf(const JsonObject& result);
JsonObject SpecOf(const DriveSpec& drive);

// One open session. Its calls may run side by side.
class Browser {
 public:
  struct Listing {
    JsonObject result;
    std::vector<int> chunk_sizes;
    std::vector<JsonObject> files;
  };

  explicit Browser(const JsonObject& spec);
  ~Browser() { tsbr_close(handle_); }

  int64_t handle() const { return handle_; }
  const std::string& root_id() const { return root_id_; }

  Listing List(const std::string& folder_id) const;
  std::vector<std::string> Names(const std::string& folder_id) const;  // Sorted.
  JsonObject Child(const std::string& folder_id, const std::string& name) const;
  // With its exact time; nothing when there is none.
  JsonObject Find(const std::string& folder_id, const std::string& name) const;

  // These give the transfer's op id.
  int64_t StartDownload(const JsonObject& file, const std::string& path) const;
  int64_t StartUpload(const std::string& folder_id, const std::string& path,
                      const std::string& name) const;
  int64_t StartReplace(const JsonObject& file, const std::string& path) const;
  // Waits for the done event, and checks that there was one only.
  static JsonObject Await(int64_t op_id);
  // Until the transfer has moved some of its bytes.
  static void AwaitProgress(int64_t op_id);
  static std::vector<JsonObject> Writebacks(int64_t handle);

  // Whole transfers that must succeed.
  void Put(const std::string& folder_id, const std::string& name, const std::string& data) const;
  std::string Content(const JsonObject& file) const;

 private:
  int64_t handle_ = 0;
  std::string root_id_;
};

}  // namespace test
