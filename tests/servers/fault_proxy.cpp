#include "tests/servers/fault_proxy.h"

#include <fstream>

namespace test {

FaultProxy::FaultProxy(int peer_port, std::chrono::milliseconds delay)
    : Server(ServerKind::kFaultProxy,
             {{"PEER", std::to_string(peer_port)}, {"DELAY", std::to_string(delay.count())}}) {}

void FaultProxy::Script(const std::vector<std::string>& faults) {
  // Renamed into place, since the proxy may read at any moment.
  const std::filesystem::path draft = folder() / "faults.new";
  {
    std::ofstream file(draft);
    file.exceptions(std::ios::failbit | std::ios::badbit);
    file << ++script_version_ << '\n';
    for (const std::string& fault : faults) file << fault << '\n';
  }
  std::filesystem::rename(draft, folder() / "faults");
}

std::vector<std::string> FaultProxy::Requests() const {
  std::ifstream file(folder() / "requests");
  std::vector<std::string> requests;
  for (std::string line; std::getline(file, line);) requests.push_back(line);
  return requests;
}

}  // namespace test
