#pragma once

#include <chrono>
#include <string>
#include <vector>

#include "tests/servers/server.h"

namespace test {

// Stands in front of a server on 127.0.0.1 and spoils requests as it is told. It sees plain HTTP
// request by request. Of SSH, TLS and FTP's control connection it sees only turns: a request is
// what the client sends after the server has spoken. FTP's data connections hold none; they lead
// through it, too, unless TLS hides where they go.
class FaultProxy : public Server {
 public:
  // `delay` holds every byte back, each way, as distance does.
  explicit FaultProxy(int peer_port, std::chrono::milliseconds delay = {});

  // Replaces the faults to come; each request takes the next, and passes when none is left.
  //   "status 503", "status 429 7"  answers so itself (with "Retry-After: 7")
  //   "page"           answers so itself with 200 and a login page, as a hotel's network does
  //   "cut N"          resets the connection after N bytes of the answer, its header included;
  //                    with 0 the work is done and its answer lost
  //   "cut-request N"  resets it after N bytes of the request
  //   "hang"           passes the request on and never answers
  //   "late 1.5"       answers that many seconds late
  //   "held"           answers after the next call of Script()
  //   "rate N"         answers at N KiB/s
  //   "take N"         takes the request at N KiB/s
  //   "*away"          resets all new connections, like a gateway that has lost its server; those
  //                    that are open stay
  //   "ok"             does nothing
  // A fault that begins with "*" stays for all further requests.
  void Script(const std::vector<std::string>& faults);

  // The first line of every request so far, such as "GET /a HTTP/1.1".
  std::vector<std::string> Requests() const;

 private:
  int script_version_ = 0;
};

}  // namespace test
