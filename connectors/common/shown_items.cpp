#include "connectors/common/shown_items.h"

#include <utility>

ShownItems::Listing::Listing(ShownItems& shown, std::string folder, IFileList* sink)
    : shown_(shown), folder_(std::move(folder)), sink_(sink) {
  shown_.Listed(folder_);
}

AERROR ShownItems::Listing::AddFile(const _FS_FILE_V2* record) {
  if (!record) return AERROR::SUCCESS;
  {
    const std::lock_guard lock(shown_.mutex_);
    shown_.places_[record->id][folder_] = record->name;
  }
  return sink_ ? sink_->AddFile(record) : AERROR::SUCCESS;
}

void ShownItems::Listed(const std::string& folder) {
  const std::lock_guard lock(mutex_);
  listed_.insert(folder);
}

void ShownItems::Placed(const std::string& folder, const _FS_FILE_V2& record) {
  const std::lock_guard lock(mutex_);
  listed_.insert(folder);
  if (record.attr & kAttrFolder) listed_.insert(record.id);  // nobody lists a folder that he made
  places_[record.id] = {{folder, record.name}};
}

ShownItems::Places ShownItems::MoveTo(const std::string& folder, const _FS_FILE_V2& record) {
  const std::lock_guard lock(mutex_);
  const auto before = places_.extract(record.id);
  if (listed_.contains(folder)) places_[record.id] = {{folder, record.name}};
  return before ? before.mapped() : Places();
}

ShownItems::Places ShownItems::Forget(const std::string& id) {
  const std::lock_guard lock(mutex_);
  listed_.erase(id);
  const auto before = places_.extract(id);
  return before ? before.mapped() : Places();
}

bool ShownItems::IsListed(const std::string& folder) const {
  const std::lock_guard lock(mutex_);
  return listed_.contains(folder);
}

std::vector<std::string> ShownItems::ListedFolders() const {
  const std::lock_guard lock(mutex_);
  return {listed_.begin(), listed_.end()};
}

void ChangeReport::Added(const std::string& parent, const _FS_FILE_V2& record) {
  for (const auto& [folder, name] : shown_.MoveTo(parent, record)) {
    if (folder != parent || name != record.name) stale_.insert(folder);
  }
  sink_.Added(parent.c_str(), &record);
}

void ChangeReport::Removed(const std::string& parent, const std::string& id, const char* path_text,
                           char separator) {
  ShownItems::Places places = shown_.Forget(id);
  if (places.empty() && !parent.empty()) places[parent];
  for (const auto& [folder, name] : places) {
    sink_.Removed(folder.c_str(), path_text, separator, id.c_str(), nullptr);
    stale_.insert(folder);
  }
}

AERROR ChangeReport::ResyncFrom(AERROR taken) {
  if (taken != AERROR::SUCCESS) return taken;
  for (std::string& folder : shown_.ListedFolders()) stale_.insert(std::move(folder));
  return taken;
}

void ChangeReport::Finish() {
  for (const std::string& folder : std::exchange(stale_, {})) {
    if (shown_.IsListed(folder)) sink_.Refresh(folder.c_str());
  }
}
