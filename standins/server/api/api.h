// The routes, a file for each theme, and what they share.
#pragma once

#include <functional>

#include "standins/server/api/channels.h"
#include "standins/server/data/store.h"
#include "standins/server/http/router.h"
#include "standins/server/settings.h"

namespace server {

// For the main thread only.
class Api {
 public:
  using OpenHandler = std::function<Answer(Api&, const Request&)>;
  using TokenHandler = std::function<Answer(Api&, const Request&, const Device& caller)>;

  // With all routes. Throws DatabaseError.
  explicit Api(const Settings& settings);

  // A route for anybody, and one that answers 401 without the token of an approved device.
  void Open(const char* method, const char* pattern, OpenHandler handler);
  void WithToken(const char* method, const char* pattern, TokenHandler handler);

  // The device of the request's token, approved or not. Throws a 401 when there is none.
  Device Caller(const Request& request) const;

  // A browser also asks for web pages of other sites, under the page's own name if that has been
  // made to lead here.
  bool IsFromForeignPage(const Request& request) const;

  Answer Dispatch(Request request) const { return router_.Dispatch(std::move(request)); }

  const Settings settings;
  Store store;
  Channels channels{store};

 private:
  Router router_;
};

void AddSignInRoutes(Api& api);
void AddDriveRoutes(Api& api);
void AddLockRoutes(Api& api);
void AddBrokerRoutes(Api& api);
void AddChangeRoutes(Api& api);
void AddVersionRoutes(Api& api);
void AddPages(Api& api);

// Frees those locks of the drive, inside the caller's transaction, and answers them.
std::vector<FileLock> FreeLocks(Store& store, const Drive& drive,
                                const std::function<bool(const FileLock&)>& chosen);
// Tells the drive's listeners that `by` has locked or unlocked the files.
void AnnounceLocks(Api& api, const Drive& drive, const char* op, const std::vector<FileLock>& files,
                   const Device& by, const JsonObject& client_data = {});

}  // namespace server
