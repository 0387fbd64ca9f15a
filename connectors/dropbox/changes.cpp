// Following changes made elsewhere: a long poll says when there are some after our cursor, a pass
// lists them.
#include "common/log.h"
#include "connectors/dropbox/dropbox.h"

namespace DROPBOX_BIZ {
namespace {
constexpr int kLongPollSeconds = 300;
constexpr int kLongestDelay = 90;  // That the service adds, so that not all ask at once.
}  // namespace

AERROR DropboxBiz::SetChangesCallback(IFileChanges* sink) {
  if (!sink) return tracker_.Detach();
  // The entry of a deleted item does not name its shared folder; the root's listing teaches them.
  if (edition_ == Edition::kBusiness && GetFileList("", nullptr, nullptr) != AERROR::SUCCESS) {
    TS_LOG(WARNING, kLogProtocol, "%s: the team's folders are not known yet", __func__);
  }
  if (cursor().empty() && GetLatestCursor() != AERROR::SUCCESS) {
    TS_LOG(WARNING, kLogProtocol, "%s: no cursor yet", __func__);
  }
  tracker_.LongPoll(sink, std::bind_front(&DropboxBiz::AwaitChange, this));
  return AERROR::SUCCESS;
}

AERROR DropboxBiz::GetChanges(IFileChanges* sink, char** /*msg*/) { return tracker_.RunPass(sink); }

std::string DropboxBiz::cursor() const {
  const std::lock_guard lock(state_mutex_);
  return cursor_;
}

void DropboxBiz::set_cursor(std::string cursor) {
  const std::lock_guard lock(state_mutex_);
  cursor_ = std::move(cursor);
}

AERROR DropboxBiz::GetLatestCursor() {
  return Call("GetLatestCursor", "list_folder/get_latest_cursor",
              JsonOf({{"path", ""}, {"recursive", true}, {"include_deleted", true}}),
              OnJson([this](const JsonObject& latest) { set_cursor(latest.GetObject("cursor")); }));
}

AERROR DropboxBiz::ReadChanges(ChangeReport& report) {
  if (!cursor().empty()) {
    _CURLRTN answer;
    const AERROR result = ContinueListing(report.sink(), answer);
    if (answer.status != http::kConflict || ErrorTextAt(answer, "error/.tag") != "reset") {
      return result;
    }
    set_cursor("");
  }
  return report.ResyncFrom(GetLatestCursor());
}

AERROR DropboxBiz::ContinueListing(IFileChanges& sink, _CURLRTN& answer) {
  const bool personal = edition_ == Edition::kPersonal;
  const auto ask = [&](CURLImpl& curl) {
    return PerformCall(curl, "list_folder/continue", JsonOf({{"cursor", cursor()}}));
  };
  const auto read = [&](const JsonObject& page) {
    const std::string next = page.GetObject("cursor");
    // In this order: a file that was deleted and made again has two entries.
    for (const JsonObject& entry : page.ItemsAt("entries")) Report(entry, sink);
    set_cursor(next);
    if (personal) WriteConfiguration(GetPID().c_str(), "lastchangeid", next.c_str(), false);
    return static_cast<bool>(page.GetObject("has_more")) ? AERROR::RETRY : AERROR::SUCCESS;
  };
  return Query<Backoff>("GetChanges", ask, OnJson(read), {}, {}, &answer);
}

void DropboxBiz::Report(const JsonObject& entry, IFileChanges& sink) {
  try {
    const std::string parent = records_.ParentId(entry);
    if (entry.TextAt(".tag") == "deleted") {
      const std::string path = records_.ShownPath(entry);
      records_.Forget(path);
      sink.Removed(parent.c_str(), nullptr, ',', path.c_str(), records_.ShownName(entry).c_str());
    } else {
      _FS_FILE_V2 record;
      records_.FillData(entry, &record);
      sink.Added(parent.c_str(), &record);
    }
  } catch (AERROR) {
    TS_LOG(WARNING, kLogProtocol, "GetChanges: the entry [%s] is unreadable",
           entry.TextAt("path_display").c_str());
  }
}

AERROR DropboxBiz::AwaitChange() {
  if (cursor().empty()) return AERROR::SUCCESS;  // the pass gets one
  const auto ask = [&](CURLImpl& curl) {
    curl.SetURL(notify_api_ + "/files/list_folder/longpoll");
    curl.SetLowSpeedTimeout(kLongPollSeconds + kLongestDelay);
    return PerformJson(curl, "POST", JsonOf({{"cursor", cursor()}, {"timeout", kLongPollSeconds}}));
  };
  bool changed = false;
  std::chrono::seconds pause{};  // before the next poll
  const auto read = [&](const JsonObject& poll) {
    changed = poll.BoolAt("changes");
    pause = std::chrono::seconds(poll.NumberAt("backoff"));
  };
  const AERROR result = Query<Backoff>("LongPoll", ask, OnJson(read));
  WaitBeforeRetry(pause, [this] { return releasing(); });
  return result == AERROR::SUCCESS && !changed ? AERROR::RETRY : result;
}

}  // namespace DROPBOX_BIZ
