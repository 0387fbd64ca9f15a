#include "signin/redirect_listener.h"

#include <event2/bufferevent.h>
#include <event2/event.h>
#include <event2/http.h>
#include <event2/listener.h>
#include <netinet/in.h>

#include <csignal>

#include "common/guarded.h"
#include "common/trust.h"
#include "platform/loopback.h"
#include "signin/log_tag.h"

namespace {

constexpr int kFirstPort = 27001;
constexpr int kLastPort = 29999;
constexpr size_t kLargestRequest = 64 * 1024;
constexpr timeval kTimeForLastReply = {.tv_sec = 1};

// Another user's code would open a storage of theirs, and this user's files would go there.
bool IsFromThisUser(evhttp_request* request) {
  evhttp_connection* const connection = evhttp_request_get_connection(request);
  const int socket = bufferevent_getfd(evhttp_connection_get_bufferevent(connection));
  return IsTrustedUser(platform::PeerUid(socket));
}

}  // namespace

RedirectListener::RedirectListener()
    : base_(event_base_new(), event_base_free),
      server_(base_ ? evhttp_new(base_.get()) : nullptr, evhttp_free) {}

std::unique_ptr<RedirectListener> RedirectListener::Bind() {
  std::unique_ptr<RedirectListener> listener(new RedirectListener);
  if (!listener->server_) return nullptr;
  for (int port = kFirstPort; port <= kLastPort; ++port) {
    if (!listener->Take(port)) continue;
    listener->port_ = port;
    return listener;
  }
  TS_LOG(ERROR, kLogAuth, "Authorization port open failed");
  return nullptr;
}

bool RedirectListener::Take(int port) {
  // Browsers try ::1 first for "localhost". Left free, that port would be another user's to take,
  // and with it the code.
  const sockaddr_in6 address{.sin6_family = AF_INET6,
                             .sin6_port = htons(static_cast<uint16_t>(port)),
                             .sin6_addr = IN6ADDR_LOOPBACK_INIT};
  evconnlistener* const ip6 =
      evconnlistener_new_bind(base_.get(), nullptr, nullptr,
                              LEV_OPT_REUSEABLE | LEV_OPT_CLOSE_ON_EXEC | LEV_OPT_CLOSE_ON_FREE, -1,
                              reinterpret_cast<const sockaddr*>(&address), sizeof address);
  if (!ip6 && errno == EADDRINUSE) return false;  // Else this machine has no IPv6.
  if (evhttp_bind_socket(server_.get(), "127.0.0.1", port) == 0) {
    if (ip6) evhttp_bind_listener(server_.get(), ip6);
    return true;
  }
  if (ip6) evconnlistener_free(ip6);
  return false;
}

RedirectListener::~RedirectListener() {
  stop_.Signal();
  if (thread_.joinable()) thread_.join();
}

void RedirectListener::Serve(std::string completion_page, Receiver receiver) {
  completion_page_ = std::move(completion_page);
  receiver_ = std::move(receiver);
  evhttp_set_max_headers_size(server_.get(), kLargestRequest);
  evhttp_set_max_body_size(server_.get(), kLargestRequest);
  evhttp_set_gencb(
      server_.get(),
      [](evhttp_request* request, void* self) {
        RunGuarded(kLogAuth, "request_cb",
                   [&] { static_cast<RedirectListener*>(self)->Answer(request); });
      },
      this);
  thread_ = std::thread(&RedirectListener::Loop, this);
}

void RedirectListener::Loop() {
  // A browser that has gone must not end the host.
  sigset_t broken_pipe;
  sigemptyset(&broken_pipe);
  sigaddset(&broken_pipe, SIGPIPE);
  pthread_sigmask(SIG_BLOCK, &broken_pipe, nullptr);

  const auto on_stop = [](evutil_socket_t, short, void* context) {
    auto* self = static_cast<RedirectListener*>(context);
    self->stopping_ = true;
    event_base_loopexit(self->base_.get(), &kTimeForLastReply);
    self->EndWhenAnswered();
  };
  if (event_base_once(base_.get(), stop_.fd(), EV_READ, on_stop, this, nullptr) != 0 ||
      event_base_dispatch(base_.get()) < 0)
    TS_LOG(ERROR, kLogAuth, "The redirect listener failed");
  server_.reset();
}

void RedirectListener::EndWhenAnswered() {
  if (stopping_ && unsent_replies_ == 0) event_base_loopbreak(base_.get());
}

void RedirectListener::Answer(evhttp_request* request) {
  const evhttp_uri* uri = evhttp_request_get_evhttp_uri(request);
  const char* path = uri ? evhttp_uri_get_path(uri) : nullptr;
  if (!path) return evhttp_send_error(request, HTTP_INTERNAL, "Internal Server Error");
  const char* query = evhttp_uri_get_query(uri);
  if (std::string_view(path) != "/" || !query || !IsFromThisUser(request))
    return evhttp_send_error(request, HTTP_NOTFOUND, "Not found");

  Parameters parameters = ReadParameters(query);
  evkeyvalq* headers = evhttp_request_get_output_headers(request);
  evhttp_add_header(headers, "Location", completion_page_.c_str());
  // A second refusal has the same address, and must get here too.
  evhttp_add_header(headers, "Cache-Control", "no-store");
  ++unsent_replies_;
  evhttp_request_set_on_complete_cb(
      request,
      [](evhttp_request*, void* context) {
        auto* self = static_cast<RedirectListener*>(context);
        --self->unsent_replies_;
        self->EndWhenAnswered();
      },
      this);
  evhttp_send_reply(request, HTTP_MOVEPERM, "Moved Permanently", nullptr);
  receiver_(std::move(parameters));
}
