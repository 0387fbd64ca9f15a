#include "standins/server/http/router.h"

#include "common/log.h"
#include "standins/server/log_tag.h"

namespace server {
namespace {

bool Matches(std::string_view pattern, Request& request) {
  const std::string_view path = request.path;
  const size_t gap = pattern.find("{}");
  if (gap == pattern.npos) return path == pattern;
  const std::string_view before = pattern.substr(0, gap), after = pattern.substr(gap + 2);
  if (path.size() <= before.size() + after.size() || !path.starts_with(before) ||
      !path.ends_with(after)) {
    return false;
  }
  request.argument = path.substr(gap, path.size() - before.size() - after.size());
  return request.argument.find('/') == std::string::npos;
}

// Call it in a catch block.
Response AnswerToException() try { throw; } catch (const Response& refusal) {
  return refusal;
} catch (AERROR) {
  return Response::Error(400, "A member of the request is of the wrong kind.");
} catch (const std::exception& error) {
  TS_LOG(ERROR, kLogServer, "A request has failed: %s", error.what());
  return Response::Error(500, "The server has failed; see its log.");
}

// Of the route only the pattern is logged: a path or a query may hold a secret.
Response Logged(const std::string& route, Response response) {
  TS_LOG(DEBUG, kLogServer, "%s -> %d", route.c_str(), response.status);
  return response;
}

SlowAnswer Guarded(const std::string& route, SlowAnswer slow) {
  slow.work = [route, work = std::move(slow.work)]() -> SlowAnswer::Finish {
    SlowAnswer::Finish finish;
    try {
      finish = work();
    } catch (...) {
      finish = [failure = AnswerToException()] { return failure; };
    }
    return [route, finish] {
      try {
        return Logged(route, finish());
      } catch (...) {
        return Logged(route, AnswerToException());
      }
    };
  };
  return slow;
}

}  // namespace

void Router::Add(std::string method, std::string pattern, Handler handler) {
  routes_.push_back({std::move(method), std::move(pattern), std::move(handler)});
}

Answer Router::Dispatch(Request request) const {
  bool known_path = false;
  for (const Route& route : routes_) {
    if (!Matches(route.pattern, request)) continue;
    known_path = true;
    if (route.method != request.method) continue;
    const std::string name = route.method + " " + route.pattern;
    try {
      Answer answer = route.handler(request);
      if (auto* slow = std::get_if<SlowAnswer>(&answer)) return Guarded(name, std::move(*slow));
      return Logged(name, std::get<Response>(std::move(answer)));
    } catch (...) {
      return Logged(name, AnswerToException());
    }
  }
  return known_path ? Response::Error(405, "This address takes another method.")
                    : Response::Error(404, "There is no such address.");
}

}  // namespace server
