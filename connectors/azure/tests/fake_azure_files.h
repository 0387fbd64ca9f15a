#pragma once

#include <map>

#include "connectors/tests/fake/service.h"

namespace fake {

// The Azure Files service of the account "tess", with the share "share". The tree's top folders are
// the shares. It checks Shared Key signatures by its own reading of the scheme.
class AzureFiles : public Service {
 public:
  static constexpr char kKey[] = "++++a2V5IG9mIHRlc3Mh////";

  AzureFiles();

  // Copies stay "pending", with zeros at the target, for so many look-ups; then they end with
  // `outcome`. At first: one look-up, "success".
  void SetCopies(int pending_look_ups, std::string outcome);
  // Its clock is so many seconds ahead of ours.
  void SetClock(std::time_t offset);
  // From now on the account has this key.
  void SetKey(std::string key);

 private:
  struct Copy {
    std::string id;
    std::string content;
    int pending_look_ups;
    std::string status = "pending";
  };

  bool IsAuthorized(const Request& request) const override;
  Response Unauthorized() const override;

  Response Serve(const Request& request);
  Item Need(const std::string& path, bool folder) const;
  Item PutFile(const std::string& path, std::string content);
  Response ListShares();
  Response ListDirectory(const Request& request, const Item& directory);
  Response ServeFolder(const Request& request, const std::string& path);
  Response ServeFile(const Request& request, const std::string& path);
  Response DescribeFile(const Item& file);
  Response WriteRange(const Request& request, const Item& file);
  Response StartCopy(const Request& request, const std::string& path);
  Response AbortCopy(const Request& request, const Item& file);

  std::time_t clock_offset_ = 0;
  std::string key_ = kKey;
  int pending_look_ups_ = 1;
  std::string outcome_ = "success";
  std::map<std::string, Copy> copies_;  // by the target's id
};

}  // namespace fake
