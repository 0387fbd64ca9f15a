// Facts about the machine and its user.
#pragma once

#include <sys/types.h>

#include <string>
#include <vector>

namespace platform {

// From the user database, for the real user id; empty when it has no entry.
std::string UserName();
std::string UserHome();
std::string UserName(uid_t user);
std::vector<gid_t> GroupsOf(uid_t user);

// The certificate authorities that the system trusts, in one PEM file.
const char* CertificateFile();

std::string HostName();
// The version of macOS that the machine passes for (system_values.h), else the kernel's release.
std::string SystemVersion();

// A text that no other machine has: the value "kern.uuid", else the system's own; or empty.
std::string MachineId();

// A text that changes with every start of the machine; empty when unknown.
std::string BootId();

// The system's words for an errno.
std::string ErrorText(int error);
// The words of macOS for two that Linux lacks.
inline constexpr char kNeedAuthenticatorText[] = "Need authenticator";
inline constexpr char kAuthenticationErrorText[] = "Authentication error";

}  // namespace platform

// Writes "<source> : <message>" to the system log: for failures before a logger exists.
void WriteEvent(const std::string& source, int priority, const std::string& message);
