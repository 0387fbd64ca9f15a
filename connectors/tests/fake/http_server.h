// The wire side of a fake: libevent's HTTP server on a thread of its own.
#pragma once

#include <atomic>
#include <functional>
#include <list>
#include <memory>
#include <thread>

#include "connectors/tests/fake/fault.h"
#include "connectors/tests/fake/message.h"

struct event;
struct event_base;
struct evhttp;
struct evhttp_request;

namespace fake {

// A listening socket on 127.0.0.1. Port 0 takes a free one below the range that Linux gives to
// outgoing connections, so that it is still free after a restart. Throws when there is none.
int ListenOnLoopback(int& port);
// A client that goes away in mid-answer must not end the test with SIGPIPE.
void IgnoreBrokenPipesOnThisThread();

class HttpServer {
 public:
  struct Exchange {
    Request request;
    Fault fault = {};
    bool repeated = false;  // its answer was pending before
  };
  // Runs on the server's thread; decides `fault` and gives the answer.
  using Responder = std::function<Response(Exchange&)>;

  enum Poke { kAskAgain = 1, kWaitedEnough = 2, kDropPending = 4, kFreeze = 8, kQuit = 16 };

  HttpServer(int port, Responder responder);
  ~HttpServer();  // closes every connection

  int port() const { return port_; }
  int pending_count() const { return pending_count_; }
  // From any thread: acts on the requests whose answers are pending.
  void Signal(Poke poke);
  // Between the two not a byte moves, while the connections stay open.
  void Freeze();
  void Thaw();

 private:
  struct Held;

  void Accept(evhttp_request* wire);
  void Serve(std::list<Held>::iterator held);
  void Deliver(std::list<Held>::iterator held);
  void HandlePokes();

  int port_;
  const Responder responder_;
  event_base* base_;
  evhttp* http_;
  event* poked_;
  std::atomic<int> pokes_ = 0;
  std::atomic<bool> frozen_ = false;
  std::atomic<int> pending_count_ = 0;
  std::list<Held> held_;  // only the server's thread touches it
  std::thread thread_;
};

}  // namespace fake
