// Where the account, push, sign-in, lock and version services answer, unless a process's own
// settings say otherwise. Every call reads the [SERVER] section of server.ini anew. Any thread.
#pragma once

#include <string>

std::string GetServerIniPath();

// The embedded server's port: PORT, else one that differs from user to user.
int GetServerPort(const std::string& ini_path = GetServerIniPath());

// Whether URL is empty.
bool UsesEmbeddedServer();

// URL, else the embedded server's address. Without a last "/".
std::string GetServerUrl();

// The same server with the scheme ws or wss, and with a last "/".
std::string GetPushUrl();
std::string PushUrlOf(const std::string& server_url);
