// How a host calls a connector: nothing thrown gets through, and the message is given back.
//
//   std::string message;
//   AERROR result = CallProtocol(*protocol, &message,
//                                [&](char** msg) { return protocol->Delete(&item, msg); });
#pragma once

#include <string>

#include "common/protocol.h"

// The result of `call`; a thrown AERROR is the result too, any other exception FAILED.
// `message`, unless null, gets the connector's text or becomes empty.
template <class Call>
AERROR CallProtocol(IProtocol_V2& protocol, std::string* message, Call&& call) {
  char* text = nullptr;
  AERROR result;
  try {
    result = call(&text);
  } catch (AERROR thrown) {
    result = thrown == AERROR::SUCCESS ? AERROR::FAILED : thrown;
  } catch (...) {
    result = AERROR::FAILED;
  }
  if (message) *message = text ? text : "";
  if (text) protocol.FreeMsg(text);
  return result;
}

// Whether a look-up's result says that the item is not there.
constexpr bool IsNotFound(AERROR result) {
  return result == AERROR::FILE_NOT_FOUND || result == AERROR::PATH_NOT_FOUND;
}

// Whether the call may be repeated after another look. After RETRY it may have been carried out.
constexpr bool MayCallAgain(AERROR result) {
  return result == AERROR::RETRY || result == AERROR::PENDING;
}
