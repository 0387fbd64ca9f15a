// What the keeper of the server does from a terminal, whether the server runs or not.
#pragma once

#include <string>
#include <vector>

#include "standins/server/settings.h"

namespace server {

extern const char kUsage[];

// False when the words are no command. A failure throws std::exception with its reason.
bool RunCommand(const Settings& settings, const std::vector<std::string>& words);

}  // namespace server
