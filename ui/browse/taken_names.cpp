#include "ui/browse/taken_names.h"

#include "ui/browse/conflict_name_resolver.h"
#include "ui/browse/protocol_file_repository.h"

namespace ui {
namespace {

constexpr int kEntriesPerAnswer = 20;
constexpr Duration kLongestUse = std::chrono::seconds(2);

}  // namespace

Task<bool> TakenNames::contains(DriveAccess drive, QString path, bool afresh) {
  const std::pair folder(drive.session->handle, browseParentOf(path));
  const QString key = remoteNameKey(browseBasename(path));
  const auto known = recent_.find(folder);
  // Only a new listing may make an upload fail.
  if (!afresh && known != recent_.end() && !known->second.keys.contains(key)) {
    if (--known->second.answers_left == 0) recent_.erase(known);
    co_return false;
  }

  const FolderListing listing = co_await repository_.listWhole(drive, folder.second);
  Recent fresh;
  for (const FileEntryRef& entry : listing.entries) fresh.keys.insert(remoteNameKey(entry->name));
  const bool taken = fresh.keys.contains(key);
  fresh.answers_left = listing.entries.size() / kEntriesPerAnswer;
  recent_.erase(folder);
  if (fresh.answers_left > 0) {
    fresh.expiry = clock_.After(kLongestUse, [this, folder] { recent_.erase(folder); });
    recent_.emplace(folder, std::move(fresh));
  }
  co_return taken;
}

}  // namespace ui
