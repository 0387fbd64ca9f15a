#include "connectors/b2/tests/fake_b2.h"

#include <openssl/sha.h>

#include <ranges>

#include "common/crypto.h"

namespace fake {
namespace {

constexpr char kAccount[] = "account-7";
constexpr std::string_view kBucketIdStart = "id-";
constexpr char kBox[] = "id-box";
constexpr char kUploadToken[] = "upload-token";

Response Error(int status, const char* code) {
  return Response::Json(Object({{"status", status}, {"code", code}, {"message", code}}), status);
}

std::string BucketId(const std::string& name) { return std::string(kBucketIdStart) + name; }

Value DescribeBucket(const std::string& id) {
  return Object({{"bucketId", id},
                 {"bucketName", id.substr(kBucketIdStart.size())},
                 {"bucketType", "allPrivate"}});
}

void CheckAccount(const Value& body) {
  if (body["accountId"] != kAccount) throw Error(401, "unauthorized");
}

// The body of an upload, checked against the hash that came with it.
std::string Received(const Request& request) {
  if (request.Header("Authorization") != kUploadToken) throw Error(401, "bad_auth_token");
  std::string content = request.body, hash = request.Header("X-Bz-Content-Sha1");
  if (hash == "hex_digits_at_end") {
    hash = content.substr(content.size() - 2 * SHA_DIGEST_LENGTH);
    content.resize(content.size() - hash.size());
  }
  if (hash != "do_not_verify" && hash != Sha1(content)) throw Error(400, "bad_request");
  return content;
}

}  // namespace

B2::B2() : Service({"b2"}), buckets_({{kBox, {}}, {BucketId("other"), {}}}) {
  OpenRoute("GET", "/b2api/{}/b2_authorize_account", this, &B2::Authorize);
  Function("list_buckets", &B2::ListBuckets);
  Function("create_bucket", &B2::CreateBucket);
  Function("delete_bucket", &B2::DeleteBucket);
  Function("list_file_names", &B2::ListNames);
  Function("list_file_versions", &B2::ListVersions);
  Function("get_file_info", &B2::FileInfo);
  Function("delete_file_version", &B2::DeleteVersion);
  Function("hide_file", &B2::Hide);
  Function("get_upload_url", &B2::UploadUrl);
  Function("start_large_file", &B2::StartLargeFile);
  Function("get_upload_part_url", &B2::UploadPartUrl);
  Function("finish_large_file", &B2::FinishLargeFile);
  Function("cancel_large_file", &B2::CancelLargeFile);
  OpenRoute("POST", "/b2_upload_file/{}", this, &B2::Upload);
  OpenRoute("POST", "/b2_upload_part/{}", this, &B2::UploadPart);
  Route("", "/file/{}/{*}", this, &B2::DownloadByName);
  Route("", "/b2api/{}/b2_download_file_by_id", [this](const Request& request) {
    if (request.origin != DownloadUrl()) throw Error(400, "bad_request");
    return Download(request, NeedVersion(request.Query("fileId")));
  });
}

void B2::SetPartSize(std::int64_t bytes) {
  const auto lock = tree().Lock();
  part_size_ = bytes;
}

void B2::Put(const std::string& name, std::string content) {
  const auto lock = tree().Lock();
  Keep(Add(kBox, name, "upload"), std::move(content));
}

void B2::Copy(const std::string& name, const std::string& copy_name) {
  const auto lock = tree().Lock();
  Version& copy = Add(kBox, copy_name, "copy");
  Keep(copy, versions_.at(buckets_.at(kBox).at(name).back()).content);
  copy.action = "copy";
}

void B2::Discard(const std::string& name) {
  const auto lock = tree().Lock();
  buckets_.at(kBox).erase(name);
}

std::vector<std::string> B2::Contents(const std::string& name) const {
  const auto lock = tree().Lock();
  std::vector<std::string> contents;
  if (!buckets_.at(kBox).contains(name)) return contents;
  for (const auto& id : buckets_.at(kBox).at(name)) contents.push_back(versions_.at(id).content);
  return contents;
}

std::vector<std::string> B2::Names() const {
  const auto lock = tree().Lock();
  const auto names = std::views::keys(buckets_.at(kBox));
  return {names.begin(), names.end()};
}

size_t B2::UnfinishedFiles() const {
  const auto lock = tree().Lock();
  return std::ranges::count(std::views::values(versions_), "start", &Version::action);
}

bool B2::IsAuthorized(const Request& request) const {
  return request.Header("Authorization") == access_token();
}

Response B2::Unauthorized() const { return Error(401, "expired_auth_token"); }

void B2::Function(const std::string& name, Value (B2::*function)(const Value&)) {
  Route("POST", "/b2api/{}/b2_" + name, [this, function](const Request& request) {
    return Response::Json((this->*function)(request.BodyJson()));
  });
}

B2::Bucket& B2::NeedBucket(const Value& id) {
  if (!buckets_.contains(id.asString())) throw Error(400, "bad_bucket_id");
  return buckets_[id.asString()];
}

B2::Version& B2::NeedVersion(const std::string& id) {
  if (!id.starts_with("4_z")) throw Error(400, "bad_request");
  if (!versions_.contains(id)) throw Error(404, "not_found");
  return versions_[id];
}

B2::Version& B2::NeedLargeFile(const std::string& id) {
  if (!versions_.contains(id) || versions_[id].action != "start") throw Error(400, "bad_request");
  return versions_[id];
}

// Null for a name that is hidden, or has only unfinished versions.
const B2::Version* B2::Current(const std::vector<std::string>& ids) const {
  for (const std::string& id : std::views::reverse(ids)) {
    const Version& version = versions_.at(id);
    if (version.action != "start") return version.action == "hide" ? nullptr : &version;
  }
  return nullptr;
}

B2::Version& B2::Add(const std::string& bucket, const std::string& name, const char* action) {
  const std::string id = "4_z" + tree().NewId();
  NeedBucket(bucket)[name].push_back(id);
  return versions_[id] = {.id = id,
                          .bucket = bucket,
                          .name = name,
                          .action = action,
                          .time = std::time(nullptr) * 1000 + 123};
}

Value B2::Keep(Version& version, std::string content) {
  version.action = "upload";
  version.sha1 = Sha1(content);
  version.content = std::move(content);
  return Describe(version);
}

Value B2::Describe(const Version& version) {
  return Object({{"fileId", version.id.empty() ? Value() : version.id},
                 {"fileName", version.name},
                 {"action", version.action},
                 {"contentLength", version.content.size()},
                 {"size", version.content.size()},  // as version 1 of the API has it
                 {"contentSha1", version.sha1},
                 {"uploadTimestamp", version.time}});
}

Response B2::Download(const Request& request, const Version& version) {
  return Response::Content(request, version.content)
      .With("X-Bz-File-Id", version.id)
      .With("X-Bz-File-Name", Encode(version.name))
      .With("X-Bz-Content-Sha1", version.sha1)
      .With("X-Bz-Upload-Timestamp", std::to_string(version.time));
}

Value B2::UploadAddress(const std::string& path) const {
  return Object({{"uploadUrl", url() + path}, {"authorizationToken", kUploadToken}});
}

// Another host than that of the API, as on the service.
std::string B2::DownloadUrl() const {
  std::string address = url();
  return address.replace(address.find("127.0.0.1"), std::string_view("127.0.0.1").size(),
                         "localhost");
}

Response B2::Authorize(const Request& request) {
  const auto presents = [&](const std::string& id) {
    return request.Header("Authorization") == "Basic " + Base64Encode(id + ":" + kKey);
  };
  restricted_ = presents(kRestrictedKeyId);
  if (!restricted_ && !presents(kKeyId)) return Error(401, "unauthorized");
  return Response::Json(Object({{"accountId", kAccount},
                                {"authorizationToken", access_token()},
                                {"apiUrl", url()},
                                {"downloadUrl", DownloadUrl()},
                                {"allowed", Object({{"bucketId", restricted_ ? kBox : Value()}})},
                                {"recommendedPartSize", part_size_}}));
}

Response B2::Upload(const Request& request) {
  std::string content = Received(request), name = request.Header("X-Bz-File-Name");
  std::ranges::replace(name, '+', ' ');
  return Response::Json(Keep(Add(request.args[0], Decode(name), "upload"), std::move(content)));
}

Response B2::UploadPart(const Request& request) {
  const std::string content = Received(request);
  const int number = std::stoi(request.Header("X-Bz-Part-Number"));
  if (number > 10'000) throw Error(400, "bad_request");
  NeedLargeFile(request.args[0]).parts[number] = content;
  const bool verified = request.Header("X-Bz-Content-Sha1") != "do_not_verify";
  return Response::Json(Object({{"contentSha1", (verified ? "" : "unverified:") + Sha1(content)}}));
}

Response B2::DownloadByName(const Request& request) {
  const Bucket& bucket = NeedBucket(BucketId(request.args[0]));
  const auto found = bucket.find(request.args[1]);
  const Version* version = found == bucket.end() ? nullptr : Current(found->second);
  return version ? Download(request, *version) : Error(404, "not_found");
}

Value B2::ListBuckets(const Value& body) {
  CheckAccount(body);
  if (restricted_ && body["bucketId"] != kBox) throw Error(401, "unauthorized");
  Value buckets = Array();
  for (const std::string& id : std::views::keys(buckets_)) {
    if (body.get("bucketId", id) == id) buckets.append(DescribeBucket(id));
  }
  return Object({{"buckets", buckets}});
}

Value B2::CreateBucket(const Value& body) {
  CheckAccount(body);
  const std::string id = BucketId(body["bucketName"].asString());
  if (restricted_) throw Error(401, "unauthorized");
  if (!buckets_.try_emplace(id).second) throw Error(400, "duplicate_bucket_name");
  return DescribeBucket(id);
}

Value B2::DeleteBucket(const Value& body) {
  CheckAccount(body);
  if (!NeedBucket(body["bucketId"]).empty()) throw Error(400, "cannot_delete_non_empty_bucket");
  buckets_.erase(body["bucketId"].asString());
  return DescribeBucket(body["bucketId"].asString());
}

Value B2::ListNames(const Value& body) {
  const Bucket& bucket = NeedBucket(body["bucketId"]);
  const std::string prefix = body["prefix"].asString();
  Value page = Object({{"files", Array()}, {"nextFileName", Value()}});
  std::string last_folder;
  for (auto entry = bucket.lower_bound(std::max(prefix, body["startFileName"].asString()));
       entry != bucket.end() && entry->first.starts_with(prefix); ++entry) {
    const auto& [name, ids] = *entry;
    const size_t slash = body["delimiter"] == "/" ? name.find('/', prefix.size()) : name.npos;
    const Version folder = {"", "", name.substr(0, slash + 1), "folder"};
    const Version* shown = Current(ids);
    if (!shown || (slash != name.npos && folder.name == last_folder)) continue;
    if (slash != name.npos) shown = &folder, last_folder = folder.name;
    if (page["files"].size() == PageSize(body.get("maxFileCount", 100).asUInt())) {
      page["nextFileName"] = shown->name;
      break;
    }
    page["files"].append(Describe(*shown));
  }
  return page;
}

Value B2::ListVersions(const Value& body) {
  const Bucket& bucket = NeedBucket(body["bucketId"]);
  const std::string prefix = body["prefix"].asString();
  Value page = Object({{"files", Array()}, {"nextFileName", Value()}, {"nextFileId", Value()}});
  bool begun = !body.isMember("startFileId");
  for (auto entry = bucket.lower_bound(std::max(prefix, body["startFileName"].asString()));
       entry != bucket.end() && entry->first.starts_with(prefix); ++entry) {
    for (const std::string& id : std::views::reverse(entry->second)) {
      begun = begun || body["startFileId"] == id;
      if (!begun) continue;
      if (page["files"].size() == PageSize(body.get("maxFileCount", 100).asUInt())) {
        page["nextFileName"] = entry->first;
        page["nextFileId"] = id;
        return page;
      }
      page["files"].append(Describe(versions_.at(id)));
    }
  }
  return page;
}

Value B2::FileInfo(const Value& body) { return Describe(NeedVersion(body["fileId"].asString())); }

Value B2::DeleteVersion(const Value& body) {
  const std::string id = body["fileId"].asString(), name = body["fileName"].asString();
  if (!versions_.contains(id) || versions_[id].name != name) throw Error(400, "file_not_present");
  Bucket& bucket = buckets_.at(versions_[id].bucket);
  std::erase(bucket[name], id);
  if (bucket[name].empty()) bucket.erase(name);
  versions_.erase(id);
  return body;
}

Value B2::Hide(const Value& body) {
  return Describe(Add(body["bucketId"].asString(), body["fileName"].asString(), "hide"));
}

Value B2::UploadUrl(const Value& body) {
  NeedBucket(body["bucketId"]);
  return UploadAddress("/b2_upload_file/" + body["bucketId"].asString());
}

Value B2::StartLargeFile(const Value& body) {
  return Describe(Add(body["bucketId"].asString(), body["fileName"].asString(), "start"));
}

Value B2::UploadPartUrl(const Value& body) {
  return UploadAddress("/b2_upload_part/" + NeedLargeFile(body["fileId"].asString()).id);
}

Value B2::FinishLargeFile(const Value& body) {
  Version& file = NeedLargeFile(body["fileId"].asString());
  Value hashes = Array();
  std::string content;
  for (const auto& [number, part] : file.parts) {
    hashes[number - 1] = Sha1(part);
    content += part;
  }
  if (hashes.size() < 2 || hashes != body["partSha1Array"]) throw Error(400, "bad_request");
  file.parts.clear();
  return Keep(file, std::move(content));
}

Value B2::CancelLargeFile(const Value& body) {
  const Version& file = NeedLargeFile(body["fileId"].asString());
  return DeleteVersion(Object({{"fileId", file.id}, {"fileName", file.name}}));
}

}  // namespace fake
