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
// when it was first asked, or a trusted one. Else it counts as down. So does "localhost" while a
// stranger holds the port at one of its two addresses: who connects by name may end at either.
bool MaySendSecretsTo(const std::string& url);

// For who chooses the address himself, as common/http does: whether this one, to which the name in
// `url` or that of a proxy has led, is believed. This machine has others than those of "localhost".
bool MaySendSecretsTo(const sockaddr& address, const std::string& url);
