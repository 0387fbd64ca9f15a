// Following changes made elsewhere: a pass reads Drive's feed, every few seconds or when a watch on
// that feed has called our web hook.
#include <algorithm>
#include <utility>

#include "common/crypto.h"
#include "common/log.h"
#include "common/path.h"
#include "connectors/gdrive/gdrive.h"

namespace GOOGLE {
namespace {

using std::chrono::seconds;

constexpr seconds kWatchLifetime = std::chrono::hours(1);  // unless Drive says less
constexpr seconds kShortestWatch = std::chrono::minutes(1);
constexpr long kStopWatchSeconds = 10;  // an unmount waits for it

// Early enough to try again when it fails, and never thrown off by a wrong clock.
seconds TimeUntilRenewal(const JsonObject& channel) {
  const std::chrono::milliseconds end(channel.NumberAt("expiration"));
  const auto left = std::chrono::floor<seconds>(end) - seconds(std::time(nullptr));
  return (end.count() ? std::clamp(left, kShortestWatch, kWatchLifetime) : kWatchLifetime) * 3 / 4;
}

void Report(const JsonObject& change, ChangeReport& report) {
  const std::string id = change.TextAt("fileId");
  if (id.empty()) return;  // a change of a shared drive as such
  if (change.BoolAt("removed")) return report.Removed("", id);
  const std::optional<JsonObject> file = change.Find("file");
  _FS_FILE_V2 record;
  if (!file || !FillData(*file, &record)) {
    TS_LOG(DEBUG, kLogProtocol, "GetChanges: item %s cannot be shown", id.c_str());
    return;
  }
  if (record.parents.empty() && file->BoolAt("shared")) record.parents = {kSharedId};
  for (const std::string& parent : record.parents) {
    file->BoolAt("explicitlyTrashed") ? report.Removed(parent, id) : report.Added(parent, record);
  }
}

}  // namespace

AERROR GoogleDrive::SetChangesCallback(IFileChanges* sink) {
  if (!sink) return tracker_.Detach();
  if (page_token().empty() && GetLatestChangeId() != AERROR::SUCCESS) {
    TS_LOG(WARNING, kLogProtocol, "%s: no start page token yet", __func__);
  }
  tracker_.Poll(sink);
  push_.Start();
  return AERROR::SUCCESS;
}

AERROR GoogleDrive::GetChanges(IFileChanges* sink, char** /*msg*/) {
  return sink ? tracker_.RunPass(sink) : AERROR::FAILED;
}

void GoogleDrive::JoinThreads() {
  push_.Stop();
  tracker_.Stop();
  StopWatch();
}

std::string GoogleDrive::page_token() const {
  const std::lock_guard lock(mutex_);
  return page_token_;
}

void GoogleDrive::set_page_token(std::string token) {
  const std::lock_guard lock(mutex_);
  page_token_ = std::move(token);
}

AERROR GoogleDrive::GetLatestChangeId() {
  const auto ask = [&](CURLImpl& curl) {
    AskFor(curl, "");
    return Get(curl, api_ + "/changes/startPageToken");
  };
  return Ask("GetLatestChangeId", ask, OnJson([&](const JsonObject& start) {
               set_page_token(start.GetObject("startPageToken"));
             }));
}

AERROR GoogleDrive::ReadChanges(ChangeReport& report) {
  if (page_token().empty()) {
    const AERROR result = GetLatestChangeId();
    if (result == AERROR::SUCCESS) report.Resync();
    return result;
  }
  const auto ask = [&](CURLImpl& curl) {
    AskFor(curl, "changes(fileId,removed,file(" + kRecordAndTrashFields +
                     ")),newStartPageToken,nextPageToken");
    curl.AddQuery("pageToken", page_token());
    curl.AddQuery("includeItemsFromAllDrives", "true");
    return Get(curl, api_ + "/changes");
  };
  const auto read = [&](const JsonObject& page) {
    for (const JsonObject& change : page.ItemsAt("changes")) Report(change, report);
    for (const char* member : {"newStartPageToken", "startPageToken", "nextPageToken"}) {
      if (std::string token = page.TextAt(member); !token.empty()) set_page_token(std::move(token));
    }
    return page.TextAt("nextPageToken").empty() ? AERROR::SUCCESS : AERROR::RETRY;
  };
  return Ask("GetChangeList", ask, OnJson(read));
}

// A watch cannot be prolonged: a new one takes over, and then the old one is ended.
std::optional<seconds> GoogleDrive::StartWatch(const std::string& webhook_url) {
  const std::string token = page_token();
  if (token.empty()) return std::nullopt;  // the next pass gets one
  JsonObject channel = JsonOf({{"kind", "api#channel"},
                               {"type", "web_hook"},
                               {"address", remove_tail_slashes(webhook_url)},
                               {"payload", false}});
  const auto ask = [&](CURLImpl& curl) {
    AskFor(curl, "");
    curl.AddQuery("pageToken", token);
    curl.AddQuery("includeRemoved", "true");
    curl.AddQuery("spaces", "drive");
    if (use_team_drive_) curl.AddQuery("includeItemsFromAllDrives", "true");
    channel.Insert("id", NewUUID());
    return Perform(curl, "POST", api_ + "/changes/watch", channel);
  };
  seconds renewal{};
  const auto read = [&](const JsonObject& watch) {
    channel.Insert("resourceId", watch.GetObject("resourceId"));
    channel.Insert("resourceUri", watch.GetObject("resourceUri"));
    renewal = TimeUntilRenewal(watch);
  };
  if (Ask("StartWatch", ask, OnJson(read)) != AERROR::SUCCESS) return std::nullopt;
  StopWatch();
  channel_ = channel;
  return renewal;
}

void GoogleDrive::StopWatch() {
  if (!channel_.IsValid()) return;
  const auto ask = [&](CURLImpl& curl) {
    curl.SetAbort({});
    curl.SetOperationTimeout(kStopWatchSeconds);
    return Perform(curl, "POST", api_ + "/channels/stop", channel_);
  };
  // A watch that is not stopped ends by itself, and until then only causes needless passes.
  static_cast<void>(Ask("Release", ask));
}

}  // namespace GOOGLE
