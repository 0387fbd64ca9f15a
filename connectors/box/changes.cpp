// Following changes made elsewhere: a long poll says when there are events, a pass reads them.
#include "common/log.h"
#include "connectors/box/box.h"
#include "connectors/box/records.h"

namespace BOX {
namespace {

constexpr int kEventsPerPage = 100;

void ReportTrash(const JsonObject& item, ChangeReport& report) {
  std::string ancestors;
  for (const JsonObject& folder : item.ItemsAt("path_collection/entries")) {
    ancestors += (ancestors.empty() ? "" : ",") + folder.TextAt("id");
  }
  report.Removed(item.TextAt("parent/id"), item.TextAt("id"), ancestors.c_str());
}

void ReportItem(const JsonObject& item, ChangeReport& report) {
  const std::string parent = item.TextAt("parent/id");
  _FS_FILE_V2 record;
  try {
    if (parent.empty() || !FillData(item, &record)) return;
  } catch (AERROR) {
    TS_LOG(WARNING, kLogProtocol, "GetChanges: item %s is unreadable", item.TextAt("id").c_str());
    return;
  }
  report.Added(parent, record);
}

}  // namespace

AERROR Box::SetChangesCallback(IFileChanges* sink) {
  if (!sink) return tracker_.Detach();
  if (position().empty() && SkipToNow() != AERROR::SUCCESS) {
    TS_LOG(WARNING, kLogProtocol, "%s: no stream position yet", __func__);
  }
  tracker_.LongPoll(sink, std::bind_front(&Box::AwaitChange, this));
  return AERROR::SUCCESS;
}

AERROR Box::GetChanges(IFileChanges* sink, char** /*msg*/) {
  return sink ? tracker_.RunPass(sink) : AERROR::FAILED;
}

std::string Box::position() const {
  const std::lock_guard lock(position_mutex_);
  return position_;
}

void Box::TakePosition(const JsonObject& page) {
  std::string next = page.GetObject("next_stream_position");
  const std::lock_guard lock(position_mutex_);
  position_ = std::move(next);
}

AERROR Box::SkipToNow() {
  const auto ask = [&](CURLImpl& curl) {
    curl.AddQuery("stream_position", "now");
    return Get(curl, api_ + "/events");
  };
  return Query("GetLastStreamPosition", ask, OnJson(std::bind_front(&Box::TakePosition, this)));
}

AERROR Box::ReadChanges(ChangeReport& report) {
  if (position().empty()) return report.ResyncFrom(SkipToNow());
  std::vector<box_events::Event> events;
  const AERROR result = ReadEvents(events);
  // Also after a failure: the position has moved past these.
  for (const box_events::Folded& change : box_events::Fold(std::move(events))) {
    if (releasing()) return AERROR::CANCEL;
    Report(change, report);
  }
  return result;
}

AERROR Box::ReadEvents(std::vector<box_events::Event>& events) {
  seen_.BeginPass();
  const auto ask = [&](CURLImpl& curl) {
    curl.AddQuery("stream_type", "changes");
    curl.AddQuery("stream_position", position());
    curl.AddQuery("event_type", box_events::WantedTypes());
    curl.AddQuery("limit", kEventsPerPage);
    return Get(curl, api_ + "/events");
  };
  return Query("GetChanges", ask, OnJson([&](const JsonObject& page) {
                 TakePosition(page);
                 const std::vector<JsonObject> entries = page.ItemsAt("entries");
                 for (const JsonObject& entry : entries) {
                   std::optional<box_events::Event> event = box_events::ReadEvent(entry);
                   if (event && seen_.Add(entry.TextAt("event_id"))) events.push_back(*event);
                 }
                 return entries.size() == kEventsPerPage ? AERROR::RETRY : AERROR::SUCCESS;
               }));
}

// FILE_NOT_FOUND also for an item in the trash.
AERROR Box::ReadCurrentItem(const JsonObject& source, JsonObject& out) {
  const std::string type = source.TextAt("type");
  if (type != "file" && type != "folder") return AERROR::FAILED;
  const auto ask = [&](CURLImpl& curl) {
    curl.AddQuery("fields",
                  "type,id,name,size,content_created_at,content_modified_at,parent,"
                  "path_collection,item_status,permissions");
    return Get(curl, ItemUrl(type == "folder", source.TextAt("id")));
  };
  const auto read = [&](const JsonObject& item) {
    out = item;
    return item.TextAt("item_status", "active") == "active" ? AERROR::SUCCESS
                                                            : AERROR::FILE_NOT_FOUND;
  };
  return Query("ReadCurrentItem", ask, OnJson(read), {{http::kNotFound, AERROR::FILE_NOT_FOUND}});
}

// An event may be old by now, so what is reported is the item as it is, if that can be had.
void Box::Report(const box_events::Folded& change, ChangeReport& report) {
  const JsonObject& source = change.latest.source;
  if (change.EndsInTrash()) return ReportTrash(source, report);
  JsonObject current;
  const AERROR state = ReadCurrentItem(source, current);
  if (state != AERROR::FILE_NOT_FOUND) {
    return ReportItem(state == AERROR::SUCCESS ? current : source, report);
  }
  TS_LOG(DEBUG, kLogProtocol, "%s: %s %s -- gone now, %s", "GetChanges", change.latest.type.c_str(),
         source.TextAt("id").c_str(), change.trash ? "applying its trash" : "skipped");
  // Without a trash event of its own it went with a folder, into which it may just have been moved.
  change.trash ? ReportTrash(change.trash->source, report)
               : report.Removed("", source.TextAt("id"));
}

AERROR Box::FindRealTimeServer() {
  const auto read = [this](const JsonObject& servers) {
    const JsonObject server = servers["entries"][0];
    real_time_ = {server.TextAt("url"), server.NumberAt("max_retries"),
                  server.NumberAt("retry_timeout")};
    return real_time_.url.empty() ? AERROR::FAILED : AERROR::SUCCESS;
  };
  return Query(
      "SetChangesCallback",
      [&](CURLImpl& curl) { return Perform(curl, "OPTIONS", api_ + "/events"); }, OnJson(read));
}

AERROR Box::AwaitChange() {
  if (position().empty()) return AERROR::SUCCESS;  // the pass gets one
  if (real_time_.polls_left <= 0 && FindRealTimeServer() != AERROR::SUCCESS) return AERROR::FAILED;
  const auto ask = [&](CURLImpl& curl) {
    curl.SetURL(real_time_.url);
    // Without it Box says nothing of what happened between the last pass and this poll.
    curl.AddQuery("stream_position", position());
    curl.SetLowSpeedTimeout(real_time_.timeout_seconds);
    return curl.PerformGet();
  };
  std::string message;
  const AERROR result =
      Query("SetChangesCallback", ask,
            OnJson([&](const JsonObject& answer) { message = answer.TextAt("message"); }));
  if (message == "new_change") {
    --real_time_.polls_left;
    return AERROR::SUCCESS;
  }
  real_time_.polls_left = 0;
  if (result != AERROR::SUCCESS) return result;
  // Anything else, such as "out_of_date" for a position from weeks ago, says nothing of changes.
  return message == "reconnect" ? AERROR::RETRY : AERROR::TIMEDOUT;
}

}  // namespace BOX
