#include "connectors/pcloud/tests/fake_pcloud.h"

namespace fake {
namespace {

enum Result {
  kNoParent = 2002,
  kAccessDenied = 2003,
  kExists = 2004,
  kNoFolder = 2005,
  kNotEmpty = 2006,
  kNoFile = 2009,
  kIntoItself = 2043,
  kNoItem = 2055,
};

std::string Date(std::time_t time, int zone_hours = 0) {
  std::string text = HttpTime(time + zone_hours * 3600);
  return text.replace(text.size() - 3, 3, "+0" + std::to_string(zone_hours) + "00");
}

bool IsAboutFolder(const Request& request) {
  return request.path.find("folder") != std::string::npos;
}

}  // namespace

PCloud::PCloud(const std::string& endpoint) : Service({endpoint}, "0") {
  Function("userinfo", &PCloud::UserInfo);
  Function("listfolder", &PCloud::ListFolder);
  Function("stat", &PCloud::Stat);
  Function("checksumfile", &PCloud::Checksum);
  Function("createfolder", &PCloud::CreateFolder);
  Function("renamefile", &PCloud::Rename);
  Function("renamefolder", &PCloud::Rename);
  Function("copyfile", &PCloud::CopyFile);
  Function("deletefile", &PCloud::Delete);
  Function("deletefolder", &PCloud::Delete);
  Function("deletefolderrecursive", &PCloud::Delete);
  Function("uploadfile", &PCloud::Upload);
  Function("getfilelink", &PCloud::FileLink);
  Function("getfilepublink", &PCloud::PublicLink);
  Function("getfolderpublink", &PCloud::PublicLink);
  OpenRoute("GET", "/secret-link-{}/content", [this](const Request& request) {
    return Response::Content(request, linked_.at(std::stoul(request.args[0])).content());
  });
}

Response PCloud::Refusal(int result) {
  return Response::Json(Object({{"result", result}, {"error", "Refused."}}));
}

void PCloud::SetLinkLifetime(std::time_t seconds) {
  const auto lock = tree().Lock();
  link_lifetime_ = seconds;
}

void PCloud::SetBestServer(std::string host) {
  const auto lock = tree().Lock();
  best_server_ = std::move(host);
}

void PCloud::Function(const std::string& name, Value (PCloud::*function)(const Request&)) {
  Route("", "/" + name, [this, function](const Request& request) {
    Value answer = (this->*function)(request);
    answer["result"] = 0;
    return Response::Json(answer);
  });
}

std::optional<Item> PCloud::Child(const std::string& parent, const std::string& name,
                                  bool folder) const {
  for (const Item& child : tree().Children(parent)) {
    if (child.name == name && child.folder == folder) return child;
  }
  return std::nullopt;
}

std::optional<Item> PCloud::Find(const std::string& path, bool folder) const {
  const auto [above, name] = SplitPath(path);
  if (name.empty()) return tree().Get(tree().root_id());
  const std::optional<Item> parent = Find(above, /*folder=*/true);
  return parent ? Child(parent->id, name, folder) : std::nullopt;
}

// The item that "fileid" or "folderid" names, or else "path".
Item PCloud::Need(const Request& request, bool folder) const {
  const std::string id = request.Query(folder ? "folderid" : "fileid");
  const auto item = id.empty() ? Find(request.Query("path"), folder) : tree().Get(id);
  if (!item || item->folder != folder) throw Refusal(folder ? kNoFolder : kNoFile);
  return *item;
}

Item PCloud::NeedFolder(const std::string& path) const {
  const std::optional<Item> item = Find(path, /*folder=*/true);
  if (!item) throw Refusal(kNoParent);
  return *item;
}

PCloud::Place PCloud::Target(const Request& request, const Item& source) const {
  if (request.query.contains("toname")) {
    const std::string folder = request.Query("tofolderid");
    return {folder.empty() ? source.parent : folder, request.Query("toname")};
  }
  const auto [folder, name] = SplitPath(request.Query("topath"));
  return {NeedFolder(folder).id, name.empty() ? source.name : name};
}

Value PCloud::Describe(const Item& item) const {
  Value json = Object({{"id", (item.folder ? "d" : "f") + item.id},
                       {item.folder ? "folderid" : "fileid", std::stoi(item.id)},
                       {"name", item.parent.empty() ? "/" : item.name},
                       {"isfolder", item.folder},
                       {"created", Date(item.created)},
                       {"modified", Date(item.modified)}});
  if (!item.folder) {
    json["size"] = item.size();
    json["hash"] = Json::UInt64{std::hash<std::string>()(item.content())};
  }
  json["ismine"] = !item.extra.contains("read_only");
  if (item.extra.contains("read_only")) json[item.folder ? "cancreate" : "canmodify"] = false;
  return json;
}

Item PCloud::Store(const Place& place, std::string content, bool replace) {
  const std::optional<Item> old = Child(place.parent, place.name, /*folder=*/false);
  if (old && !replace) throw Refusal(kExists);
  return old ? tree().Write(old->id, std::move(content))
             : tree().AddFile(place.parent, place.name, std::move(content));
}

Value PCloud::UserInfo(const Request&) {
  return Object({{"userid", 123},
                 {"email", "tess@example.com"},
                 {"quota", std::int64_t{10} << 30},
                 {"usedquota", 4}});
}

Value PCloud::Contents(const Request& request, const Item& folder) const {
  Value contents = Array();
  for (const Item& child : tree().Children(folder.id)) {
    Value& entry = contents.append(Describe(child));
    if (child.folder && request.Number("recursive")) entry["contents"] = Contents(request, child);
  }
  return contents;
}

Value PCloud::ListFolder(const Request& request) {
  const Item folder = Need(request, /*folder=*/true);
  Value answer = Metadata(folder);
  answer["metadata"]["contents"] = Contents(request, folder);
  return answer;
}

Value PCloud::Stat(const Request& request) {
  NeedFolder(SplitPath(request.Query("path")).first);
  const std::optional<Item> item = Find(request.Query("path"), /*folder=*/false);
  if (!item) throw Refusal(kNoItem);
  return Metadata(*item);
}

Value PCloud::Checksum(const Request& request) {
  const Item file = Need(request, /*folder=*/false);
  Value answer = Metadata(file);
  answer["sha1"] = Sha1(file.content());
  return answer;
}

Value PCloud::CreateFolder(const Request& request) {
  Place place = {request.Query("folderid"), request.Query("name")};
  if (place.parent.empty()) {
    const auto [folder, name] = SplitPath(request.Query("path"));
    place = {NeedFolder(folder).id, name};
  }
  if (Child(place.parent, place.name, /*folder=*/true)) throw Refusal(kExists);
  return Metadata(tree().AddFolder(place.parent, place.name));
}

Value PCloud::Rename(const Request& request) {
  const Item item = Need(request, IsAboutFolder(request));
  const Place place = Target(request, item);
  if (tree().IsWithin(place.parent, item.id)) throw Refusal(kIntoItself);
  if (const auto old = Child(place.parent, place.name, item.folder); old && old->id != item.id) {
    if (item.folder) throw Refusal(kExists);
    tree().Remove(old->id);
  }
  return Metadata(tree().Move(item.id, place.parent, place.name));
}

Value PCloud::CopyFile(const Request& request) {
  const Item file = Need(request, /*folder=*/false);
  return Metadata(Store(Target(request, file), file.content(), !request.Number("noover")));
}

Value PCloud::Delete(const Request& request) {
  const Item item = Need(request, IsAboutFolder(request));
  if (item.parent.empty() || item.extra.contains("read_only")) throw Refusal(kAccessDenied);
  const bool recursive = request.path.ends_with("recursive");
  if (item.folder && !recursive && !tree().Children(item.id).empty()) throw Refusal(kNotEmpty);
  tree().Remove(item.id);
  if (recursive) return Object({{"deletedfiles", 0}, {"deletedfolders", 1}});
  Value answer = Metadata(item);
  answer["metadata"]["isdeleted"] = true;
  return answer;
}

// A bare file comes by PUT, unless it is empty, and a form by POST. Where the service finds no file
// it reports success all the same.
Value PCloud::Upload(const Request& request) {
  const bool form = request.Header("Content-Type").starts_with("multipart/");
  if (form ? request.method != "POST" : request.method != "PUT" || request.body.empty()) {
    return Object({{"fileids", Array()}, {"metadata", Array()}});
  }
  Place place = {Need(request, /*folder=*/true).id, request.Query("filename")};
  if (request.Number("renameifexists") && Child(place.parent, place.name, /*folder=*/false))
    place.name += " (2)";
  Item file = Store(place, form ? request.Parts().back().content : request.body);
  file = tree().Edit(file.id,
                     [&](Item& item) { item.modified = request.Number("mtime", item.modified); });
  return Object({{"fileids", Array({std::stoi(file.id)})},
                 {"metadata", Array({Describe(file)})},
                 {"checksums", Array({Object()})}});
}

Value PCloud::FileLink(const Request& request) {
  linked_.push_back(Need(request, /*folder=*/false));
  Value hosts = Array({request.Header("Host")});
  if (!best_server_.empty()) hosts = Array({best_server_, request.Header("Host")});
  return Object({{"hosts", hosts},
                 {"path", "/secret-link-" + std::to_string(linked_.size() - 1) + "/content"},
                 {"expires", Date(std::time(nullptr) + link_lifetime_, /*zone_hours=*/2)}});
}

Value PCloud::PublicLink(const Request& request) {
  return Object({{"link", "https://public.example/" + Need(request, IsAboutFolder(request)).id}});
}

}  // namespace fake
