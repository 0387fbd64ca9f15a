#include "connectors/mega/client.h"

std::unique_ptr<mega::MegaApi> MEGANZ::NewClient(const std::string& /*user_agent*/) {
  return nullptr;
}
