#include "connectors/gphotos/records.h"

#include "common/path.h"
#include "connectors/common/item_path.h"
#include "connectors/common/root_record.h"

namespace GOOGLEPHOTO {

std::string AlbumIdOf(std::string_view id) {
  const size_t slash = id.find('/');
  return slash != id.npos && id.substr(0, slash) == kAlbums ? get_file_name(id) : "";
}

_FS_FILE_V2 UnreportedFolder(std::string id, std::string name) {
  _FS_FILE_V2 folder = VirtualFolder(std::move(id), std::move(name));
  folder.attr |= kAttrUnreported;
  return folder;
}

_FS_FILE_V2 AlbumRecord(const JsonObject& album) {
  const std::string id = album.TextAt("id"), title = album.TextAt("title");
  return UnreportedFolder(id.empty() ? "" : std::string(kAlbums) + "/" + title + "/" + id,
                          WithoutSlashes(title));
}

void FillData(const JsonObject& item, _FS_FILE_V2* out) {
  if (const std::string id = item.TextAt("id"); !id.empty()) out->id = JoinPath(kMediaItems, id);
  out->name = WithoutSlashes(item.TextAt("filename", out->name));
  out->attr = kAttrFile;
  if (const std::string time = item.TextAt("mediaMetadata/creationTime"); !time.empty()) {
    out->ctime = out->atime = out->mtime = time;
  }
}

std::string ContentUrl(const JsonObject& item) {
  const std::string base = item.TextAt("baseUrl"), type = item.TextAt("mimeType");
  if (base.empty()) return {};
  if (type.find("image") != type.npos) return base + "=d";
  if (type.find("video") != type.npos) return base + "=dv";
  return {};
}

}  // namespace GOOGLEPHOTO
