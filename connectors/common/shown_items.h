// What a connector that reports changes remembers of what it has shown, and the reports of a pass.
#pragma once

#include <map>
#include <mutex>
#include <set>
#include <string>
#include <unordered_map>
#include <utility>
#include <vector>

#include "common/host_interfaces.h"

// Which folders the host has listed and, where ids aren't paths, under which name each item lies in
// them. Thread-safe; its lock is never held while the host is called.
class ShownItems {
 public:
  using Places = std::map<std::string, std::string>;  // name by folder id

  // Hands a listing on to `sink` (which may be null) and remembers it.
  class Listing final : public IFileList {
   public:
    Listing(ShownItems& shown, std::string folder, IFileList* sink);
    AERROR AddFile(const _FS_FILE_V2* record) override;

   private:
    ShownItems& shown_;
    const std::string folder_;
    IFileList* const sink_;
  };

  // Enough for a connector whose ids are paths.
  void Listed(const std::string& folder);
  // The drive itself has created, renamed or moved the item; its echo will then cost no listing.
  void Placed(const std::string& folder, const _FS_FILE_V2& record);
  // Both give the places that the item had before. A folder that is not listed is not remembered.
  Places MoveTo(const std::string& folder, const _FS_FILE_V2& record);
  Places Forget(const std::string& id);

  bool IsListed(const std::string& folder) const;
  std::vector<std::string> ListedFolders() const;

 private:
  mutable std::mutex mutex_;
  std::set<std::string> listed_;
  std::unordered_map<std::string, Places> places_;
};

// The reports of one pass over a service's changes.
//
// The host drops an added item whose name is still taken, and removes by name whoever holds it.
// After a colleague's safe save (the new file takes the name, the old one is deleted) plain reports
// would therefore lose the file. So removals go by id alone, and every listed folder that an item
// has left, or been renamed in, is listed anew when the pass ends.
class ChangeReport {
 public:
  ChangeReport(ShownItems& shown, IFileChanges& sink) : shown_(shown), sink_(sink) {}

  // The item is new, changed, renamed or moved.
  void Added(const std::string& parent, const _FS_FILE_V2& record);
  // `parent` is the service's word, and may be empty: the remembered place comes first.
  void Removed(const std::string& parent, const std::string& id, const char* path_text = nullptr,
               char separator = ',');
  // The folder is listed anew, if it was listed before.
  void Outdated(std::string folder) { stale_.insert(std::move(folder)); }
  // For a connector that has no position in the service's changes, or none that the service knows:
  // `taken` says whether it could take the present one. Nobody can tell what happened before that,
  // so then all folders are listed anew. Gives `taken`; after a failure the next pass tries again.
  AERROR ResyncFrom(AERROR taken);
  void Finish();

  // For connectors whose ids are paths, which report directly.
  IFileChanges& sink() { return sink_; }

 private:
  ShownItems& shown_;
  IFileChanges& sink_;
  std::set<std::string> stale_;
};
