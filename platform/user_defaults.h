// The user's preferences: texts by key, for each domain ("com.orvel.Tessara3") in the file
// ~/Library/Preferences/<domain>.ini, which only the user can read. Every call goes to the file,
// so processes see each other's values. Any thread.
#pragma once

#include <optional>
#include <string>

namespace platform {

// Nothing for a key that was never written. Throws std::system_error when the file can't be read.
std::optional<std::string> ReadUserDefault(const std::string& domain, const std::string& key);

// No value removes the key. Throws std::system_error; the old values stand then.
void WriteUserDefault(const std::string& domain, const std::string& key,
                      const std::optional<std::string>& value);

}  // namespace platform
