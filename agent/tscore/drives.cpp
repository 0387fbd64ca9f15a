// The account's drives at the service.
#include "agent/tscore/request.h"
#include "common/json_of.h"
#include "common/text.h"

namespace {

constexpr char kDrives[] = "/api/v1/drives/";

std::string PathOf(const std::string& id) { return kDrives + URLEncode(id, true) + "/"; }

AERROR ReadDrive(const JsonObject& json, ServerDrive& drive) {
  const long long id = json.NumberAt("id", -1);
  const auto info = json.Find("info");
  if (id < 0 || !info || !info->IsObject()) return AERROR::SERVER_NOT_FOUND;
  const std::string name = std::to_string(id);
  drive = {name, json.TextAt("guid", name), info->Copy()};
  return AERROR::SUCCESS;
}

}  // namespace

AERROR TSCore::GetDrives(std::vector<ServerDrive>& drives) const {
  Request request(host_, "drives", host_.api_server + kDrives, GetToken());
  if (const AERROR result = request.Get()) return result;
  // What can't be read must not pass for a list from which drives have been removed.
  const auto list = request.json().Find("list");
  if (!list || !list->IsArray()) return AERROR::SERVER_NOT_FOUND;
  std::vector<ServerDrive> read;
  for (const JsonObject& item : request.json().ItemsAt("list")) {
    if (const AERROR result = ReadDrive(item, read.emplace_back())) return result;
  }
  drives = std::move(read);
  return AERROR::SUCCESS;
}

AERROR TSCore::AddDrive(ServerDrive& drive) const {
  Request request(host_, "add drive", host_.api_server + kDrives, GetToken());
  const AERROR result = request.Send("POST", JsonOf({{"guid", drive.guid}, {"info", drive.info}}));
  return result ? result : ReadDrive(request.json(), drive);
}

AERROR TSCore::EditDrive(ServerDrive& drive) const {
  Request request(host_, "edit drive", host_.api_server + PathOf(drive.id), GetToken());
  const AERROR result = request.Send("PUT", JsonOf({{"info", drive.info}}));
  return result ? result : ReadDrive(request.json(), drive);
}

AERROR TSCore::DeleteDrive(const std::string& id) const {
  return Request(host_, "delete drive", host_.api_server + PathOf(id), GetToken()).Delete();
}

AERROR TSCore::SetPublished(ServerDrive& drive, bool published) const {
  Request request(host_, published ? "publish" : "unpublish",
                  host_.api_server + PathOf(drive.id) + "publish/", GetToken());
  const AERROR result = published ? request.Send("POST", JsonOf({})) : request.Delete();
  return result ? result : ReadDrive(request.json(), drive);
}
