#pragma once

#include <cstdint>
#include <map>
#include <string>
#include <vector>

#include "connectors/tests/fake/service.h"

namespace fake {

// Backblaze B2's native API. Its names are flat and have versions, so it keeps them itself and
// leaves the tree empty. It begins with the buckets "box" and "other".
class B2 : public Service {
 public:
  static constexpr char kKeyId[] = "key-id";
  static constexpr char kRestrictedKeyId[] = "box-only-key-id";
  static constexpr char kKey[] = "application-key-of-tess";

  B2();

  // What later authorisations recommend.
  void SetPartSize(std::int64_t bytes);

  // These are about "box".
  void Put(const std::string& name, std::string content);
  void Copy(const std::string& name, const std::string& copy_name);  // on the service itself
  void Discard(const std::string& name);                             // with all its versions
  std::vector<std::string> Contents(const std::string& name) const;  // the oldest version first
  std::vector<std::string> Names() const;
  size_t UnfinishedFiles() const;

 private:
  struct Version {
    std::string id;
    std::string bucket;
    std::string name;
    std::string action = "upload";
    std::string content = {};
    std::string sha1 = {};
    std::int64_t time = 0;
    std::map<int, std::string> parts = {};  // of a large file that is not finished
  };
  using Bucket = std::map<std::string, std::vector<std::string>>;  // ids by name, the oldest first

  bool IsAuthorized(const Request& request) const override;
  Response Unauthorized() const override;

  void Function(const std::string& name, Value (B2::*function)(const Value&));
  Bucket& NeedBucket(const Value& id);
  Version& NeedVersion(const std::string& id);
  Version& NeedLargeFile(const std::string& id);
  const Version* Current(const std::vector<std::string>& ids) const;
  Version& Add(const std::string& bucket, const std::string& name, const char* action);
  Value Keep(Version& version, std::string content);
  static Value Describe(const Version& version);
  static Response Download(const Request& request, const Version& version);
  Value UploadAddress(const std::string& path) const;

  std::string DownloadUrl() const;
  Response Authorize(const Request& request);
  Response Upload(const Request& request);
  Response UploadPart(const Request& request);
  Response DownloadByName(const Request& request);
  Value ListBuckets(const Value& body);
  Value CreateBucket(const Value& body);
  Value DeleteBucket(const Value& body);
  Value ListNames(const Value& body);
  Value ListVersions(const Value& body);
  Value FileInfo(const Value& body);
  Value DeleteVersion(const Value& body);
  Value Hide(const Value& body);
  Value UploadUrl(const Value& body);
  Value StartLargeFile(const Value& body);
  Value UploadPartUrl(const Value& body);
  Value FinishLargeFile(const Value& body);
  Value CancelLargeFile(const Value& body);

  std::map<std::string, Bucket> buckets_;  // by id
  std::map<std::string, Version> versions_;
  std::int64_t part_size_ = 5'000'000;
  bool restricted_ = false;  // the last authorisation was
};

}  // namespace fake
