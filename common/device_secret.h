#pragma once

#include <string>

// By this an account service knows a device that it has approved: others of this computer's users
// have the same device id, and colleagues can read it. Another one for each service, and the same
// in all of this user's programs. Empty when keys.ini can't be read or written: then the sign-in
// waits for approval. Any thread.
std::string GetDeviceSecret(const std::string& server);
