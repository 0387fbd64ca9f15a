// Every request that the interface makes itself, so that its proxy route applies. Event loop only.
//
//   HttpRequest request{.url = "rest-auth/login/"};
//   request.setForm(fields);
//   const HttpResponse response = co_await client.send(request);
#pragma once

#include <functional>

#include "ui/net/http_types.h"
#include "ui/net/proxy_route.h"

namespace ui {

struct HttpOptions {
  QString baseUrl;
  std::chrono::seconds connectTimeout{30};
  // The longest standstill while the request, and then the answer, is on its way.
  std::chrono::seconds sendTimeout{60};
  std::chrono::seconds receiveTimeout{60};
};

// A value; copies do the same. Requests may overlap, and may outlive the client.
struct AppRequestClient {
  // Throws HttpException, also for a status outside 200 to 299.
  std::function<Task<HttpResponse>(HttpRequest)> send;
};

AppRequestClient newAppRequestClient(const StateHolder<AppProxyRoute>& route,
                                     HttpOptions options = {});

}  // namespace ui
