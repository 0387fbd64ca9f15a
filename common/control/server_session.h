#pragma once

#include <functional>
#include <memory>
#include <mutex>
#include <string>

// The server side of a control protocol, on two loopback ports that only this process's user and
// root can use: one takes requests, one text in and one out, up to 64 at a time; the other sends
// events to whoever has subscribed. Every operation may be called from any thread.
class CZServerSession {
 public:
  // Gives the reply to a request. It runs on several threads at once and must not throw.
  using ParseFunction = std::function<std::string(const std::string& request)>;

  // The process's server; it is never destroyed.
  static CZServerSession& GetInstance();

  CZServerSession();
  ~CZServerSession();

  // These two before `Start`. Without a parse function every reply is empty.
  void SetParseFunction(ParseFunction parse) { parse_ = std::move(parse); }
  void SetLogModule(const char* tag);

  // Takes the first free port from `port` upward for requests and the next free one for events.
  // Returns the request port, or -1 when there is none.
  int Start(int port);

  // The number of bytes sent, or -1. An event that nobody has subscribed to is lost.
  int Publish(const std::string& text);

  // Running requests get a second to finish; one that takes longer is left running.
  void Stop();

  // The port that a search tries after `port`. Once it starts over from the bottom, then gives -1.
  int GetNextPort(int port);
  static std::string SubPortReply(int port);

 private:
  class Responder;
  struct Sockets;

  int SearchPort(int port, const std::function<bool(int)>& bind);
  bool StartAt(int port);

  ParseFunction parse_;
  std::string tag_ = "[          ]";
  std::mutex start_stop_mutex_;
  bool wrapped_ = false;
  std::unique_ptr<Responder> responder_;
  std::mutex publish_mutex_;
  std::unique_ptr<Sockets> sockets_;
};
