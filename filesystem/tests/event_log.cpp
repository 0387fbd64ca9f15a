#include "filesystem/tests/event_log.h"

namespace test {

void EventLog::Add(Event::Kind kind, std::string path, AERROR result, long long value,
                   UPLOAD_CAUSE cause) {
  if (path.starts_with(prefix_)) path.erase(0, prefix_.size());
  std::lock_guard lock(mutex_);
  events_.push_back({kind, std::move(path), result, value, cause});
}

std::vector<Event> EventLog::Of(Event::Kind kind, const std::string& path) const {
  std::lock_guard lock(mutex_);
  std::vector<Event> matching;
  for (const Event& event : events_) {
    if (event.kind == kind && (path.empty() || event.path == path)) matching.push_back(event);
  }
  return matching;
}

std::vector<AERROR> EventLog::ResultsOf(Event::Kind kind, const std::string& path) const {
  std::vector<AERROR> results;
  for (const Event& event : Of(kind, path)) results.push_back(event.result);
  return results;
}

std::set<std::string> EventLog::UploadRows() const {
  std::lock_guard lock(mutex_);
  std::set<std::string> rows;
  for (const Event& event : events_) {
    if (event.kind == Event::kBeginUpload) rows.insert(event.path);
    if (event.kind == Event::kEndUpload && event.result == AERROR::SUCCESS) rows.erase(event.path);
  }
  return rows;
}

std::string EventLog::Failures() const {
  std::lock_guard lock(mutex_);
  std::string text;
  for (const Event& event : events_) {
    if (event.result == AERROR::SUCCESS) continue;
    text += event.kind == Event::kError ? "operation " + std::to_string(event.value) : "upload";
    text += " of " + event.path + ": " + GetAERRORA(event.result) + "\n";
  }
  return text;
}

}  // namespace test
