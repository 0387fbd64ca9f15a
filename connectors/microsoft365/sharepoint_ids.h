// Every SharePoint id is the text {"id": ..., "type": ...}; that of the mount point is empty.
// Hosts store these texts, so their form is fixed.
#pragma once

#include <optional>
#include <string>

namespace SHAREPOINT {

// A folder of the connector's own making: one of the two below, or the address that lists it.
inline constexpr char kVirtualFolder[] = "virtual_folder";
inline constexpr char kAllSites[] = "root";
inline constexpr char kCustomSites[] = "custom";
// A site, by Graph's id.
inline constexpr char kSite[] = "site";
// "drive|item", or the drive alone for a library whose root folder could not be looked up.
inline constexpr char kDrive[] = "drive";

std::string MakeId(const std::string& id, const char* type);

struct ItemId {
  // Nothing for a text that is no id.
  static std::optional<ItemId> Parse(const char* text);

  std::string id;
  std::string type;
};

// An id of the type kDrive.
struct DriveItemId {
  // Nothing for any other text.
  static std::optional<DriveItemId> Parse(const char* text);
  std::string Text() const;

  std::string drive;
  std::string item;  // empty for the drive alone
};

}  // namespace SHAREPOINT
