#pragma once

#include "standins/server/settings.h"

namespace server {

// Serves until the process is killed, which loses nothing. Throws std::exception when it can't
// begin, with words for the keeper of the server.
void Serve(const Settings& settings);

}  // namespace server
