// The service's own files in the user's settings folder: ts3svc.ini and log.ini.
#pragma once

#include <string>

// The path of ts3svc.ini; empty when the product's name or the home folder is unknown.
std::string GetINIFilePath();

// One value of that file, read anew at each call.
std::string ReadServiceSetting(const char* section, const char* key, const char* fallback = "");

// [API] URL, [AUTH] URL and [PUSH] URL; where one is empty, the server of common/servers.h.
std::string GetApiServer();
std::string GetSignInBroker();
std::string GetLockPushServer();

// Opens the parent's log.
void InitLog();

// Changes this process's level and remembers the name for later starts. False, with nothing
// changed, for a name with a line break.
bool SetLogLevel(const std::string& level_name);
