#pragma once

#include <map>
#include <string>
#include <vector>

#include "connectors/microsoft365/tests/fake_drives.h"

namespace fake {

// Microsoft Graph with a user's drive and a tenant's sites, and the older OneDrive API with its
// discovery service. The sites:
//
//   team      libraries "Documents" (kMain, its default) and "Archive" (kArchive)
//   team/sub  no library
//   hr        library "People" (kPeople); the search does not find this site
class Graph : public Drives {
 public:
  static constexpr char kArchive[] = "b!archive";
  static constexpr char kPeople[] = "b!people";

  explicit Graph(std::string drive_type);

  // Shows an item of another drive among those shared with the user.
  void Share(const std::string& drive_id, const std::string& path);
  // As they were asked for, with their current end, by id.
  std::map<std::string, Value> subscriptions() const;

  // What a host's renewal of `sign_in` gives; empty when it is refused. A refresh token outlives
  // one ExpireToken. With "args"/"resource" the access token is for that server, and for no other.
  std::string Renew(const std::string& sign_in) const;

 private:
  bool IsAuthorized(const Request& request) const override;
  std::string resource() const { return url() + "/my/"; }

  void RouteSites();
  void RouteSubscriptions();
  void RouteOlderApi();
  Response SharedWithMe(const Request& request);
  Response Subscribe(const std::string& id, Value subscription, int status);

  std::vector<std::pair<std::string, std::string>> shared_;  // drive and item
  std::map<std::string, Value> subscriptions_;
};

}  // namespace fake
