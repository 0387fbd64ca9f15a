// Following changes made elsewhere: a pass reads Drive's feeds, every few seconds or when a watch
// on the user's own feed has called our web hook.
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
  if (id.empty())
    return report.Outdated(kTeamDrivesId);  // a shared drive came, went or was renamed
  const std::optional<JsonObject> file = change.Find("file");
  // What has only moved to where another feed tells of it comes with its new parent.
  const bool moved = file && !file->ItemsAt("parents").empty();
  if (change.BoolAt("removed") && !moved) return report.Removed("", id);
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
  if (position(kOwnFeed).empty() && GetLatestChangeId(kOwnFeed) != AERROR::SUCCESS) {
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

void GoogleDrive::NoteSharedDrive(const std::string& id) {
  const std::lock_guard lock(mutex_);
  positions_.try_emplace(id);
}

// The root of a drive can lie in a shared drive, whose own folder is then never listed.
void GoogleDrive::NoteSharedDriveOf(const std::string& root) {
  if (!(GetFeature() & kFeatureReportsChanges) || IsVirtualId(root) || root == account().root_id) {
    return;
  }
  std::string shared_drive;
  const auto ask = [&](CURLImpl& curl) {
    AskFor(curl, "driveId");
    return Get(curl, FileUrl(root));
  };
  const auto read = [&](const JsonObject& item) { shared_drive = item.TextAt("driveId"); };
  if (Ask("GetFileInfo", ask, OnJson(read)) != AERROR::SUCCESS || shared_drive.empty()) return;
  NoteSharedDrive(shared_drive);
  FollowSharedDrive(shared_drive);
}

// Called before the drive's top is listed, so that no change falls between the two. Without a
// position the next pass gets one, and has all folders listed anew.
void GoogleDrive::FollowSharedDrive(const std::string& id) {
  if (!(GetFeature() & kFeatureReportsChanges)) return;
  {
    const std::lock_guard lock(mutex_);
    const auto feed = positions_.find(id);
    if (feed == positions_.end() || feed->second) return;
    feed->second = "";
  }
  static_cast<void>(GetLatestChangeId(id));
  push_.WatchAgain();
}

std::vector<std::string> GoogleDrive::Feeds() const {
  const std::lock_guard lock(mutex_);
  std::vector<std::string> feeds;
  for (const auto& [feed, position] : positions_) {
    if (position) feeds.push_back(feed);
  }
  return feeds;
}

std::string GoogleDrive::position(const std::string& feed) const {
  const std::lock_guard lock(mutex_);
  return positions_.at(feed).value_or("");
}

void GoogleDrive::set_position(const std::string& feed, std::optional<std::string> position) {
  const std::lock_guard lock(mutex_);
  positions_[feed] = std::move(position);
}

AERROR GoogleDrive::GetLatestChangeId(const std::string& feed) {
  const auto ask = [&](CURLImpl& curl) {
    AskFor(curl, "");
    if (feed != kOwnFeed) curl.AddQuery("driveId", feed);
    return Get(curl, api_ + "/changes/startPageToken");
  };
  return Ask("GetLatestChangeId", ask, OnJson([&](const JsonObject& start) {
               set_position(feed, std::string(start.GetObject("startPageToken")));
             }),
             {{http::kNotFound, AERROR::FILE_NOT_FOUND}});
}

AERROR GoogleDrive::ReadChanges(ChangeReport& report) {
  AERROR outcome = AERROR::SUCCESS;
  for (const std::string& feed : Feeds()) {
    const AERROR result = ReadFeed(feed, report);
    if (result == AERROR::FILE_NOT_FOUND && feed != kOwnFeed) {
      set_position(feed, std::nullopt);  // the user is no longer a member
    } else if (result != AERROR::SUCCESS) {
      outcome = result;
    }
  }
  return outcome;
}

AERROR GoogleDrive::ReadFeed(const std::string& feed, ChangeReport& report) {
  if (position(feed).empty()) return report.ResyncFrom(GetLatestChangeId(feed));
  const auto ask = [&](CURLImpl& curl) {
    AskFor(curl, "changes(fileId,removed,file(" + kRecordAndTrashFields +
                     ")),newStartPageToken,nextPageToken");
    if (feed != kOwnFeed) curl.AddQuery("driveId", feed);
    curl.AddQuery("pageToken", position(feed));
    curl.AddQuery("includeItemsFromAllDrives", "true");
    curl.AddQuery("includeCorpusRemovals", "true");
    return Get(curl, api_ + "/changes");
  };
  const auto read = [&](const JsonObject& page) {
    for (const JsonObject& change : page.ItemsAt("changes")) Report(change, report);
    for (const char* member : {"newStartPageToken", "startPageToken", "nextPageToken"}) {
      if (std::string token = page.TextAt(member); !token.empty()) {
        set_position(feed, std::move(token));
      }
    }
    return page.TextAt("nextPageToken").empty() ? AERROR::SUCCESS : AERROR::RETRY;
  };
  return Ask("GetChangeList", ask, OnJson(read), {{http::kNotFound, AERROR::FILE_NOT_FOUND}});
}

// A watch cannot be prolonged: a new one takes over, and then the old one is ended.
std::optional<seconds> GoogleDrive::StartWatch(const std::string& webhook_url) {
  const std::string token = position(kOwnFeed);
  if (token.empty()) return std::nullopt;       // the next pass gets one
  if (Feeds().size() > 1) return std::nullopt;  // it would tell of no change in a shared drive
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
