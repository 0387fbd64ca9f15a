// Listing and finding. The changes are in protocol_file_changes.cpp.
#include "ui/browse/protocol_file_repository.h"

#include <QDeadlineTimer>
#include <QTimer>
#include <deque>

#include "browse/tsbrowse.h"
#include "common/path.h"
#include "common/rfc3339.h"
#include "ui/browse/browse_errors.h"
#include "ui/browse/conflict_name_resolver.h"
#include "ui/browse/flow.h"
#include "ui/browse/tsbr_session_manager.h"
#include "ui/browse/tsbrowse_calls.h"
#include "ui/log/ts_log.h"

namespace ui {
namespace {

constexpr Duration kDrainGrace = std::chrono::seconds(10);
constexpr std::chrono::milliseconds kAbsorbSlice(50);

std::unique_ptr<RecordCache::Node> nodeOf(const JsonObject& record) {
  return std::unique_ptr<RecordCache::Node>(new RecordCache::Node{
      .id = record.TextAt("id"), .json = record.ToText(), .isDir = record.BoolAt("is_dir")});
}

FileEntryRef entryOf(const QString& folder, const QString& name, const JsonObject& record) {
  const auto time =
      QDateTime::fromSecsSinceEpoch(RFC3339ToLocalTM(record.TextAt("mtime")), Qt::UTC);
  return std::make_shared<FileEntry>(makeFileEntry(folder, name, record.BoolAt("is_dir"),
                                                   record.NumberAt("size"), time,
                                                   QString::fromStdString(record.TextAt("id"))));
}

// Turns the chunks of one listing into entries and cache nodes.
class ListingBuilder {
 public:
  ListingBuilder(QString folder, const RecordCache::Node* known) : folder_(std::move(folder)) {
    if (!known) return;
    for (const auto& [name, node] : known->children) {
      if (node->twin) former_names_[node->id] = name;
    }
  }

  // The chunk's entries. Twins wait for the end, when all real names are known.
  FileEntries absorb(const JsonObject& chunk) {
    FileEntries entries;
    for (const JsonObject& record : chunk.ItemsAt("files")) {
      ++arrived;
      const std::string raw_name = record.TextAt("name");
      const QString name = QString::fromStdString(raw_name);
      if (!IsPlainName(raw_name)) {
        if (!name.isEmpty()) listing.unusable.append(name);
      } else if (nodes.contains(name) || former_names_.contains(record.TextAt("id"))) {
        twins_.push_back(record.Copy());
      } else {
        entries.append(add(record, name));
      }
    }
    return entries;
  }

  // A twin keeps the number that it had, so that a path goes on meaning the same item.
  FileEntries placeTwins() {
    FileEntries entries;
    if (twins_.empty()) return entries;
    ConflictNameResolver names(ConflictNameResolver::Compare::exact);
    for (const auto& [name, node] : nodes) names.add(name);
    for (const auto& [id, name] : former_names_) names.add(name);
    for (const JsonObject& record : twins_) {
      const QString own = QString::fromStdString(record.TextAt("name"));
      QString name = own;
      if (const auto first = nodes.find(own); first != nodes.end()) {
        if (first->second->id == record.TextAt("id")) continue;  // One item, listed twice.
        const auto former = former_names_.find(record.TextAt("id"));
        const bool keeps = former != former_names_.end() && !nodes.contains(former->second);
        name = keeps ? former->second : names.resolve(own);
      }
      names.add(name);
      entries.append(add(record, name));
      nodes[name]->twin = name != own;
    }
    return entries;
  }

  FolderListing listing;
  RecordCache::Children nodes;
  qint64 arrived = 0;

 private:
  FileEntryRef add(const JsonObject& record, const QString& name) {
    nodes[name] = nodeOf(record);
    listing.entries.append(entryOf(folder_, name, record));
    return listing.entries.last();
  }

