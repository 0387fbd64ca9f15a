#pragma once

#include <functional>
#include <memory>
#include <string>
#include <thread>

#include "platform/wakeup.h"
#include "signin/parameters.h"

struct event_base;
struct evhttp;
struct evhttp_request;

// The small HTTP server on the loopback interface that a browser comes back to after a sign-in.
class RedirectListener {
 public:
  using Receiver = std::function<void(Parameters)>;

  // Takes the first port from 27001 to 29999 that is free on "localhost". Null when there is none.
  static std::unique_ptr<RedirectListener> Bind();

  // Lets a reply that is on its way go out. Afterwards the port is free.
  ~RedirectListener();

  int port() const { return port_; }

  // Serves on a thread of its own. A request for "/" with a query is sent on to `completion_page`,
  // and `receiver` gets its parameters, on that thread.
  void Serve(std::string completion_page, Receiver receiver);

 private:
  RedirectListener();

  bool Take(int port);
  void Loop();
  void Answer(evhttp_request* request);
  void EndWhenAnswered();

  std::unique_ptr<event_base, void (*)(event_base*)> base_;
  std::unique_ptr<evhttp, void (*)(evhttp*)> server_;
  int port_ = 0;
  platform::Wakeup stop_;
  std::thread thread_;

  // Of the serving thread.
  std::string completion_page_;
  Receiver receiver_;
  int unsent_replies_ = 0;
  bool stopping_ = false;
};
