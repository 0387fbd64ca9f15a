// The passphrases under which this user's secrets are stored. They are the keys of keys.ini (0600)
// in the application-data folder; who has files from elsewhere writes their passphrase there.
#pragma once

#include <optional>
#include <string>

// Those that more than one program uses.
inline constexpr char kAgentTokensPassphrase[] = "tscore";  // Of tscore.dat.

// A missing one is made at random, as a GUID in capitals, and never changes afterwards. Nothing
// when keys.ini can't be read or written. Any thread, any number of processes.
std::optional<std::string> GetPassphrase(const std::string& name);