  const QString folder_;
  std::map<std::string, QString> former_names_;  // By id.
  std::vector<JsonObject> twins_;
};

std::string rootIdOf(const TsbrSession& session) {
  std::string_view id = session.rootId;
  while (session.isAzure() && id.starts_with('/')) id.remove_prefix(1);
  while (session.isAzure() && id.ends_with('/')) id.remove_suffix(1);
  return std::string(id);
}

}  // namespace

FileEntryRef FolderListing::find(const QString& name, const QString& exceptPath) const {
  const QString key = remoteNameKey(name);
  FileEntryRef alike;
  for (const FileEntryRef& entry : entries) {
    if (entry->path == exceptPath) continue;
    if (entry->name == name) return entry;
    if (!alike && remoteNameKey(entry->name) == key) alike = entry;
  }
  return alike;
}

Task<DriveAccess> ProtocolFileRepository::hold(DriveAccess drive) {
  try {
    const Session session = co_await sessions_.ensure(drive);
    co_return DriveAccess(session);
  } catch (...) {
    std::rethrow_exception(asListError(std::current_exception(), drive.guid));
  }
}

Task<FolderListing> ProtocolFileRepository::listChunked(DriveAccess drive, QString path,
                                                        OnEntries onEntries) {
  try {
    const Session session = co_await sessions_.ensure(drive);
    co_return co_await listInto(session, path, onEntries);
  } catch (...) {
    std::rethrow_exception(asListError(std::current_exception(), drive.guid));
  }
}

Task<FolderListing> ProtocolFileRepository::list(DriveAccess drive, QString path) {
  return listChunked(std::move(drive), std::move(path), nullptr);
}

Task<FolderListing> ProtocolFileRepository::listWhole(DriveAccess drive, QString path) {
  FolderListing listing = co_await list(drive, path);
  if (!listing.complete) throw FileListException(FileListErrorKind::unknown);
  co_return listing;
}

Task<FolderListing> ProtocolFileRepository::listFor(DriveAccess drive, QString path,
                                                    QStringList names) {
  if (!drive.session) drive = co_await hold(drive);
  FolderListing listing = co_await list(drive, path);
  if (!listing.complete && !listing.truncated) throw FileListException(FileListErrorKind::unknown);
  if (listing.complete) co_return listing;
  try {
    const std::string folder_id = co_await folderIdOf(drive.session, path);
    for (const QString& name : std::as_const(names)) {
      if (listing.find(name)) continue;
      const JsonObject found =
          co_await calls_.find(drive.session->handle, folder_id, name.toStdString());
      const JsonObject record = found["file"];
      if (record.TextAt("id").empty()) continue;
      drive.session->records.put(joinBrowsePath(path, name), nodeOf(record));
      listing.entries.append(entryOf(path, name, record));
    }
  } catch (...) {
    std::rethrow_exception(asListError(std::current_exception(), drive.guid));
  }
  co_return listing;
}

Task<std::string> ProtocolFileRepository::folderIdFor(DriveAccess drive, QString path) {
  const Session session = co_await sessions_.ensure(drive);
  co_return co_await folderIdOf(session, path);
}

Task<std::string> ProtocolFileRepository::fileJsonFor(DriveAccess drive, FileEntry entry) {
  const Session session = co_await sessions_.ensure(drive);
  const Item item = co_await itemOf(session, entry);
  co_return item.json;
}

Task<std::string> ProtocolFileRepository::exactJsonFor(DriveAccess drive, FileEntry entry) {
  const std::string listed = co_await fileJsonFor(drive, entry);
  // An older one can't be taken for what is saved from now on.
  constexpr qint64 kRecentSeconds = 3 * 24 * 3600;
  const bool recent =
      std::abs(entry.modifiedAt.secsTo(QDateTime::currentDateTime())) < kRecentSeconds;
  if (!drive.session->isFtpFamily() || !recent) co_return std::string(listed);
  const JsonObject answer = co_await calls_.lookUp(drive.session->handle, listed);
  const JsonObject exact = answer["file"];
  if (exact.TextAt("id").empty()) throw FileOpException(FileOpErrorKind::notFound);
  co_return exact.ToText();
}

Task<FolderListing> ProtocolFileRepository::listInto(Session session, QString path,
                                                     OnEntries onEntries) {
  const std::string folder_id = co_await folderIdOf(session, path);
  const qint64 request_id = TsbrCalls::newId();
  ListingBuilder builder(path, session->records.find(path));
  const auto hand_on = [&](const FileEntries& entries) {
    if (onEntries && !entries.isEmpty()) onEntries(entries);
  };
  qint64 expected = -1;
  const Completer<> drained;
  // The chunks of a large folder come in one burst. They are taken in slices, between which the
  // window is drawn.
  std::deque<SharedJson> waiting;
  QTimer next_slice;
  next_slice.setSingleShot(true);
  const auto absorb = [&](QDeadlineTimer until) {
    FileEntries entries;
    for (; !waiting.empty() && !until.hasExpired(); waiting.pop_front()) {
      entries += builder.absorb(*waiting.front());
    }
    if (!waiting.empty()) next_slice.start(0);
    hand_on(entries);
    if (expected >= 0 && builder.arrived >= expected) drained.complete();
  };
  connect(&next_slice, &QTimer::timeout, this, [&] { absorb(kAbsorbSlice); });
  connect(&events_, &TsbrEvents::chunk, &next_slice, [&](qint64 id, const SharedJson& chunk) {
    if (id != request_id) return;
    waiting.push_back(chunk);
    if (builder.arrived == 0) return absorb(QDeadlineTimer::Forever);
    next_slice.start(0);
  });

  const JsonObject result = co_await calls_.list(session->handle, folder_id, request_id);
  FolderListing& listing = builder.listing;
  listing.truncated = result.BoolAt("truncated");
  expected = listing.truncated ? kTsbrMaxListed : result.NumberAt("count");
  if (builder.arrived < expected) {
    co_await whileAlive(this, errorOf(withTimeout(clock_, kDrainGrace, drained.wait())));
  }
  absorb(QDeadlineTimer::Forever);
  if (builder.arrived < expected) {
    TsLog::w("browse", QString("나열 드레인 유예 초과 — 일부 항목이 빠졌을 수 있다 "
                               "drive_guid=%1 loaded=%2 expected=%3")
                           .arg(session->driveGuid)
                           .arg(builder.arrived)
                           .arg(expected));
  }
  listing.complete = !listing.truncated && builder.arrived >= expected;
  const FileEntries twins = builder.placeTwins();
  // Meanwhile the path may have come to name another folder.
  const RecordCache::Node* folder = session->records.find(path);
  if (folder && (path.isEmpty() || folder->id == folder_id)) {
    session->records.putListing(path, std::move(builder.nodes), listing.complete);
  }
  hand_on(twins);
  co_return std::move(listing);
}

Task<std::string> ProtocolFileRepository::folderIdOf(Session session, QString path) {
  if (path.isEmpty()) co_return rootIdOf(*session);
  const RecordCache::Node* folder = session->records.find(path);
  if (!folder || !folder->isDir) {
    co_await listInto(session, browseParentOf(path), nullptr);
    folder = session->records.find(path);
  }
  if (!folder || !folder->isDir || folder->id.empty()) {
    throw FileListException(FileListErrorKind::pathNotFound);
  }
  co_return std::string(folder->id);
}

Task<ProtocolFileRepository::Item> ProtocolFileRepository::itemOf(Session session,
                                                                  FileEntry entry) {
  const QString parent = browseParentOf(entry.path);
  const std::string id = session->allowsTwins() ? entry.remoteId.toStdString() : "";
  const auto cached = [&]() -> std::optional<Item> {
    const RecordCache::Node* node = session->records.find(entry.path);
    if (node && !entry.path.isEmpty() && (id.empty() || node->id == id)) {
      if (node->isDir != entry.isDir) throw FileOpException(FileOpErrorKind::alreadyExists);
      return Item{entry.path, node->json};
    }
    const RecordCache::Node* folder = session->records.find(parent);
    if (id.empty() || !folder) return std::nullopt;
    for (const auto& [name, sibling] : folder->children) {
      if (sibling->id == id) return Item{joinBrowsePath(parent, name), sibling->json};
    }
    return std::nullopt;
  };
  std::optional<Item> item = cached();
  if (!item) {
    co_await listInto(session, parent, nullptr);
    item = cached();
  }
  if (!item) throw FileOpException(FileOpErrorKind::notFound);
  co_return *item;
}

void ProtocolFileRepository::forget(const DriveAccess& drive, const QString& path) {
  for (const Session& session : {drive.session, sessions_.current(drive.guid)}) {
    if (session) session->records.forget(path);
  }
}

}  // namespace ui
