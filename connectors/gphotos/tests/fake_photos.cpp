#include "connectors/gphotos/tests/fake_photos.h"

namespace fake {
namespace {

Response Error(int status, const char* message) {
  return Response::Json(Object({{"error", Object({{"code", status}, {"message", message}})}}),
                        status);
}

std::string TypeOf(const std::string& name) {
  if (name.ends_with(".jpg")) return "image/jpeg";
  return name.ends_with(".mp4") ? "video/mp4" : "";
}

}  // namespace

Photos::Photos() : Service({"google", "photos"}) {
  Route("GET", "/oauth2/v1/userinfo", [](const Request&) {
    return Response::Json(Object({{"name", "Tess"}}));
  });
  Route("GET", "/v1/{}", this, &Photos::List);
  Route("GET", "/v1/{}/{}", [this](const Request& request) {
    return Response::Json(Describe(request, Need(request.args[1], request.args[0] == "albums")));
  });
  Route("POST", "/v1/albums", [this](const Request& request) {
    const std::string title = request.BodyJson()["album"]["title"].asString();
    return Response::Json(Describe(request, tree().AddFolder(tree().root_id(), title)));
  });
  Route("PATCH", "/v1/albums/{}", [this](const Request& request) {
    if (request.Query("updateMask") != "title") return Error(400, "Invalid update mask.");
    const Item album = Need(request.args[0], /*album=*/true);
    const std::string title = request.BodyJson()["title"].asString();
    return Response::Json(Describe(request, tree().Move(album.id, album.parent, title)));
  });
  Route("POST", "/v1/mediaItems:search", this, &Photos::Search);
  Route("POST", "/v1/uploads", [this](const Request& request) {
    if (request.Header("X-Goog-Upload-Protocol") != "raw") return Error(400, "Bad protocol.");
    const std::string token = "upload+/" + tree().NewId();
    uploads_[token] = request;
    return Response{200, {}, token};
  });
  Route("POST", "/v1/mediaItems:batchCreate", this, &Photos::BatchCreate);
  OpenRoute("", "/content/{}/{}={}", this, &Photos::Content);
  OpenRoute("", "/video/{}", [this](const Request& request) {
    return Response::Content(request, Need(request.args[0], /*album=*/false).content());
  });
}

void Photos::ExpireAddresses() {
  const auto lock = tree().Lock();
  ++address_series_;
}

Item Photos::Need(const std::string& id, bool album) const {
  const std::optional<Item> item = tree().Get(id);
  if (!item || item->folder != album) throw Error(404, "The provided ID does not match.");
  return *item;
}

Value Photos::Describe(const Request& request, const Item& item) const {
  if (item.folder) return Object({{"id", item.id}, {"title", item.name}, {"isWriteable", true}});
  return Object(
      {{"id", item.id},
       {"filename", item.name},
       {"mimeType", TypeOf(item.name)},
       {"baseUrl", request.origin + "/content/" + std::to_string(address_series_) + "/" + item.id},
       {"mediaMetadata", Object({{"creationTime", IsoTime(item.created)}})}});
}

// An empty page is an empty object.
Response Photos::Paged(const Request& request, const char* member, const std::vector<Item>& items,
                       const std::string& token, std::int64_t size,
                       std::int64_t largest_size) const {
  if (size > largest_size) return Error(400, "Page size too large.");
  const Page page = PageOf(items, token, size);
  Value json = Object();
  for (const Item& item : page.entries) json[member].append(Describe(request, item));
  if (!page.next.empty()) json["nextPageToken"] = page.next;
  return Response::Json(json);
}

Response Photos::List(const Request& request) {
  const std::string& collection = request.args[0];
  if (collection == "sharedAlbums") return Error(403, "Request had insufficient scopes.");
  std::vector<Item> items = tree().Below(tree().root_id());
  std::erase_if(items, [&](const Item& item) { return item.folder != (collection == "albums"); });
  return Paged(request, collection.c_str(), items, request.Query("pageToken"),
               request.Number("pageSize", 20), collection == "mediaItems" ? 100 : 50);
}

Response Photos::Search(const Request& request) {
  const Value search = request.BodyJson();
  const Item album = Need(search["albumId"].asString(), /*album=*/true);
  return Paged(request, "mediaItems", tree().Children(album.id), search["pageToken"].asString(),
               search.get("pageSize", 25).asInt(), 100);
}

// A video's "=d" is a still picture, and its "=dv" a redirect.
Response Photos::Content(const Request& request) {
  if (request.args[0] != std::to_string(address_series_)) return Error(403, "Expired.");
  const Item item = Need(request.args[1], /*album=*/false);
  const bool video = TypeOf(item.name).starts_with("video");
  if (request.args[2] != (video ? "dv" : "d")) return {200, {}, "a preview"};
  return video ? Response::Redirect(request.origin + "/video/" + item.id)
               : Response::Content(request, item.content());
}

Response Photos::BatchCreate(const Request& request) {
  const Value batch = request.BodyJson();
  const std::string album = Need(batch.get("albumId", tree().root_id()).asString(), true).id;
  Value results = Array();
  int status = 200;
  for (const Value& entry : batch["newMediaItems"]) {
    const std::string token = entry["simpleMediaItem"]["uploadToken"].asString();
    const Request upload = std::exchange(uploads_[token], {});
    const std::string name = entry["simpleMediaItem"]
                                 .get("fileName", upload.Header("X-Goog-Upload-File-Name"))
                                 .asString();
    Value& result = results.append(Object({{"uploadToken", token}}));
    if (upload.body.empty() || TypeOf(name).empty()) {
      result["status"] = Object({{"code", 3}, {"message", "Failed: not a media file."}});
      status = 207;
      continue;
    }
    result["status"] = Object({{"message", "Success"}});
    result["mediaItem"] = Describe(request, tree().AddFile(album, name, upload.body));
    result["mediaItem"].removeMember("baseUrl");
  }
  return Response::Json(Object({{"newMediaItemResults", results}}), status);
}

}  // namespace fake
