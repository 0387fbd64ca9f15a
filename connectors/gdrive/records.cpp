#include "connectors/gdrive/records.h"

#include <ranges>
#include <span>
#include <utility>

#include "common/closed_folder.h"
#include "common/text.h"
#include "connectors/common/item_path.h"
#include "connectors/common/root_record.h"

namespace GOOGLE {
namespace {

using Row = std::pair<std::string_view, std::string_view>;

constexpr unsigned kAttrLink = 0x4;  // no host reads it

constexpr std::string_view kOwnTypes = "application/vnd.google-apps.";
constexpr std::string_view kShortcutType = "application/vnd.google-apps.shortcut";

constexpr Row kDocumentKinds[] = {
    {"application/vnd.google-apps.document", "Google Docs"},
    {"application/vnd.google-apps.drawing", "Google Drawing"},
    {"application/vnd.google-apps.form", "Google Forms"},
    {"application/vnd.google-apps.fusiontable", "Google Fusion Tables"},
    {"application/vnd.google-apps.presentation", "Google Slides"},
    {"application/vnd.google-apps.script", "Google Apps Scripts"},
    {"application/vnd.google-apps.site", "Google Sites"},
    {"application/vnd.google-apps.sites", "Google Sites"},
    {"application/vnd.google-apps.spreadsheet", "Google Sheets"},
};

constexpr Row kOfficeTypes[] = {
    {"docx", "application/vnd.openxmlformats-officedocument.wordprocessingml.document"},
    {"xlsx", "application/vnd.openxmlformats-officedocument.spreadsheetml.sheet"},
    {"pptx", "application/vnd.openxmlformats-officedocument.presentationml.presentation"},
    {"ppsx", "application/vnd.openxmlformats-officedocument.presentationml.slideshow"},
    {"sldx", "application/vnd.openxmlformats-officedocument.presentationml.slide"},
    {"one", "application/onenote"},
};

std::string LookUp(std::span<const Row> table, std::string_view key) {
  const auto row = std::ranges::find(table, key, &Row::first);
  return row == table.end() ? std::string() : std::string(row->second);
}

// What Drive calls a document; empty for folders, and for files with bytes of their own.
std::string DocumentKind(const std::string& type) {
  if (!type.starts_with(kOwnTypes) || type == kFolderType) return {};
  const std::string kind = LookUp(kDocumentKinds, type);
  return kind.empty() ? "Google Drive" : kind;
}

std::string LinkText(std::string url) {
  replace_all(url, "&", "&amp;");
  replace_all(url, "<", "&lt;");
  replace_all(url, ">", "&gt;");
  return string_format(
      "<?xml version=\"1.0\" encoding=\"UTF-8\"?>\n"
      "<!DOCTYPE plist PUBLIC \"-//Apple//DTD PLIST 1.0//EN\" "
      "\"http://www.apple.com/DTDs/PropertyList-1.0.dtd\">\n"
      "<plist version=\"1.0\">\n"
      "<dict>\n"
      "<key>URL</key>\n"
      "<string>%s</string>\n"
      "</dict>\n"
      "</plist>\n",
      url.c_str());
}

}  // namespace

bool IsVirtualId(std::string_view id) {
  return id == kVirtualRootId || id == kSharedId || id == kTeamDrivesId;
}

_FS_FILE_V2 MadeUpFolder(std::string id, std::string name) {
  _FS_FILE_V2 folder = VirtualFolder(std::move(id), std::move(name));
  folder.attr |= kAttrTakesNoFiles;
  return folder;
}

bool FillData(const JsonObject& item, _FS_FILE_V2* out) {
  for (const char* member : {"id", "mimeType", "name", "modifiedTime"}) {
    if (!item.Find(member)) return false;
  }
  const std::string type = item.TextAt("mimeType");
  if (type == kShortcutType) return false;
  const std::string document_kind = DocumentKind(type);
  const bool folder = type == kFolderType;
  if (!folder && !item.Find(document_kind.empty() ? "size" : "webViewLink")) return false;

  out->id = item.TextAt("id");
  out->name = WithoutSlashes(item.TextAt("name"));
  out->ctime = out->atime = out->mtime = item.TextAt("modifiedTime");
  out->attr = folder ? kAttrFolder : kAttrFile;
  out->size = folder ? 0 : item.NumberAt("size");
  if (!document_kind.empty()) {
    out->name += "." + document_kind + ".webloc";
    out->ctx = LinkText(item.TextAt("webViewLink"));
    out->size = std::ssize(out->ctx);
    out->attr |= kAttrLink | kAttrVirtual | kAttrTakesNoChanges;
  }
  if (folder && !item.BoolAt("capabilities/canAddChildren", true)) out->attr |= kAttrTakesNoFiles;
  if (!folder && !item.BoolAt("capabilities/canModifyContent", true)) {
    out->attr |= kAttrTakesNoChanges;
  }
  if (item.Find("parents")) {
    out->parents.clear();
    for (const JsonObject& parent : item.ItemsAt("parents")) {
      if (parent.IsText()) out->parents.insert(out->parents.begin(), std::string(parent));
    }
  }
  return true;
}

std::string InFolder(std::string id) {
  replace_all(id, "\\", "\\\\");
  replace_all(id, "\"", "\\\"");
  return '"' + id + "\" in parents";
}

std::string OfficeTypeOf(std::string_view name) {
  return LookUp(kOfficeTypes, AsciiLower(name.substr(name.rfind('.') + 1)));
}

}  // namespace GOOGLE
