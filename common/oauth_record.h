#pragma once

#include <map>
#include <optional>
#include <string>

#include "common/json_object.h"

// What is known of one OAuth 2 sign-in, and how it stands in a connector's sign-in text and in the
// requests and replies of the token address. Not thread-safe.
struct OAuthRecord {
  using Store = std::map<std::string, std::string>;

  static constexpr char kContentType[] = "application/json; charset=UTF-8";

  static void InsertAll(JsonObject& object, const Store& members);

  // Each of the members "urls", "args", "cargs", "params", "results" and "headers" that is there
  // replaces its store. False at a value that is no text, number or boolean; what was replaced
  // before it stays so.
  bool Read(const JsonObject& sign_in);

  // {"args": {"client_id"}, "results"}; a member with nothing to hold is null.
  JsonObject ToJson() const;

  // Nothing without a refresh token.
  std::optional<JsonObject> RenewalRequest() const;

  // Takes the tokens of a reply into `results`. False, and nothing changes, unless it has an access
  // token and its type.
  bool TakeTokens(const JsonObject& reply);

  Store urls, args, cargs, params, results, headers;
};
