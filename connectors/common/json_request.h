// The small change of a connector whose service speaks JSON.
#pragma once

#include <string>
#include <utility>

#include "common/http/query.h"
#include "common/json_of.h"

// For builders: performs the request with `body` as "application/json".
_CURLRTN PerformJson(CURLImpl& curl, const char* method, const JsonObject& body);

// The class handlers of a request whose 2xx answer is JSON. `read` takes a const JsonObject& and
// returns nothing or an AERROR (RETRY for the next page). What it throws makes the request FAILED.
template <class Read>
StatusHandlers OnJson(Read read) {
  const auto handler = [read = std::move(read)](_CURLRTN& answer) -> AERROR {
    const JsonObject json = answer.Json();
    if constexpr (std::is_void_v<decltype(read(json))>) {
      read(json);
      return AERROR::SUCCESS;
    } else {
      return read(json);
    }
  };
  return {{http::k2xx, handler}};
}

// For CreateDirectory: `handlers`, and CAN_NOT_MAKE for every refusal.
StatusHandlers OrCannotMake(StatusHandlers handlers);

// The exact handlers of a request whose 401 a new token would not cure, such as one to our own
// server.
inline StatusHandlers NoTokenRenewal() { return {{http::kUnauthorized, AERROR::FAILED}}; }

// The text at `path` in the JSON body of a refusal; empty when there is none. Never throws.
std::string ErrorTextAt(const _CURLRTN& answer, const char* path);
