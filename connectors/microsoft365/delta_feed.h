#pragma once

#include <functional>
#include <string>

#include "connectors/microsoft365/drive_api.h"

namespace microsoft365 {

// The changes of one drive, as Graph's chain of delta links. Used by one thread at a time.
class DeltaFeed {
 public:
  using Take = std::function<void(const JsonObject& item)>;

  DeltaFeed(DriveApi& api, const std::string& drive_url)
      : api_(api), start_url_(drive_url + "/root/delta?token=latest") {}

  // Skips everything that has happened so far. FILE_NOT_FOUND when there is no such drive for us.
  AERROR Start();

  // Hands each item that was changed or deleted since the last call to `take`. A page that fails is
  // asked for again by the next call. When the chain was never started or has expired, starts it
  // and has `report` list all folders anew.
  AERROR Read(ChangeReport& report, const Take& take);

 private:
  AERROR ReadPages(const Take& take);

  DriveApi& api_;
  const std::string start_url_;
  std::string link_;
};

}  // namespace microsoft365
