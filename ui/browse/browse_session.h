// One open session of the browse library, and what it is made from: the drive's stored record
// ("info" of get_drive_info).
#pragma once

#include <QString>
#include <functional>
#include <memory>
#include <optional>

#include "common/json_object.h"
#include "common/protocol_table.h"
#include "ui/browse/record_cache.h"

namespace ui {

// A shared pointer to it is a hold: the last one closes it in the library.
struct TsbrSession {
  ~TsbrSession() {
    if (!closed && closer) closer(handle);
  }

  const ProtocolRow& protocol() const { return FindProtocol(type.toLower().toStdString()); }
  bool isFtpFamily() const { return protocol().Is(ProtocolRow::kShowsDisk); }
  bool followsLinks() const { return protocol().Is(ProtocolRow::kFollowsLinks); }
  // The same, as far as reading goes: a WebDAV server follows links too, but deletes them itself.
  bool mayListLinks() const { return followsLinks() || type == "dav"; }
  // Such a storage takes several items of one name in a folder.
  bool allowsTwins() const { return protocol().Is(ProtocolRow::kAllowsTwins); }
  bool isAzure() const { return type == "azure_file_storage" || type == "azure_blob_storage"; }
  bool usable() const { return !closed && !lapsed; }

  QString driveGuid;
  qint64 handle = 0;
  std::string rootId;
  QString type;
  int transferLimit = 0;  // More at once would leave no connection for a listing.
  bool isTyped = false;   // It was signed in to with values that aren't stored.
  bool closed = false;
  bool lapsed = false;  // Its sign-in has expired.
  RecordCache records;
  std::function<void(qint64 handle)> closer;
};

// A drive and, for work that has begun, the session to finish it in: the user may go to another
// drive, or give this one another root, and the same path must not come to mean another item.
struct DriveAccess {
  DriveAccess(QString driveGuid = {}) : guid(std::move(driveGuid)) {}
  DriveAccess(std::shared_ptr<TsbrSession> held)
      : guid(held->driveGuid), session(std::move(held)) {}

  QString guid;
  std::shared_ptr<TsbrSession> session;
};

JsonObject buildBrowseSessionSpec(const JsonObject& info, const std::optional<QString>& logPath,
                                  bool verbose);
std::string browseRootIdOf(const JsonObject& info, const std::string& rootId);
int browseTransferLimitOf(const TsbrSession& session, const JsonObject& info);
// Lays typed sign-in values, by field, over the stored ones, marked as not to be saved.
void applyBrowseCredentials(JsonObject& info, const JsonObject& credentials);

// False when the user wants no sign-in data of this drive to be stored.
bool savesAuth(const JsonObject& info);
// The record to store after a new sign-in or a renewal; unchanged unless it savesAuth.
JsonObject mergeSilentRefreshInfo(const JsonObject& info, const JsonObject& connectInfo);

}  // namespace ui
