// The frame of every fake cloud service. A module derives from Service and plays the published API
// of one service over the tree; a test makes a Running<Module>:
//
//   fake::Running<fake::Box> box;         // listens, and connectors made from now on find it
//   box.tree().Put("/a/b.txt", "text");   // behind the drive's back
//   box.Script({"GET", "/items"}, fake::Fault::Status(500));
//   EXPECT_EQ(box.Count("GET", "/items"), 3);
#pragma once

#include <algorithm>
#include <functional>
#include <list>
#include <memory>
#include <string>
#include <vector>

#include "connectors/tests/fake/fault.h"
#include "connectors/tests/fake/http_server.h"
#include "connectors/tests/fake/message.h"
#include "connectors/tests/fake/tree.h"

namespace fake {

struct RecordedRequest : Request {
  size_t body_size = 0;  // `body` keeps only the first 64 KiB
  int status = 0;        // 0 while the answer is pending
};

template <class T>
struct Page {
  std::vector<T> entries;
  std::string next;  // empty on the last page
};

// Every call is thread-safe. Handlers run one at a time under the tree's lock, which therefore also
// guards a module's own members: take `tree().Lock()` in the functions that tests call.
class Service {
 public:
  using Handler = std::function<Response(const Request&)>;

  // `endpoint_keys`: the addresses that this service stands in for.
  explicit Service(std::vector<std::string> endpoint_keys = {}, std::string root_id = "root",
                   Tree::Names names = Tree::Names::kExact);
  virtual ~Service();

  // Stop closes every connection. After another Start the port and the files are the same.
  void Start();
  void Stop();
  // Between the two not a byte moves. For the thread that starts and stops the running service.
  void Freeze() { server_->Freeze(); }
  void Thaw() { server_->Thaw(); }
  int port() const { return port_; }
  std::string url() const { return "http://127.0.0.1:" + std::to_string(port_); }

  Tree& tree() { return tree_; }
  const Tree& tree() const { return tree_; }

  // In a pattern "{}" stands for one path segment or a piece of it, "{*}" for any text; what they
  // matched is in Request::args. The first route that fits is taken; an empty method fits all.
  // Route answers 401 unless the request carries the current token; OpenRoute asks for nothing.
  void Route(std::string method, std::string pattern, Handler handler);
  void OpenRoute(std::string method, std::string pattern, Handler handler);
  template <class Module, class Function>
  void Route(std::string method, std::string pattern, Module* module, Function function) {
    Route(std::move(method), std::move(pattern), std::bind_front(function, module));
  }
  template <class Module, class Function>
  void OpenRoute(std::string method, std::string pattern, Module* module, Function function) {
    OpenRoute(std::move(method), std::move(pattern), std::bind_front(function, module));
  }

  // "token-1" and "refresh-1" at first; ExpireToken counts both up, and the old ones are refused.
  std::string access_token() const;
  std::string refresh_token() const;
  void ExpireToken();
  // What a host hands to Connect after an OAuth sign-in, with the current tokens.
  std::string SignInText() const;

  void Script(Match match, Fault fault);
  void ClearScript();
  // No page holds more entries than this, whatever the client asks for.
  void SetPageSize(size_t entries);

  std::vector<RecordedRequest> Requests(const std::string& method = "",
                                        const std::string& path_piece = "") const;
  size_t Count(const std::string& method = "", const std::string& path_piece = "") const;
  void ForgetRequests();

  int PendingLongPolls() const;
  void EndLongPolls();   // as if their time were up
  void DropLongPolls();  // as if the network had gone

 protected:
  // By default the last word of "Authorization" must be the access token.
  virtual bool IsAuthorized(const Request& request) const;
  virtual Response Unauthorized() const;

  size_t PageSize(size_t asked) const { return std::min(asked, page_size_); }
  // The page that `marker` names: "" for the first, else the `next` of the one before. Markers hold
  // "+", "/" and "=" as real ones do, so a client that does not encode them is refused with 400.
  template <class T>
  Page<T> PageOf(const std::vector<T>& all, const std::string& marker, size_t asked) const {
    const size_t first = std::min(OffsetOf(marker), all.size());
    const size_t end = first + std::min(PageSize(asked), all.size() - first);
    return {std::vector<T>(all.data() + first, all.data() + end),
            end < all.size() ? MarkerOf(end) : ""};
  }

 private:
  struct RouteEntry {
    std::string method;
    std::string pattern;
    Handler handler;
  };

  static size_t OffsetOf(const std::string& marker);
  static std::string MarkerOf(size_t offset);

  Response Respond(HttpServer::Exchange& exchange);
  Fault NextFault(const Request& request);
  Response Dispatch(Request& request);
  void Signal(HttpServer::Poke poke);

  const std::vector<std::string> endpoint_keys_;
  Tree tree_;
  std::vector<RouteEntry> routes_;
  std::list<std::pair<Match, Fault>> script_;
  std::vector<RecordedRequest> requests_;
  size_t page_size_ = SIZE_MAX;
  int token_number_ = 1;
  int port_ = 0;
  std::unique_ptr<HttpServer> server_;
};

// Serves for as long as it lives: never before the module is complete, nor while it is torn down.
template <class Module>
class Running final : public Module {
 public:
  template <class... Args>
  explicit Running(Args&&... args) : Module(std::forward<Args>(args)...) {
    this->Start();
  }
  ~Running() override { this->Stop(); }
};

}  // namespace fake
