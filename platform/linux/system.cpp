#include "platform/system.h"

#include <pwd.h>
#include <sys/utsname.h>
#include <syslog.h>
#include <unistd.h>

#include <fstream>
#include <system_error>

#include "platform/system_values.h"

namespace platform {
namespace {

std::string UserField(char* passwd::*field, uid_t user = getuid()) {
  passwd entry, *found = nullptr;
  char texts[16384];
  getpwuid_r(user, &entry, texts, sizeof texts, &found);
  return found && entry.*field ? entry.*field : "";
}

}  // namespace

std::string UserName() { return UserField(&passwd::pw_name); }
std::string UserHome() { return UserField(&passwd::pw_dir); }
std::string UserName(uid_t user) { return UserField(&passwd::pw_name, user); }

const char* CertificateFile() { return "/etc/ssl/certs/ca-certificates.crt"; }

std::string HostName() {
  utsname names;
  return uname(&names) == 0 ? names.nodename : "";
}

std::string SystemVersion() {
  const std::string version = SysctlText("kern.osproductversion");
  utsname names;
  return version.empty() && uname(&names) == 0 ? names.release : version;
}

std::string MachineId() {
  std::string id = SysctlText("kern.uuid");
  if (id.empty()) std::ifstream("/etc/machine-id") >> id;
  return id;
}

std::string BootId() {
  std::string id;
  std::ifstream("/proc/sys/kernel/random/boot_id") >> id;
  return id;
}

std::string ErrorText(int error) { return std::generic_category().message(error); }

}  // namespace platform

void WriteEvent(const std::string& source, int priority, const std::string& message) {
  syslog(priority, "%s", (source + " : " + message).c_str());
}
