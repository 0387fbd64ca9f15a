#include "connectors/mega/client.h"

std::unique_ptr<mega::MegaApi> MEGANZ::NewClient(const std::string& /*user_agent*/,
                                                 const std::string& /*folder*/) {
  return nullptr;
}
