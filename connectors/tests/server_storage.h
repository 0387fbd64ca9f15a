#pragma once

#include "connectors/tests/conformance.h"
#include "tests/servers/server.h"

namespace test {

// A storage that is one of the real servers; its program also depends on `test_servers`.
class ServerStorage : public Storage {
 public:
  ServerStorage(ServerKind kind, ServerOptions options) : server_(kind, std::move(options)) {}

  std::string Secret() override { return kServerPassword; }
  void Stop() override { server_.Stop(); }
  void Start() override { server_.Start(); }
  void Freeze() override { server_.Freeze(); }
  void Thaw() override { server_.Thaw(); }

  Server& server() { return server_; }
  // Where the server keeps the file with this path, which begins with "/".
  std::string OnDisk(const std::string& path) const { return server_.folder().string() + path; }

 protected:
  Server server_;
};

}  // namespace test
