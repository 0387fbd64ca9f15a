// Ids, and the service's albums and media items as item records.
#pragma once

#include <string>
#include <string_view>

#include "common/json_object.h"
#include "common/records.h"

namespace GOOGLEPHOTO {

// The ids of the root's two folders. Each is also the name of the service's collection, and of the
// array in its pages. What lies in one has an id that begins with the folder's:
// "albums/TITLE/ALBUM-ID", "mediaItems/ITEM-ID". The service no longer shows shared albums.
inline constexpr char kAlbums[] = "albums";
inline constexpr char kMediaItems[] = "mediaItems";

// The service's id of an album; empty when `id` names anything else.
std::string AlbumIdOf(std::string_view id);

// A folder of this moment, of whose changes nobody tells.
_FS_FILE_V2 UnreportedFolder(std::string id, std::string name);

// Albums have no time, so the record has the present one. Its id is empty when the album has none.
_FS_FILE_V2 AlbumRecord(const JsonObject& album);

// All but the size, which the service does not tell.
void FillData(const JsonObject& item, _FS_FILE_V2* out);

// Where the bytes of a media item are to be had for the next hour; empty for one that is neither
// image nor video.
std::string ContentUrl(const JsonObject& item);

}  // namespace GOOGLEPHOTO
