// The half of ProtocolFileRepository that changes a drive.
#include "browse/tsbrowse.h"
#include "common/folder_link.h"
#include "common/path.h"
#include "common/records.h"
#include "ui/browse/browse_errors.h"
#include "ui/browse/flow.h"
#include "ui/browse/protocol_file_repository.h"
#include "ui/browse/tsbr_session_manager.h"
#include "ui/browse/tsbrowse_calls.h"
#include "ui/log/ts_log.h"

namespace ui {
namespace {

// In a handler.
[[noreturn]] void throwAsOpError(const QString& guid) {
  TsLog::w("browse", "파일 작업 실패 drive_guid=" + guid, std::current_exception());
  std::rethrow_exception(asOpError(std::current_exception(), guid));
}

// Some object stores would take "..", and the item could never be reached again.
std::string plainName(const QString& name) {
  if (!IsPlainName(name.toStdString())) throw FileOpException(FileOpErrorKind::unsupportedType);
  return name.toStdString();
}

int codeOf(const std::exception_ptr& error) {
  const auto refusal = errorAs<TsbrException>(error);
  return refusal ? refusal->code : TSBR_INTERNAL;
}

// What the server answers when it simply won't.
bool isPlainRefusal(const std::exception_ptr& error) {
  return codeOf(error) == TSBR_OTHER || codeOf(error) == TSBR_ACCESS_DENIED;
}

}  // namespace

Task<QString> ProtocolFileRepository::mkdir(DriveAccess drive, QString parentPath, QString name) {
  try {
    const std::string plain_name = plainName(name);
    const Session session = co_await sessions_.ensure(drive);
    std::string parent_id = co_await folderIdOf(session, parentPath);
    if (parent_id.empty() && session->isAzure()) parent_id = "/";
    const JsonObject result = co_await calls_.mkdir(session->handle, parent_id, plain_name);
    co_return remember(session, joinBrowsePath(parentPath, name), result);
  } catch (...) {
    throwAsOpError(drive.guid);
  }
}

Task<QString> ProtocolFileRepository::rename(DriveAccess drive, FileEntry entry, QString newName) {
  if (newName.contains('/')) throw FileOpException(FileOpErrorKind::unsupportedType);
  co_return co_await relocate(drive, entry, joinBrowsePath(browseParentOf(entry.path), newName),
                              true);
}

Task<> ProtocolFileRepository::move(DriveAccess drive, FileEntry entry, QString toPath) {
  co_await relocate(drive, entry, toPath, false);
}

Task<QString> ProtocolFileRepository::relocate(DriveAccess drive, FileEntry entry, QString to,
                                               bool rename) {
  try {
    const std::string name = plainName(browseBasename(to));
    const Session session = co_await sessions_.ensure(drive);
    const Item item = co_await itemOf(session, entry);
    const std::string folder_id = co_await folderIdOf(session, browseParentOf(to));
    Task<JsonObject> call = rename ? calls_.rename(session->handle, item.json, name)
                                   : calls_.move(session->handle, item.json, folder_id, name);
    const JsonObject result = co_await confirmGoneOnFailure(session, item.path, std::move(call));
    forget(session, item.path);
    co_return remember(session, to, result);
  } catch (...) {
    throwAsOpError(drive.guid);
  }
}

QString ProtocolFileRepository::remember(const Session& session, const QString& path,
                                         const JsonObject& result) {
  forget(session, path);
  const JsonObject record = result["file"];
  const std::string id = record.TextAt("id");
  if (!id.empty()) {
    session->records.put(path,
                         std::unique_ptr<RecordCache::Node>(new RecordCache::Node{
                             .id = id, .json = record.ToText(), .isDir = record.BoolAt("is_dir")}));
  }
  return QString::fromStdString(id);
}

Task<> ProtocolFileRepository::remove(DriveAccess drive, FileEntry entry) {
  try {
    const Session session = co_await sessions_.ensure(drive);
    if (!entry.isDir || !(session->followsLinks() || session->type.toLower() == "s3")) {
      const std::exception_ptr error = co_await errorOf(deleteOne(session, entry));
      if (!error) co_return;
      if (!entry.isDir || codeOf(error) != TSBR_DIR_NOT_EMPTY) std::rethrow_exception(error);
    }
    co_await deleteTree(session, entry);
  } catch (...) {
    throwAsOpError(drive.guid);
  }
}

Task<> ProtocolFileRepository::deleteTree(Session session, FileEntry folder) {
  const Item item = co_await itemOf(session, folder);
  if (session->followsLinks()) {
    // Not every server tells a link from a folder. It goes like a file; a full folder is refused.
    JsonObject as_file(item.json);
    as_file.Insert("attr", int{kAttrFile});
    const std::exception_ptr error =
        co_await errorOf(calls_.remove(session->handle, as_file.ToText()));
    if (!error) co_return forget(session, item.path);
    const bool is_link = as_file.TextAt("ctx") == kLinkContext;
    if (is_link || !isPlainRefusal(error)) std::rethrow_exception(error);
  }
  if (session->isFtpFamily()) {
    const std::exception_ptr error = co_await errorOf(calls_.remove(session->handle, item.json));
    if (!error) co_return forget(session, item.path);
    if (codeOf(error) != TSBR_OTHER) std::rethrow_exception(error);  // See folder_link.h.
  }
  const FolderListing listing = co_await listInto(session, item.path, nullptr);
  for (const FileEntryRef& entry : listing.entries) {
    Task<> step = entry->isDir ? deleteTree(session, *entry) : deleteOne(session, *entry);
    const std::exception_ptr error = co_await errorOf(std::move(step));
    if (error && !isFileOpError(asOpError(error, session->driveGuid), FileOpErrorKind::notFound)) {
      std::rethrow_exception(error);
    }
  }
  co_await deleteOne(session, folder);
}

Task<> ProtocolFileRepository::deleteOne(Session session, FileEntry entry) {
  const Item item = co_await itemOf(session, entry);
  co_await confirmGoneOnFailure(session, item.path, calls_.remove(session->handle, item.json));
  forget(session, item.path);
}

// Several connectors answer alike for a missing item and for a forbidden change.
Task<JsonObject> ProtocolFileRepository::confirmGoneOnFailure(Session session, QString path,
                                                              Task<JsonObject> call) {
  std::exception_ptr error;
  try {
    co_return co_await call;
  } catch (const TsbrException&) {
    error = std::current_exception();
  }
  if (!isPlainRefusal(error)) std::rethrow_exception(error);
  bool gone = false;
  try {
    const FolderListing listing = co_await listInto(session, browseParentOf(path), nullptr);
    gone = listing.complete && !session->records.find(path);
  } catch (const std::exception&) {  // The first error is the one to tell.
  }
  if (!gone) std::rethrow_exception(error);
  TsLog::m("browse",
           "쓰기 실패 뒤 다시 나열하니 없다 — notFound 로 본다 drive_guid=" + session->driveGuid,
           error);
  throw FileOpException(FileOpErrorKind::notFound);
}

}  // namespace ui
