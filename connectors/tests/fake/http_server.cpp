#include "connectors/tests/fake/http_server.h"

#include <arpa/inet.h>
#include <event2/buffer.h>
#include <event2/bufferevent.h>
#include <event2/event.h>
#include <event2/http.h>
#include <event2/keyvalq_struct.h>
#include <event2/thread.h>
#include <netinet/tcp.h>
#include <unistd.h>

#include <csignal>
#include <mutex>
#include <random>
#include <stdexcept>

#include "tests/support/ports.h"

namespace fake {
namespace {

constexpr int kIdleSeconds = 3600;

const std::map<int, const char*> kMethods = {
    {EVHTTP_REQ_GET, "GET"},       {EVHTTP_REQ_POST, "POST"},       {EVHTTP_REQ_HEAD, "HEAD"},
    {EVHTTP_REQ_PUT, "PUT"},       {EVHTTP_REQ_OPTIONS, "OPTIONS"}, {EVHTTP_REQ_PATCH, "PATCH"},
    {EVHTTP_REQ_DELETE, "DELETE"},
};

Request ReadRequest(evhttp_request* wire) {
  Request request;
  request.method = kMethods.at(evhttp_request_get_command(wire));
  const evhttp_uri* uri = evhttp_request_get_evhttp_uri(wire);
  request.path = evhttp_uri_get_path(uri);
  if (const char* query = evhttp_uri_get_query(uri)) request.query = ParseQuery(query);
  for (evkeyval* header = evhttp_request_get_input_headers(wire)->tqh_first; header != nullptr;
       header = header->next.tqe_next) {
    request.headers[Lower(header->key)] = header->value;
  }
  // A host without a port is a service's real name: the client came through AnyHost.
  const std::string host = request.Header("Host");
  request.origin = (host.find(':') == std::string::npos ? "https://" : "http://") + host;
  evbuffer* body = evhttp_request_get_input_buffer(wire);
  request.body.resize(evbuffer_get_length(body));
  evbuffer_remove(body, request.body.data(), request.body.size());
  return request;
}

void SendComplete(evhttp_request* wire, const Response& response) {
  evkeyvalq* headers = evhttp_request_get_output_headers(wire);
  for (const auto& [name, value] : response.headers) {
    evhttp_add_header(headers, name.c_str(), value.c_str());
  }
  if (evhttp_request_get_command(wire) != EVHTTP_REQ_HEAD) {
    evbuffer_add(evhttp_request_get_output_buffer(wire), response.body.data(),
                 response.body.size());
  } else if (!response.headers.contains("Content-Length")) {
    evhttp_add_header(headers, "Content-Length", std::to_string(response.body.size()).c_str());
  }
  evhttp_send_reply(wire, response.status, "Fake", nullptr);
}

std::string IncompleteText(const Response& response, const Delivery& delivery) {
  // libcurl silently repeats a request when a reused connection ends before the first line of an
  // answer. An interim line keeps the failure visible.
  if (!delivery.body_bytes) return "HTTP/1.1 100 Continue\r\n\r\n";
  std::string text = "HTTP/1.1 " + std::to_string(response.status) + " Fake\r\n";
  for (const auto& [name, value] : response.headers) text += name + ": " + value + "\r\n";
  return text + "Content-Length: " + std::to_string(response.body.size()) + "\r\n\r\n" +
         response.body.substr(0, *delivery.body_bytes);
}

// Takes the connection away from libevent's HTTP code, which can only send whole answers.
void SendIncomplete(evhttp_request* wire, const Response& response, const Delivery& delivery) {
  evhttp_connection* connection = evhttp_request_get_connection(wire);
  if (connection == nullptr) return evhttp_request_free(wire);
  if (delivery.ending == Delivery::Ending::kVanish) return evhttp_connection_free(connection);
  const bufferevent_data_cb close_when_sent = [](bufferevent*, void* context) {
    evhttp_connection_free(static_cast<evhttp_connection*>(context));
  };
  const bufferevent_event_cb close_on_error = [](bufferevent*, short, void* context) {
    evhttp_connection_free(static_cast<evhttp_connection*>(context));
  };
  bufferevent* socket = evhttp_connection_get_bufferevent(connection);
  bufferevent_setcb(socket, nullptr,
                    delivery.ending == Delivery::Ending::kClose ? close_when_sent : nullptr,
                    close_on_error, connection);
  const std::string text = IncompleteText(response, delivery);
  bufferevent_write(socket, text.data(), text.size());
  bufferevent_enable(socket, EV_WRITE);
}

}  // namespace

int ListenOnLoopback(int& port) {
  constexpr int kTries = 200;
  std::random_device random;
  for (int tries = port == 0 ? kTries : 1; tries > 0; --tries) {
    const int candidate =
        port != 0 ? port : std::uniform_int_distribution(test::kFirstPort, test::kLastPort)(random);
    const int listener = socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0);
    const int on = 1;
    setsockopt(listener, SOL_SOCKET, SO_REUSEADDR, &on, sizeof on);
    setsockopt(listener, IPPROTO_TCP, TCP_NODELAY, &on, sizeof on);
    sockaddr_in address = {};
    address.sin_family = AF_INET;
    address.sin_port = htons(static_cast<std::uint16_t>(candidate));
    address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
    if (bind(listener, reinterpret_cast<sockaddr*>(&address), sizeof address) == 0 &&
        listen(listener, SOMAXCONN) == 0) {
      port = candidate;
      return listener;
    }
    close(listener);
  }
  throw std::runtime_error("no port to listen on");
}

