#include "common/oauth_record.h"

#include "common/json_of.h"

namespace {

constexpr char kRefreshToken[] = "refresh_token";

}  // namespace

void OAuthRecord::InsertAll(JsonObject& object, const Store& members) {
  for (const auto& [name, value] : members) object.Insert(name.c_str(), value);
}

bool OAuthRecord::Read(const JsonObject& sign_in) try {
  const std::pair<const char*, Store*> stores[] = {{"urls", &urls},       {"args", &args},
                                                   {"cargs", &cargs},     {"params", &params},
                                                   {"results", &results}, {"headers", &headers}};
  for (const auto& [name, store] : stores) {
    const auto members = sign_in.Find(name);
    if (!members) continue;
    store->clear();
    for (const std::string& key : members->GetKeys()) (*store)[key] = std::string((*members)[key]);
  }
  return true;
} catch (AERROR) {
  return false;
}

JsonObject OAuthRecord::ToJson() const {
  JsonObject shown_args, all_results;
  if (args.contains("client_id")) shown_args.Insert("client_id", args.at("client_id"));
  InsertAll(all_results, results);
  return JsonOf({{"args", shown_args}, {"results", all_results}});
}

std::optional<JsonObject> OAuthRecord::RenewalRequest() const {
  const Store& holder = results.contains(kRefreshToken) ? results : args;
  const auto token = holder.find(kRefreshToken);
  if (token == holder.end()) return std::nullopt;
  JsonObject body;
  InsertAll(body, args);
  InsertAll(body, cargs);
  body.Insert(kRefreshToken, token->second);
  body.Insert("grant_type", kRefreshToken);
  return body;
}

bool OAuthRecord::TakeTokens(const JsonObject& reply) {
  if (reply.TextAt("access_token").empty() || !reply.Find("token_type")) return false;
  for (const char* name : {"access_token", "token_type", kRefreshToken}) {
    if (std::string value = reply.TextAt(name); !value.empty()) results[name] = value;
  }
  if (reply.Find("expires_in"))
    results["expires_in"] = std::to_string(reply.NumberAt("expires_in"));
  return true;
}
