#include "connectors/tests/fake/endpoints_file.h"

#include <unistd.h>

#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <map>

namespace fake {
namespace {

class EndpointsFile {
 public:
  EndpointsFile() { setenv("TS_ENDPOINTS", path_.c_str(), /*replace=*/1); }
  ~EndpointsFile() { std::remove(path_.c_str()); }

  void Set(const std::string& key, const std::string& url) {
    urls_[key] = url;
    // A mounted drive may read the file at any moment, so it is replaced in one step.
    std::ofstream file(path_ + ".new");
    file << "[ENDPOINTS]\n";
    for (const auto& [name, address] : urls_) file << name << "=" << address << "\n";
    file.close();
    std::filesystem::rename(path_ + ".new", path_);
  }

 private:
  const std::string path_ =
      std::filesystem::temp_directory_path() / ("endpoints-" + std::to_string(getpid()) + ".ini");
  std::map<std::string, std::string> urls_;
};

}  // namespace

void PublishEndpoint(const std::string& key, const std::string& url) {
  static EndpointsFile file;
  file.Set(key, url);
}

}  // namespace fake
