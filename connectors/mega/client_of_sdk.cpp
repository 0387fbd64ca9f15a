#include "connectors/mega/client.h"

std::unique_ptr<mega::MegaApi> MEGANZ::NewClient(const std::string& user_agent,
                                                 const std::string& folder) {
  constexpr unsigned kWorkerThreads = 1;
  return std::make_unique<mega::MegaApi>(TESSARA_MEGA_APP_KEY, folder.c_str(), user_agent.c_str(),
                                         kWorkerThreads);
}
