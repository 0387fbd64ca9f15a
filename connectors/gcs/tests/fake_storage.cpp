#include "connectors/gcs/tests/fake_storage.h"

#include "common/crypto.h"
#include "common/text.h"

namespace fake {
namespace {

Response Error(int status, const std::string& message) {
  const std::map<int, const char*> reasons = {
      {400, "invalid"}, {404, "notFound"}, {409, "conflict"}, {412, "conditionNotMet"}};
  return CloudStorage::Refusal(status, reasons.at(status), message);
}

Value DescribeBucket(const Item& bucket) {
  return Object({{"kind", "storage#bucket"},
                 {"name", bucket.name},
                 {"timeCreated", IsoTime(bucket.created)}});
}

std::string Crc32c(const std::string& content) {
  std::uint32_t crc = ~0U;
  for (const unsigned char byte : content) {
    crc ^= byte;
    for (int bit = 0; bit < 8; ++bit) crc = crc & 1 ? crc >> 1 ^ 0x82F63B78 : crc >> 1;
  }
  std::string bytes;
  for (const int shift : {24, 16, 8, 0}) bytes += static_cast<char>(~crc >> shift);
  return Base64Encode(bytes);
}

// As the service sends what is large, or unpacked on the way: without a length.
Response Chunked(Response answer) {
  answer.body = string_format("%zx\r\n", answer.body.size()) + answer.body + "\r\n0\r\n\r\n";
  return std::move(answer).With("Transfer-Encoding", "chunked");
}

bool IsObject(const Item& item) { return !item.folder || item.extra.contains("marker"); }

// Takes the first folder's name off the front of `name`; nothing when no "/" is left.
std::optional<std::string> TakeFolder(std::string& name) {
  const size_t slash = name.find('/');
  if (slash == std::string::npos) return std::nullopt;
  return std::exchange(name, name.substr(slash + 1)).substr(0, slash);
}

}  // namespace

CloudStorage::CloudStorage() : Service({"google", "gcs"}) {
  Route("GET", "/oauth2/v1/userinfo", [](const Request&) {
    return Response::Json(Object({{"email", "tess@example.com"}}));
  });
  Route("GET", "/storage/v1/b", this, &CloudStorage::ListBuckets);
  Route("POST", "/storage/v1/b", this, &CloudStorage::CreateBucket);
  Route("GET", "/storage/v1/b/{}", [this](const Request& request) {
    return Response::Json(DescribeBucket(NeedBucket(request.args[0])));
  });
  Route("DELETE", "/storage/v1/b/{}", this, &CloudStorage::DeleteBucket);
  Route("GET", "/storage/v1/b/{}/o", this, &CloudStorage::List);
  Route("GET", "/storage/v1/b/{}/o/{}", this, &CloudStorage::Get);
  Route("DELETE", "/storage/v1/b/{}/o/{}", this, &CloudStorage::Delete);
  Route("POST", "/storage/v1/b/{}/o/{}/rewriteTo/b/{}/o/{}", this, &CloudStorage::Rewrite);
  Route("POST", "/upload/storage/v1/b/{}/o", this, &CloudStorage::Upload);
}

Response CloudStorage::Refusal(int status, const std::string& reason, const std::string& message) {
  const Value error = Object({{"domain", "global"}, {"reason", reason}, {"message", message}});
  return Response::Json(
      Object({{"error",
               Object({{"code", status}, {"message", message}, {"errors", Array({error})}})}}),
      status);
}

Item CloudStorage::PutObject(const std::string& bucket, const std::string& name,
                             std::string content) {
  const auto lock = tree().Lock();
  std::string parent = NeedBucket(bucket).id, rest = name;
  while (const auto folder = TakeFolder(rest)) {
    const std::optional<Item> existing = Child(parent, *folder, /*folder=*/true);
    parent = existing ? existing->id : tree().AddFolder(parent, *folder).id;
  }
  if (rest.empty()) return tree().Edit(parent, [](Item& item) { item.extra["marker"] = "true"; });
  const std::optional<Item> old = Child(parent, rest, /*folder=*/false);
  return old ? tree().Write(old->id, std::move(content))
             : tree().AddFile(parent, rest, std::move(content));
}

std::vector<std::string> CloudStorage::ObjectNames(const std::string& bucket) const {
  const auto lock = tree().Lock();
  std::vector<std::string> names;
  for (const Entry& entry : Objects(NeedBucket(bucket), "", "")) names.push_back(entry.name);
  return names;
}

Item CloudStorage::NeedBucket(const std::string& name) const {
  const std::optional<Item> bucket = tree().Child(tree().root_id(), name);
  if (!bucket) throw Error(404, "The specified bucket does not exist.");
  return *bucket;
}

std::optional<Item> CloudStorage::Child(const std::string& parent, const std::string& name,
                                        bool folder) const {
  const std::optional<Item> first = tree().Child(parent, name);
  if (!first || first->folder == folder) return first;
  for (const Item& item : tree().Children(parent)) {
    if (item.name == name && item.folder == folder) return item;
  }
  return std::nullopt;
}

Item CloudStorage::NeedObject(const std::string& bucket, const std::string& name) const {
  std::optional<Item> item = NeedBucket(bucket);
  std::string rest = name;
  while (const auto folder = TakeFolder(rest)) {
    if (item) item = Child(item->id, *folder, /*folder=*/true);
  }
  if (item && !rest.empty()) item = Child(item->id, rest, /*folder=*/false);
  if (!item || !IsObject(*item)) throw Error(404, "No such object: " + bucket + "/" + name);
  return *item;
}

// Those below `folder`, whose name is `at`, that begin with `prefix`; in name order.
std::vector<CloudStorage::Entry> CloudStorage::Objects(const Item& folder, const std::string& at,
                                                       const std::string& prefix) const {
  std::vector<Entry> objects;
  for (const Item& item : tree().Children(folder.id)) {
    const std::string name = at + item.name + (item.folder ? "/" : "");
    if (IsObject(item) && name.starts_with(prefix)) objects.push_back({name, item});
    if (item.folder && (name.starts_with(prefix) || prefix.starts_with(name))) {
      std::ranges::move(Objects(item, name, prefix), std::back_inserter(objects));
    }
  }
  std::ranges::sort(objects, {}, &Entry::name);
  return objects;
}

Value CloudStorage::Describe(const Request& request, const std::string& bucket,
                             const std::string& name, const Item& object) const {
  const std::string url = request.origin + "/storage/v1/b/" + bucket + "/o/" + Encode(name);
  const bool relabelled = object.extra.contains("relabelled");
  Value json = Object({{"kind", "storage#object"},
                       {"bucket", bucket},
                       {"name", name},
                       {"crc32c", Crc32c(object.content())},
                       {"generation", std::to_string(object.revision)},
                       {"timeCreated", IsoTime(object.modified).insert(19, ".000")},
                       {"updated", relabelled ? object.extra.at("relabelled")
                                              : IsoTime(object.modified).insert(19, ".000")},
                       {"mediaLink", url + "?alt=media"}});
  if (object.size() > 0) json["size"] = std::to_string(object.size());
  return json;
}

Response CloudStorage::ListBuckets(const Request& request) {
  if (request.Query("project") != kProject) return Error(400, "Unknown project id");
  const Page page = PageOf(tree().Children(tree().root_id()), request.Query("pageToken"), 1000);
  Value json = Object({{"kind", "storage#buckets"}});
  for (const Item& bucket : page.entries) json["items"].append(DescribeBucket(bucket));
  if (!page.next.empty()) json["nextPageToken"] = page.next;
  return Response::Json(json);
}

Response CloudStorage::CreateBucket(const Request& request) {
  if (request.Query("project") != kProject) return Error(400, "Unknown project id");
  const std::string name = request.BodyJson()["name"].asString();
  if (tree().Find(name)) return Error(409, "You already own this bucket.");
  return Response::Json(DescribeBucket(tree().PutFolder(name)));
}

Response CloudStorage::DeleteBucket(const Request& request) {
  if (!ObjectNames(request.args[0]).empty()) return Error(409, "The bucket is not empty.");
  tree().RemovePath(request.args[0]);
  return {204};
}

Response CloudStorage::List(const Request& request) {
  const std::string& bucket = request.args[0];
  const std::string prefix = request.Query("prefix");
  std::vector<Entry> entries;
  std::string last_prefix;
  for (Entry& object : Objects(NeedBucket(bucket), "", prefix)) {
    const size_t slash = object.name.find('/', prefix.size());
    if (request.Query("delimiter").empty() || slash == std::string::npos) {
      entries.push_back(std::move(object));
      continue;
    }
    const std::string folder = object.name.substr(0, slash + 1);
    if (std::exchange(last_prefix, folder) != folder) entries.push_back({folder, std::nullopt});
    if (object.name == folder && request.Query("includeTrailingDelimiter") == "true") {
      entries.push_back(std::move(object));
    }
  }
  const Page page = PageOf(entries, request.Query("pageToken"), request.Number("maxResults", 1000));
  Value json = Object({{"kind", "storage#objects"}});
  for (const Entry& entry : page.entries) {
    entry.object ? json["items"].append(Describe(request, bucket, entry.name, *entry.object))
                 : json["prefixes"].append(entry.name);
  }
  if (!page.next.empty()) json["nextPageToken"] = page.next;
  return Response::Json(json);
}

Response CloudStorage::Get(const Request& request) {
  const Item object = NeedObject(request.args[0], request.args[1]);
  if (request.Query("alt") != "media") {
    return Response::Json(Describe(request, request.args[0], request.args[1], object));
  }
  if (!object.extra.contains("unpacked")) return Response::Content(request, object.content());
  const bool takes_packed = request.Header("Accept-Encoding").find("gzip") != std::string::npos;
  if (!takes_packed || object.extra.contains("packed type")) {
    return Chunked({200, {}, object.extra.at("unpacked")});
  }
  return Chunked(Response::Content(request, object.content())
                     .With("Content-Encoding", "gzip")
                     .With("X-Goog-Stored-Content-Encoding", "gzip"));
}

void CloudStorage::CheckCondition(const Request& request, const std::string& bucket,
                                  const std::string& name) const {
  const std::string wanted = request.Query("ifGenerationMatch");
  const bool exists = std::ranges::count(ObjectNames(bucket), name) > 0;
  const std::string found = exists ? std::to_string(NeedObject(bucket, name).revision) : "0";
  if (!wanted.empty() && wanted != found) throw Error(412, "conditionNotMet");
}

Response CloudStorage::Upload(const Request& request) {
  std::string name = request.Query("name"), content = request.body;
  if (request.Query("uploadType") == "multipart") {
    std::vector<FormPart> parts = request.Parts();
    name = Parse(parts.at(0).content)["name"].asString();
    content = std::move(parts.at(1).content);
  }
  if (name.empty()) return Error(400, "Required");
  const std::string& bucket = request.args[0];
  CheckCondition(request, bucket, name);
  return Response::Json(
      Describe(request, bucket, name, PutObject(bucket, name, std::move(content))));
}

// Each bucket is in a region of its own, and from one to another a copy takes two requests.
Response CloudStorage::Rewrite(const Request& request) {
  const std::string &bucket = request.args[2], &name = request.args[3];
  const Item source = NeedObject(request.args[0], request.args[1]);
  NeedBucket(bucket);
  const std::string token = "half+" + source.id;
  if (bucket != request.args[0] && request.Query("rewriteToken") != token) {
    return Response::Json(Object({{"done", false}, {"rewriteToken", token}}));
  }
  CheckCondition(request, bucket, name);
  const Item copy = PutObject(bucket, name, source.content());
  return Response::Json(
      Object({{"done", true}, {"resource", Describe(request, bucket, name, copy)}}));
}

Response CloudStorage::Delete(const Request& request) {
  Item item = NeedObject(request.args[0], request.args[1]);
  CheckCondition(request, request.args[0], request.args[1]);
  item = tree().Edit(item.id, [](Item& stored) { stored.extra.erase("marker"); });
  while (item.parent != tree().root_id() && !item.extra.contains("marker") &&
         tree().Children(item.id).empty()) {
    tree().Remove(item.id);
    item = *tree().Get(item.parent);
  }
  return {204};
}

}  // namespace fake
