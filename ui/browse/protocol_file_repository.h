#pragma once

#include <QObject>

#include "ui/browse/browse_session.h"
#include "ui/browse/file_entry.h"
#include "ui/state/task.h"

namespace ui {

class Clock;
class TsbrCalls;
class TsbrEvents;
class TsbrSessionManager;

struct FolderListing {
  // The item that a server may take `name` for: the one spelled so, else one in another case or
  // normal form. Null when the name is free.
  FileEntryRef find(const QString& name, const QString& exceptPath = {}) const;

  FileEntries entries;   // As they came. Items of one name are told apart by a number.
  QStringList unusable;  // Names that can't be part of a path, such as "..". They have no entry.
  bool truncated = false;
  bool complete = false;  // Not truncated, and all of it arrived.
};

// A drive as a tree of paths. The library wants ids and records: they come from the session's
// cache, or else from listing the folders on the way. What finds or lists throws as asListError
// gives it, what changes as asOpError does.
// Nothing here replaces an item: a taken name is alreadyExists.
class ProtocolFileRepository : public QObject {
 public:
  using OnEntries = std::function<void(const FileEntries& chunk)>;

  ProtocolFileRepository(Clock& clock, TsbrCalls& calls, TsbrEvents& events,
                         TsbrSessionManager& sessions)
      : clock_(clock), calls_(calls), events_(events), sessions_(sessions) {}

  // For work of several steps.
  Task<DriveAccess> hold(DriveAccess drive);

  // Each asks the server. `onEntries` gets the entries as they arrive, before the task ends.
  Task<FolderListing> listChunked(DriveAccess drive, QString path, OnEntries onEntries);
  Task<FolderListing> list(DriveAccess drive, QString path);
  // Throws unless the listing is complete: for those who rely on what is not in it.
  Task<FolderListing> listWhole(DriveAccess drive, QString path);
  // For those who want to know who has these names. It is complete as far as they go: beyond the
  // longest listing that the library gives, the server is asked for each of them.
  Task<FolderListing> listFor(DriveAccess drive, QString path, QStringList names);

  Task<std::string> folderIdFor(DriveAccess drive, QString path);
  // Here and below, an entry's path, kind and id count: the id tells twins apart.
  Task<std::string> fileJsonFor(DriveAccess drive, FileEntry entry);
  // The same, with the time to the second where listings round it: two saves of one minute differ.
  Task<std::string> exactJsonFor(DriveAccess drive, FileEntry entry);

  // These two give the item's new id.
  Task<QString> mkdir(DriveAccess drive, QString parentPath, QString name);
  Task<QString> rename(DriveAccess drive, FileEntry entry, QString newName);
  Task<> move(DriveAccess drive, FileEntry entry, QString toPath);
  // A folder goes with all that is in it, a link without its target. When the path has come to name
  // an item of the other kind, that stays: alreadyExists.
  Task<> remove(DriveAccess drive, FileEntry entry);
  // For an item that was changed past this class.
  void forget(const DriveAccess& drive, const QString& path);

 private:
  using Session = std::shared_ptr<TsbrSession>;
  struct Item {
    QString path;
    std::string json;
  };

  Task<FolderListing> listInto(Session session, QString path, OnEntries onEntries);
  Task<std::string> folderIdOf(Session session, QString path);
  Task<Item> itemOf(Session session, FileEntry entry);

  Task<QString> relocate(DriveAccess drive, FileEntry entry, QString to, bool rename);
  Task<> deleteTree(Session session, FileEntry folder);
  Task<> deleteOne(Session session, FileEntry entry);
  Task<JsonObject> confirmGoneOnFailure(Session session, QString path, Task<JsonObject> call);
  QString remember(const Session& session, const QString& path, const JsonObject& result);

  Clock& clock_;
  TsbrCalls& calls_;
  TsbrEvents& events_;
  TsbrSessionManager& sessions_;
};

}  // namespace ui
