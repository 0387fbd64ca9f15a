#include "service/drives/drive_record.h"

#include <cstdlib>

#include "common/text.h"

JsonObject DriveRecord::CopyRecord() const {
  const std::lock_guard lock(mutex_);
  return record_.Copy();
}

void DriveRecord::EditRecord(const std::function<void(JsonObject&)>& edit) {
  const std::lock_guard lock(mutex_);
  edit(record_);
}

int DriveRecord::GetDriveID() const {
  const std::lock_guard lock(mutex_);
  return std::atoi(record_.TextAt("protocol_info/drive_id", "-1").c_str());
}

std::string DriveRecord::GetDriveGuid() const {
  const std::string guid = TextAt("protocol_info/drive_guid");
  return guid.empty() ? GetDriveIDText() : guid;
}

bool DriveRecord::HasDriveID(const std::string& id) const {
  const std::string own = GetDriveIDText();
  const auto number = ParseInteger(id);
  return !id.empty() && (number ? number == ParseInteger(own) : id == own || id == GetDriveGuid());
}

std::string DriveRecord::GetPushChannel() const {
  const std::string token = GetUserToken();
  if (token.empty()) return {};
  return token + "/filelock" + (IsTeamDriveItem() ? "/team/" + std::to_string(GetDriveID()) : "");
}

std::string DriveRecord::TextAt(const char* path) const {
  const std::lock_guard lock(mutex_);
  return record_.TextAt(path);
}

bool DriveRecord::BoolAt(const char* path) const {
  const std::lock_guard lock(mutex_);
  return record_.BoolAt(path);
}
