// What a test can make a fake do wrong:
//
//   box.Script({"POST", "/files/content"}, Fault::LostAnswer());
//   box.Script({.path = "/append_v2", .skip = 1}, Fault::Status(429, {{"Retry-After", "1"}}));
#pragma once

#include <chrono>
#include <climits>
#include <functional>
#include <optional>
#include <string>

#include "connectors/tests/fake/message.h"

namespace fake {

constexpr int kAlways = INT_MAX;

// Selects requests. The empty one selects the next request, whatever it is.
struct Match {
  std::string method = {};  // empty: any
  std::string path = {};    // a piece of the decoded path
  int skip = 0;             // lets so many pass first
  int times = 1;
  std::function<bool(const Request&)> where = {};

  bool Fits(const Request& request) const {
    return (method.empty() || method == request.method) &&
           Decode(request.path).find(path) != std::string::npos && (!where || where(request));
  }
};

// How an answer reaches the client.
struct Delivery {
  // kVanish: without a byte. Over a reused connection libcurl then sends the request again.
  enum class Ending { kComplete, kClose, kSilence, kVanish };

  Ending ending = Ending::kComplete;
  // Of an incomplete answer: the headers and so much of the body are sent. None: not even headers.
  std::optional<size_t> body_bytes = {};
  std::chrono::milliseconds delay = {};
};

// The functions run on the fake's thread while it holds the tree's lock: they may change the tree,
// but must not wait for another request.
struct Fault {
  std::function<void(Request&)> before = {};
  std::optional<Response> instead = {};  // the service does not see the request
  std::function<void(Response&)> after = {};
  Delivery delivery = {};

  // The work is not done.
  static Fault Answer(Response response) { return {.instead = std::move(response)}; }
  static Fault Status(int status, Fields headers = {}) {
    return Answer({status, std::move(headers)});
  }
  static Fault Drop() { return {.instead = Response(), .delivery = {Delivery::Ending::kClose}}; }
  static Fault Hang() { return {.instead = Response(), .delivery = {Delivery::Ending::kSilence}}; }

  // The work is done.
  static Fault LostAnswer() { return {.delivery = {Delivery::Ending::kClose}}; }
  static Fault SentTwice() { return {.delivery = {Delivery::Ending::kVanish}}; }
  static Fault CutAfter(size_t bytes) { return {.delivery = {Delivery::Ending::kClose, bytes}}; }
  static Fault StallAfter(size_t bytes) {
    return {.delivery = {Delivery::Ending::kSilence, bytes}};
  }
  static Fault Late(std::chrono::milliseconds delay) { return {.delivery = {.delay = delay}}; }
  static Fault Before(std::function<void()> act) {
    return {.before = [act = std::move(act)](Request&) { act(); }};
  }
  static Fault Rewrite(std::function<void(Response&)> edit) { return {.after = std::move(edit)}; }
  static Fault IgnoreRange() {
    return {.before = [](Request& request) { request.headers.erase("range"); }};
  }
};

}  // namespace fake
