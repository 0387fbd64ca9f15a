#include "connectors/yandex/tests/fake_yandex.h"

#include "common/crypto.h"

namespace fake {
namespace {

Response Error(int status, const char* name) {
  return Response::Json(Object({{"error", name}, {"description", name}, {"message", name}}),
                        status);
}

Response Link(const std::string& url, const char* method, int status = 200) {
  return Response::Json(Object({{"href", url}, {"method", method}, {"templated", false}}), status);
}

// The path in the tree that an argument names.
std::string PathAt(const Request& request, const char* argument = "path") {
  std::string path = request.Query(argument);
  if (path.empty() || path.find("//") != path.npos) throw Error(400, "FieldValidationError");
  // What stands before the first colon is the area, such as "trash".
  if (path.starts_with("disk:")) {
    path.erase(0, path.find(':') + 1);
  } else if (path.find(':') != path.npos) {
    throw Error(400, "FieldValidationError");
  }
  if (path.ends_with('/')) path.pop_back();
  return path;
}

}  // namespace

Yandex::Yandex() : Service({"yandex"}) {
  Route("GET", "/v1/disk/", [](const Request&) {
    return Response::Json(
        Object({{"user", Object({{"uid", "7"}, {"login", "tess"}, {"display_name", "Tess"}})},
                {"total_space", std::int64_t{10} << 30},
                {"used_space", 4}}));
  });
  Route("GET", "/v1/disk/resources", this, &Yandex::Get);
  Route("PATCH", "/v1/disk/resources", this, &Yandex::Get);  // own properties are not kept
  Route("PUT", "/v1/disk/resources", this, &Yandex::CreateFolder);
  Route("DELETE", "/v1/disk/resources", this, &Yandex::Delete);
  Route("POST", "/v1/disk/resources/move", this, &Yandex::Move);
  Route("GET", "/v1/disk/operations/{}", this, &Yandex::Poll);
  Route("PUT", "/v1/disk/resources/publish", [this](const Request& request) {
    tree().Edit(Need(PathAt(request)).id, [](Item& item) { item.extra["published"]; });
    return LinkTo(request, PathAt(request), 200);
  });
  Route("GET", "/v1/disk/resources/upload", this, &Yandex::UploadLink);
  OpenRoute("PUT", "/secret-link-up/{}", this, &Yandex::Store);
  Route("GET", "/v1/disk/resources/download", [this](const Request& request) {
    return Link(request.origin + "/secret-link-down/" + Need(PathAt(request)).id, "GET");
  });
  OpenRoute("GET", "/secret-link-down/{}", [](const Request& request) {
    return Response::Redirect(request.origin + "/secret-link-storage/" + request.args[0]);
  });
  OpenRoute("GET", "/secret-link-storage/{}", [this](const Request& request) {
    const std::optional<Item> file = tree().Get(request.args[0]);
    return file ? Response::Content(request, file->content()) : Response{404};
  });
}

void Yandex::SetOperations(int polls, std::string ending) {
  const auto lock = tree().Lock();
  next_operation_ = {polls, std::move(ending), {}};
}

bool Yandex::IsAuthorized(const Request& request) const {
  return request.Header("Authorization") == "OAuth " + access_token();
}

Item Yandex::Need(const std::string& path) const {
  const std::optional<Item> item = tree().Find(path);
  if (!item) throw Error(404, "DiskNotFoundError");
  return *item;
}

Item Yandex::NeedParent(const std::string& path) const {
  const std::optional<Item> parent = tree().Find(SplitPath(path).first);
  if (!parent || !parent->folder) throw Error(409, "DiskPathDoesntExistsError");
  return *parent;
}

Value Yandex::Describe(const Item& item) const {
  const bool root = item.parent.empty();
  std::string modified = IsoTime(item.modified);
  Value json = Object({{"path", "disk:" + (root ? "/" : tree().PathOf(item.id))},
                       {"name", root ? "disk" : item.name},
                       {"type", item.folder ? "dir" : "file"},
                       {"modified", modified.replace(modified.size() - 1, 1, "+00:00")}});
  if (!item.folder) {
    json["size"] = item.size();
    json["md5"] = HexEncode(Md5(item.content()));
  }
  if (item.extra.contains("published")) json["public_url"] = "https://public.example/" + item.id;
  return json;
}

Response Yandex::LinkTo(const Request& request, const std::string& path, int status) const {
  return Link(request.origin + "/v1/disk/resources?path=" + Encode("disk:" + path), "GET", status);
}

Response Yandex::Do(const Request& request, const Item& item, std::function<void()> work,
                    Response done) {
  if (tree().Children(item.id).empty()) {
    work();
    return done;
  }
  operations_.push_back(next_operation_);
  operations_.back().work = std::move(work);
  const std::string number = std::to_string(operations_.size() - 1);
  return Link(request.origin + "/v1/disk/operations/" + number, "GET", 202);
}

Response Yandex::Get(const Request& request) {
  const Item item = Need(PathAt(request));
  Value json = Describe(item);
  if (!item.folder) return Response::Json(json);
  const std::vector<Item> children = tree().Children(item.id);
  const size_t offset = request.Number("offset"), limit = request.Number("limit", 20);
  Value& page = json["_embedded"] = Object(
      {{"items", Array()}, {"offset", offset}, {"limit", limit}, {"total", children.size()}});
  for (size_t n = offset; n < std::min(children.size(), offset + limit); ++n) {
    page["items"].append(Describe(children[n]));
  }
  return Response::Json(json);
}

Response Yandex::CreateFolder(const Request& request) {
  const std::string path = PathAt(request);
  if (tree().Find(path)) return Error(409, "DiskPathPointsToExistentDirectoryError");
  tree().AddFolder(NeedParent(path).id, SplitPath(path).second);
  return LinkTo(request, path, 201);
}

Response Yandex::Move(const Request& request) {
  const Item item = Need(PathAt(request, "from"));
  const std::string path = PathAt(request);
  const Item parent = NeedParent(path);
  if (tree().Find(path) || tree().IsWithin(parent.id, item.id)) {
    return Error(409, "DiskResourceAlreadyExistsError");
  }
  return Do(
      request, item, [=, this] { tree().Move(item.id, parent.id, SplitPath(path).second); },
      LinkTo(request, path, 201));
}

Response Yandex::Delete(const Request& request) {
  const Item item = Need(PathAt(request));
  return Do(request, item, [=, this] { tree().Remove(item.id); }, {204});
}

Response Yandex::Poll(const Request& request) {
  Operation& operation = operations_.at(std::stoul(request.args[0]));
  const std::string status = operation.polls_left-- > 0 ? "in-progress" : operation.ending;
  if (status == "success" && operation.work) std::exchange(operation.work, nullptr)();
  return Response::Json(Object({{"status", status}}));
}

Response Yandex::UploadLink(const Request& request) {
  const Target target = {PathAt(request), request.Query("overwrite") == "true"};
  CheckFree(target);
  targets_.push_back(target);
  return Link(request.origin + "/secret-link-up/" + std::to_string(targets_.size() - 1), "PUT");
}

void Yandex::CheckFree(const Target& target) const {
  NeedParent(target.path);
  const std::optional<Item> old = tree().Find(target.path);
  if (old && (old->folder || !target.overwrite)) throw Error(409, "DiskResourceAlreadyExistsError");
}

Response Yandex::Store(const Request& request) {
  const Target& target = targets_.at(std::stoul(request.args[0]));
  CheckFree(target);
  tree().Put(target.path, request.body);
  return {201};
}

}  // namespace fake
