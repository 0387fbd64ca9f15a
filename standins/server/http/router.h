// Finds the handler of a request. Handlers run one at a time, on the server's main thread.
#pragma once

#include <functional>
#include <string>
#include <variant>
#include <vector>

#include "standins/server/http/message.h"

namespace server {

// What would hold up the other clients. `work` runs on another thread and touches none of the
// server's state; what it returns runs on the main thread again, and answers.
struct SlowAnswer {
  enum class Kind { kHashing, kProviderCall };
  using Finish = std::function<Response()>;

  Kind kind;
  std::function<Finish()> work;
};

using Answer = std::variant<Response, SlowAnswer>;

class Router {
 public:
  using Handler = std::function<Answer(const Request&)>;

  // One segment of `pattern` may be "{}". The first route that fits is taken.
  void Add(std::string method, std::string pattern, Handler handler);

  // Never throws, nor do the steps of a slow answer: a failure becomes the answer that tells it.
  Answer Dispatch(Request request) const;

 private:
  struct Route {
    std::string method;
    std::string pattern;
    Handler handler;
  };

  std::vector<Route> routes_;
};

}  // namespace server
