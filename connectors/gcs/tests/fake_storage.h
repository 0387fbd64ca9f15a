#pragma once

#include <optional>
#include <string>
#include <vector>

#include "connectors/tests/fake/service.h"

namespace fake {

// Google Cloud Storage's JSON API. The folders in the tree's root are the buckets of kProject.
// Below them a file is an object, and so is a folder with `extra["marker"]`; all other folders
// exist through their content only. A file with `extra["unpacked"]` is stored with gzip encoding;
// if it also has `extra["packed type"]`, the service always unpacks it. All files are composite
// objects, so they have no MD5 hash, and `extra["relabelled"]` is the time of a change of labels.
class CloudStorage : public Service {
 public:
  static constexpr char kProject[] = "proj-1";

  CloudStorage();

  static Response Refusal(int status, const std::string& reason, const std::string& message = "");

  // Takes the name as it is; one that ends in "/" makes a marker.
  Item PutObject(const std::string& bucket, const std::string& name, std::string content);
  std::vector<std::string> ObjectNames(const std::string& bucket) const;

 private:
  struct Entry {
    std::string name;
    std::optional<Item> object;  // none for a prefix
  };

  Item NeedBucket(const std::string& name) const;
  std::optional<Item> Child(const std::string& parent, const std::string& name, bool folder) const;
  Item NeedObject(const std::string& bucket, const std::string& name) const;
  std::vector<Entry> Objects(const Item& folder, const std::string& at,
                             const std::string& prefix) const;
  void CheckCondition(const Request& request, const std::string& bucket,
                      const std::string& name) const;
  Value Describe(const Request& request, const std::string& bucket, const std::string& name,
                 const Item& object) const;

  Response ListBuckets(const Request& request);
  Response CreateBucket(const Request& request);
  Response DeleteBucket(const Request& request);
  Response List(const Request& request);
  Response Get(const Request& request);
  Response Upload(const Request& request);
  Response Rewrite(const Request& request);
  Response Delete(const Request& request);
};

}  // namespace fake