void IgnoreBrokenPipesOnThisThread() {
  sigset_t broken_pipe;
  sigemptyset(&broken_pipe);
  sigaddset(&broken_pipe, SIGPIPE);
  pthread_sigmask(SIG_BLOCK, &broken_pipe, nullptr);
}

// A request from its arrival until its answer is handed to libevent.
struct HttpServer::Held {
  HttpServer* server;
  evhttp_request* wire;
  Exchange exchange;
  Response response = {};
  std::list<Held>::iterator self = {};
  std::unique_ptr<event, void (*)(event*)> timer = {nullptr, event_free};
};

HttpServer::HttpServer(int port, Responder responder)
    : port_(port), responder_(std::move(responder)) {
  static std::once_flag threads_enabled;
  std::call_once(threads_enabled, evthread_use_pthreads);
  const int listener = ListenOnLoopback(port_);
  evutil_make_socket_nonblocking(listener);
  base_ = event_base_new();
  http_ = evhttp_new(base_);
  ev_uint16_t methods = 0;
  for (const auto& [method, name] : kMethods) methods |= static_cast<ev_uint16_t>(method);
  evhttp_set_allowed_methods(http_, methods);
  evhttp_set_default_content_type(http_, nullptr);
  evhttp_set_timeout(http_, kIdleSeconds);
  evhttp_set_gencb(
      http_, [](evhttp_request* wire, void* self) { static_cast<HttpServer*>(self)->Accept(wire); },
      this);
  evhttp_accept_socket(http_, listener);
  poked_ = event_new(
      base_, -1, 0, [](int, short, void* self) { static_cast<HttpServer*>(self)->HandlePokes(); },
      this);
  thread_ = std::thread([this] {
    IgnoreBrokenPipesOnThisThread();
    event_base_dispatch(base_);
  });
}

HttpServer::~HttpServer() {
  Thaw();
  Signal(kQuit);
  thread_.join();
  for (const Held& held : held_) {
    // The others go with their connections.
    if (evhttp_request_get_connection(held.wire) == nullptr) evhttp_request_free(held.wire);
  }
  held_.clear();
  event_free(poked_);
  evhttp_free(http_);
  event_base_free(base_);
}

void HttpServer::Signal(Poke poke) {
  pokes_ |= poke;
  event_active(poked_, 0, 0);
}

void HttpServer::Freeze() {
  Signal(kFreeze);
  frozen_.wait(false);
}

void HttpServer::Thaw() {
  frozen_ = false;
  frozen_.notify_all();
}

void HttpServer::Accept(evhttp_request* wire) {
  const auto held = held_.insert(held_.end(), {this, wire, {ReadRequest(wire)}});
  held->self = held;
  Serve(held);
}

void HttpServer::Serve(std::list<Held>::iterator held) {
  const bool was_pending = held->response.pending;
  held->exchange.repeated = was_pending;
  held->response = responder_(held->exchange);
  pending_count_ += int{held->response.pending} - int{was_pending};
  if (held->response.pending) return;
  const long delay = held->exchange.fault.delivery.delay.count();
  if (delay == 0) return Deliver(held);
  const event_callback_fn due = [](int, short, void* context) {
    const auto* late = static_cast<Held*>(context);
    late->server->Deliver(late->self);
  };
  held->timer.reset(evtimer_new(base_, due, &*held));
  const timeval wait = {delay / 1000, delay % 1000 * 1000};
  evtimer_add(held->timer.get(), &wait);
}

void HttpServer::Deliver(std::list<Held>::iterator held) {
  const Delivery& delivery = held->exchange.fault.delivery;
  if (delivery.ending == Delivery::Ending::kComplete) {
    SendComplete(held->wire, held->response);
  } else {
    SendIncomplete(held->wire, held->response, delivery);
  }
  held_.erase(held);
}

void HttpServer::HandlePokes() {
  const int pokes = pokes_.exchange(0);
  if ((pokes & kQuit) != 0) {
    event_base_loopbreak(base_);
    return;
  }
  if ((pokes & kFreeze) != 0) {
    frozen_ = true;
    frozen_.notify_all();
    frozen_.wait(true);
  }
  for (auto next = held_.begin(); next != held_.end();) {
    const auto held = next++;
    if (!held->response.pending) continue;
    if ((pokes & kDropPending) != 0) held->exchange.fault = Fault::Drop();
    held->exchange.request.waited_enough = (pokes & kWaitedEnough) != 0;
    Serve(held);
  }
}

}  // namespace fake
