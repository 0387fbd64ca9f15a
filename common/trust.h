// Every user of this machine can open a loopback port. Whom a program believes there. Any thread.
#pragma once

#include <sys/socket.h>
#include <sys/types.h>

#include <optional>
#include <string>

// Whether a process of this user may use the control protocol of this process, or serve it.
bool IsTrustedUser(std::optional<uid_t> uid);

// Whether the address names this machine. Such a server is never reached through a proxy.
bool IsLoopbackUrl(const std::string& url);

// Ask it before a token or a password goes to a server. One on this machine may have no
// certificate, and anybody can take its port while it is down. So the embedded one is believed
// while a trusted user holds the port, and any other, such as a storage, while it is he who did
// when it was first asked, or a trusted one. Else it counts as down.
bool MaySendSecretsTo(const std::string& url);

// The same for where a server's or a proxy's name has led: this machine has other addresses, too.
bool MaySendSecretsTo(const sockaddr& address);
