// Listing folders and looking items up.
#include "common/path.h"
#include "common/text.h"
#include "connectors/gphotos/gphotos.h"

namespace GOOGLEPHOTO {
namespace {

constexpr int kEntriesPerPage = 50;
constexpr int kAlbumEntriesPerPage = 100;

bool IsRoot(std::string_view id) { return id.empty() || id == "/"; }

bool IsRootFolder(std::string_view id) { return id == kAlbums || id == kMediaItems; }

}  // namespace

AERROR GooglePhoto::GetFileList(const char* id, IFileList* sink, char** msg) {
  const ExplainRefusals explain(msg);
  if (!id) return AERROR::ACCESS_VIOLATION;
  const std::string folder = id;
  if (IsRoot(folder)) {
    if (!sink) return AERROR::INVALID_PARAMETER;
    for (const _FS_FILE_V2& record : root_folders_) sink->AddFile(&record);
    return AERROR::SUCCESS;
  }
  if (!IsRootFolder(folder) && AlbumIdOf(folder).empty()) return AERROR::PATH_NOT_FOUND;
  return background_.Run(folder, sink,
                         [this, folder](IFileList& records) { return List(folder, records); });
}

AERROR GooglePhoto::List(const std::string& folder, IFileList& sink) {
  const std::string collection = IsRootFolder(folder) ? folder : kMediaItems;
  const int product_albums_before = product_albums_made_;
  bool lacks_product_album = folder == kAlbums;
  std::string token;
  const auto read = [&](const JsonObject& page) {
    for (const JsonObject& entry : page.ItemsAt(collection.c_str())) {
      _FS_FILE_V2 record;
      if (collection == kMediaItems) {
        Describe(entry, /*listed=*/true, &record);
      } else {
        record = AlbumRecord(entry);
      }
      if (releasing()) return AERROR::CANCEL;
      if (record.name == kProductAlbum) lacks_product_album = false;
      if (!record.id.empty()) sink.AddFile(&record);
    }
    token = page.TextAt("nextPageToken");
    return token.empty() ? AERROR::SUCCESS : AERROR::RETRY;
  };
  const AERROR result =
      Ask("_GetFileList", [&](CURLImpl& curl) { return AskForPage(curl, folder, token); },
          OnJson(read), {{http::kForbidden, Refusal("list denied", AERROR::ACCESS_DENIED)}});
  if (result == AERROR::SUCCESS && lacks_product_album) {
    if (const auto album = ProductAlbumSince(product_albums_before)) sink.AddFile(&*album);
  }
  return result;
}

_CURLRTN GooglePhoto::AskForPage(CURLImpl& curl, const std::string& folder,
                                 const std::string& token) const {
  if (IsRootFolder(folder)) {
    curl.AddQuery("pageSize", kEntriesPerPage);
    if (!token.empty()) curl.AddQuery("pageToken", token);
    return GetJson(curl, api_ + folder);
  }
  JsonObject search = JsonOf({{"albumId", AlbumIdOf(folder)}, {"pageSize", kAlbumEntriesPerPage}});
  if (!token.empty()) search.Insert("pageToken", token);
  return Perform(curl, "POST", api_ + "mediaItems:search", search);
}

// A size that cannot be had stays as it was.
void GooglePhoto::Describe(const JsonObject& item, bool listed, _FS_FILE_V2* out) {
  FillData(item, out);
  if (!item.Find("mediaMetadata") || !item.Find("baseUrl")) return;
  if (const auto known = listed ? sizes_.Find(out->id, "") : std::nullopt) {
    out->size = known->size;
    return;
  }
  const std::string url = ContentUrl(item);
  const std::optional<long long> size = url.empty() ? 0 : GetFileSize(url);
  if (size) sizes_.Learn(out->id, "", {.size = *size});
  out->size = size.value_or(out->size);
}

std::optional<long long> GooglePhoto::GetFileSize(const std::string& url) {
  const auto ask = [&](CURLImpl& curl) {
    curl.SetURL(url);
    curl.KeepOutOfLog();
    Sign(curl);
    return curl.PerformHead();
  };
  long long size = 0;
  const auto read = [&](_CURLRTN& answer) {
    size = ParseInteger(answer.Header("Content-Length")).value_or(0);
    return size > 0 ? AERROR::SUCCESS : AERROR::FAILED;
  };
  if (Ask("GetFileSize", ask, {{http::k2xx, read}}) != AERROR::SUCCESS) return std::nullopt;
  return size;
}

AERROR GooglePhoto::GetFileInfo(const char* id, _FS_FILE_V2* out, char** msg) {
  const ExplainRefusals explain(msg);
  if (!id || !out) return AERROR::INVALID_PARAMETER;
  const std::string wanted = id;
  if (IsRoot(wanted) || IsRootFolder(wanted)) {
    out->id = wanted;
    out->attr = kAttrFolder;
    out->size = 0;
    return AERROR::SUCCESS;
  }
  const bool album = !AlbumIdOf(wanted).empty();
  const std::string url = UrlOf(album ? kAlbums : kMediaItems, get_file_name(wanted));
  const auto read = [&](const JsonObject& resource) {
    if (album) {
      *out = AlbumRecord(resource);
    } else {
      Describe(resource, /*listed=*/false, out);
    }
    out->id = wanted;
  };
  return Ask("GetFileInfo", [&](CURLImpl& curl) { return GetJson(curl, url); }, OnJson(read),
             {{http::kNotFound, AERROR::FILE_NOT_FOUND}});
}

}  // namespace GOOGLEPHOTO
