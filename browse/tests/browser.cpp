#include "browse/tests/browser.h"

#include <algorithm>
#include <atomic>
#include <condition_variable>
#include <map>
#include <mutex>

#include "common/json_of.h"

namespace test {
namespace {

// Requests, transfers and sessions count apart, so each kind of event has an inbox of its own.
struct Inbox {
  std::mutex mutex;
  std::condition_variable arrived;
  std::map<int64_t, std::vector<JsonObject>> events;

  std::vector<JsonObject> Empty(int64_t key) {
    const std::lock_guard lock(mutex);
    return std::exchange(events[key], {});
  }
};
Inbox &g_chunks = *new Inbox, &g_done = *new Inbox, &g_writebacks = *new Inbox;
std::atomic<int64_t> g_next_id = 1;

void Deliver(Inbox& inbox, int64_t key, const char* text) {
  const std::lock_guard lock(inbox.mutex);
  inbox.events[key].push_back(Take(const_cast<char*>(text)));
  inbox.arrived.notify_all();
}

}  // namespace

JsonObject Take(char* text) {
  JsonObject json(text);
  tsbr_free_buf(text);
  return json;
}

int CodeOf(const JsonObject& result) {
  return result.BoolAt("ok") ? 0 : result.NumberAt("error/code", -1);
}

JsonObject SpecOf(const DriveSpec& drive) {
  return JsonOf({{"type", drive.type},
                 {"pid", "test"},
                 {"connect_info", JsonObject(drive.sign_in)},
                 {"option_info", JsonObject(drive.options)},
                 {"root_path", drive.root_path}});
}

Browser::Browser(const JsonObject& spec) {
  tsbr_set_callbacks([](int64_t key, const char* text) { Deliver(g_chunks, key, text); },
                     [](int64_t key, const char* text) { Deliver(g_done, key, text); },
                     [](int64_t key, const char* text) { Deliver(g_writebacks, key, text); });
  const JsonObject opened = Take(tsbr_open(spec.ToText().c_str()));
  EXPECT_EQ(CodeOf(opened), 0) << opened.ToText();
  handle_ = opened.NumberAt("handle");
  root_id_ = opened.TextAt("root_id");
}

Browser::Listing Browser::List(const std::string& folder_id) const {
  const int64_t request = g_next_id++;
  Listing listing{.result = Take(tsbr_list(handle_, folder_id.c_str(), request))};
  for (const JsonObject& chunk : g_chunks.Empty(request)) {
    EXPECT_EQ(chunk.NumberAt("req_id"), request);
    listing.chunk_sizes.push_back(chunk["files"].GetArraySize());
    for (const JsonObject& file : chunk.ItemsAt("files")) listing.files.push_back(file.Copy());
  }
  return listing;
}

std::vector<std::string> Browser::Names(const std::string& folder_id) const {
  const Listing listing = List(folder_id);
  EXPECT_EQ(CodeOf(listing.result), 0) << listing.result.ToText();
  std::vector<std::string> names;
  for (const JsonObject& file : listing.files) names.push_back(file.TextAt("name"));
  std::ranges::sort(names);
  return names;
}

JsonObject Browser::Child(const std::string& folder_id, const std::string& name) const {
  for (const JsonObject& file : List(folder_id).files) {
    if (file.TextAt("name") == name) return file;
  }
  ADD_FAILURE() << name << " is not in " << folder_id;
  return {};
}

JsonObject Browser::Find(const std::string& folder_id, const std::string& name) const {
  const JsonObject answer = Take(tsbr_find(handle_, folder_id.c_str(), name.c_str()));
  EXPECT_EQ(CodeOf(answer), 0) << answer.ToText();
  return answer["file"].Copy();
}

int64_t Browser::StartDownload(const JsonObject& file, const std::string& path) const {
  const int64_t op = g_next_id++;
  EXPECT_EQ(Take(tsbr_download(handle_, file.ToText().c_str(), path.c_str(), op)).NumberAt("op_id"),
            op);
  return op;
}

int64_t Browser::StartUpload(const std::string& folder_id, const std::string& path,
                             const std::string& name) const {
  const int64_t op = g_next_id++;
  const JsonObject started =
      Take(tsbr_upload(handle_, folder_id.c_str(), path.c_str(), name.c_str(), op));
  EXPECT_EQ(started.NumberAt("op_id"), op);
  return op;
}

int64_t Browser::StartReplace(const JsonObject& file, const std::string& path) const {
  const int64_t op = g_next_id++;
  const JsonObject started = Take(tsbr_replace(handle_, file.ToText().c_str(), path.c_str(), op));
  EXPECT_EQ(started.NumberAt("op_id"), op) << started.ToText();
  return op;
}

JsonObject Browser::Await(int64_t op_id) {
  std::unique_lock lock(g_done.mutex);
  const auto& events = g_done.events[op_id];
  g_done.arrived.wait_for(lock, std::chrono::minutes(3), [&] { return !events.empty(); });
  EXPECT_EQ(events.size(), 1u);
  EXPECT_EQ(CodeOf(Take(tsbr_transfer_progress(op_id))), TSBR_NOT_FOUND);
  return events.empty() ? JsonObject() : events.front();
}

void Browser::AwaitProgress(int64_t op_id) {
  // Without a pause: on loopback a transfer is soon over.
  for (JsonObject progress; progress.NumberAt("transferred") == 0;) {
    progress = Take(tsbr_transfer_progress(op_id));
    ASSERT_EQ(CodeOf(progress), 0) << "it was over before it was seen running";
  }
}

std::vector<JsonObject> Browser::Writebacks(int64_t handle) { return g_writebacks.Empty(handle); }

void Browser::Put(const std::string& folder_id, const std::string& name,
                  const std::string& data) const {
  const TempDir local;
  WriteFile(local / "source", data);
  const JsonObject done = Await(StartUpload(folder_id, local / "source", name));
  EXPECT_EQ(CodeOf(done), 0) << name << done.ToText();
  EXPECT_NE(done.TextAt("new_id"), "");
}

std::string Browser::Content(const JsonObject& file) const {
  const TempDir local;
  const JsonObject done = Await(StartDownload(file, local / "copy"));
  EXPECT_EQ(CodeOf(done), 0) << done.ToText();
  return ReadFile(local / "copy");
}

}  // namespace test
