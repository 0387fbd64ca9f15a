// Passes a storage service's news of changes on to the drives that wait for them.
#include "common/json_of.h"
#include "standins/server/api/api.h"

namespace server {
namespace {

// A connector that is told "user" polls.
Answer ClientOwner(Api& api, const Request& request) {
  const std::string type = request.query.Get("drive_type");
  const std::string client_id = request.query.Get("oauth_client_id");
  const auto provider = api.settings.StorageProvider(type);
  const bool ours = provider && provider->webhooks && provider->client_id == client_id;
  return Response::Json(JsonOf(
      {{"owner", ours ? "system" : "user"}, {"drive_type", type}, {"client_id", client_id}}));
}

Answer Subscribe(Api& api, const Request& request, const Device& caller) {
  const auto drive =
      api.store.drives.FindSeenBy(caller.account, request.Json().NumberAt("drive_item"));
  if (!drive) return Response::Error(404, "There is no such drive.");
  const Subscription subscription = api.store.subscriptions.Subscribe(caller, drive->id);
  return Response::Json(
      JsonOf({{"webhook_url", api.settings.PublicUrl() + "/webhook/" + subscription.hook},
              {"push_channel", subscription.channel}}));
}

Answer WebHook(Api& api, const Request& request) {
  const auto subscription = api.store.subscriptions.OfHook(request.argument);
  if (!subscription) return Response::Error(404, "There is no such subscription.");
  if (request.query.contains("validationToken")) {
    return Response::Page(request.query.Get("validationToken"));
  }
  api.channels.Tell(subscription->channel, JsonOf({{"changed", true}}));
  return Response{200};
}

}  // namespace

void AddChangeRoutes(Api& api) {
  api.Open("GET", "/api/v1/check_oauth_client_id/", ClientOwner);
  api.WithToken("POST", "/api/v1/change_subscriptions/", Subscribe);
  api.Open("POST", "/webhook/{}", WebHook);
}

}  // namespace server
