#include "connectors/tests/fake/web_hooks.h"

#include "connectors/tests/fake/endpoints_file.h"

namespace fake {

WebHooks::WebHooks() {
  PublishEndpoint("push", push_.url());
  OpenRoute("GET", "/api/v1/check_oauth_client_id/", [](const Request& request) {
    const std::string client = request.Query("oauth_client_id");
    return Response::Json(Object({{"owner", client == "client-1" ? "system" : "user"},
                                  {"drive_type", request.Query("drive_type")},
                                  {"client_id", client}}));
  });
  Route("POST", "/api/v1/change_subscriptions/", [this](const Request& request) {
    const Value body = request.BodyJson();
    if (body["device_guid"] != "dev1" || body["drive_item"] != "108") return Response{404};
    return Response::Json(Object({{"webhook_url", webhook_url()}, {"push_channel", kChannel}}),
                          201);
  });
}

Fields WebHooks::Configuration() const {
  return {{"api_server_url", url()},
          {"user_token", access_token()},
          {"drive_id", "108"},
          {"device_id", "dev1"}};
}

}  // namespace fake
