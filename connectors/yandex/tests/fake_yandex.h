#pragma once

#include <functional>
#include <string>
#include <vector>

#include "connectors/tests/fake/service.h"

namespace fake {

// Yandex Disk's REST API. It moves and deletes folders that are not empty in the background.
// Every page but the last is full, whatever SetPageSize says: clients count on that.
class Yandex : public Service {
 public:
  Yandex();

  // Operations begun from now on answer so many polls with "in-progress", and then `ending`. Their
  // work is done at the first "success".
  void SetOperations(int polls, std::string ending);

 private:
  struct Operation {
    int polls_left;
    std::string ending;
    std::function<void()> work;
  };

  struct Target {
    std::string path;
    bool overwrite;
  };

  bool IsAuthorized(const Request& request) const override;

  Item Need(const std::string& path) const;
  Item NeedParent(const std::string& path) const;
  Value Describe(const Item& item) const;
  Response LinkTo(const Request& request, const std::string& path, int status) const;
  Response Do(const Request& request, const Item& item, std::function<void()> work, Response done);

  Response Get(const Request& request);
  Response CreateFolder(const Request& request);
  Response Move(const Request& request);
  Response Delete(const Request& request);
  Response Poll(const Request& request);
  Response UploadLink(const Request& request);
  void CheckFree(const Target& target) const;
  Response Store(const Request& request);

  Operation next_operation_ = {0, "success", {}};
  std::vector<Operation> operations_;
  std::vector<Target> targets_;  // By the numbers of the upload links.
};

}  // namespace fake
