#include "connectors/microsoft365/sharepoint_ids.h"

#include "common/text.h"
#include "connectors/common/json_request.h"

namespace SHAREPOINT {

std::string MakeId(const std::string& id, const char* type) {
  return JsonOf({{"id", id}, {"type", type}}).ToText();
}

std::optional<ItemId> ItemId::Parse(const char* text) {
  const std::optional<JsonObject> json = JsonObject::Parse(OrEmpty(text));
  if (!json || !json->Find("id") || !json->Find("type")) return std::nullopt;
  return ItemId{json->TextAt("id"), json->TextAt("type")};
}

std::optional<DriveItemId> DriveItemId::Parse(const char* text) {
  const std::optional<ItemId> parsed = ItemId::Parse(text);
  if (!parsed || parsed->type != kDrive) return std::nullopt;
  const std::vector<std::string> pieces = tokenize(parsed->id, '|');
  if (pieces.size() != 2 || pieces[1].empty()) return DriveItemId{parsed->id, ""};
  return DriveItemId{pieces[0], pieces[1]};
}

std::string DriveItemId::Text() const {
  return MakeId(item.empty() ? drive : drive + "|" + item, kDrive);
}

}  // namespace SHAREPOINT
