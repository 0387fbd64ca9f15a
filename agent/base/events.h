// What the agent tells the interfaces. Any thread; none of these waits for a listener.
#pragma once

#include <string>

#include "common/json_object.h"

namespace agent {

void PublishSignIn(const std::string& token);

// A live mount has been adopted, or one that the agent held has vanished.
void PublishAdopted(const std::string& name, const std::string& path, const char* reason);
void PublishVanished(const std::string& path, const char* reason);

// A drive has changed, and no message of the server tells of it.
void PublishDriveChanged(const std::string& token, const std::string& id, const std::string& guid,
                         const JsonObject& record);

// A message of the push service, once it has been handled.
void PublishPushMessage(const std::string& token, const JsonObject& message);

}  // namespace agent
