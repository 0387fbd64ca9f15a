// Making and renaming albums.
#include "common/path.h"
#include "connectors/common/item_path.h"
#include "connectors/gphotos/gphotos.h"

namespace GOOGLEPHOTO {

AERROR GooglePhoto::CreateDirectory(const char* parent, _FS_FILE_V2* record, char** msg) {
  const ExplainRefusals explain(msg);
  if (!parent) return AERROR::ACCESS_VIOLATION;
  if (!record) return AERROR::INVALID_PARAMETER;
  const auto ask = [&](CURLImpl& curl) {
    return Perform(curl, "POST", api_ + kAlbums,
                   JsonOf({{"album", JsonOf({{"title", record->name}})}}));
  };
  const StatusHandlers handlers = OrCannotMake(OnJson([&](const JsonObject& album) {
    *record = AlbumRecord(
        JsonOf({{"id", album.GetObject("id")}, {"title", album.TextAt("title", record->name)}}));
  }));
  return Ask("CreateDirectory", ask, handlers);
}

// For a listing that has not found the product album, and that began when we had made `made_before`
// of them. Albums cannot be deleted, so listings side by side must not make one each.
std::optional<_FS_FILE_V2> GooglePhoto::ProductAlbumSince(int made_before) {
  const std::lock_guard lock(product_album_mutex_);
  if (product_albums_made_ != made_before) return product_album_;
  _FS_FILE_V2 album;
  album.name = kProductAlbum;
  if (releasing() || CreateDirectory(kAlbums, &album, nullptr) != AERROR::SUCCESS) {
    return std::nullopt;
  }
  ++product_albums_made_;
  return product_album_ = album;
}

// The id keeps the old title, which no request reads.
AERROR GooglePhoto::Rename(const char* id, const char* folder, _FS_FILE_V2* record, char** msg) {
  const ExplainRefusals explain(msg);
  if (!id || !folder || !record) return AERROR::INVALID_PARAMETER;
  const std::string node = id, target = folder;
  if (!node.starts_with(JoinPath(kAlbums, ""))) return AERROR::ACCESS_DENIED;
  const std::string album = AlbumIdOf(node);
  const std::string title =
      record->name.empty() ? target.substr(target.find_last_of("/\\") + 1) : record->name;
  if (album.empty() || title.empty()) return AERROR::INVALID_PARAMETER;
  const auto ask = [&](CURLImpl& curl) {
    curl.AddQuery("updateMask", "title");
    return Perform(curl, "PATCH", UrlOf(kAlbums, album), JsonOf({{"title", title}}));
  };
  StatusHandlers handlers = OnJson([&](const JsonObject& renamed) {
    record->name = WithoutSlashes(renamed.TextAt("title", title));
    record->id = node;
  });
  handlers.emplace(http::k4xx, AERROR::INVALID_PARAMETER);
  return Ask(
      "Rename", ask, handlers,
      {{http::kForbidden, AERROR::ACCESS_DENIED}, {http::kNotFound, AERROR::FILE_NOT_FOUND}});
}

}  // namespace GOOGLEPHOTO
