#include "platform/system.h"

#include <grp.h>
#include <pwd.h>
#include <sys/utsname.h>
#include <syslog.h>
#include <unistd.h>

#include <fstream>
#include <system_error>

#include "platform/system_values.h"

namespace platform {
namespace {

struct UserEntry {
  explicit UserEntry(uid_t user) { getpwuid_r(user, &entry, texts, sizeof texts, &found); }
  std::string Text(char* passwd::*field) const { return found && entry.*field ? entry.*field : ""; }

  passwd entry, *found = nullptr;
  char texts[16384];
};

}  // namespace

std::string UserName() { return UserName(getuid()); }
std::string UserHome() { return UserEntry(getuid()).Text(&passwd::pw_dir); }
std::string UserName(uid_t user) { return UserEntry(user).Text(&passwd::pw_name); }

std::vector<gid_t> GroupsOf(uid_t user) {
  const UserEntry him(user);
  if (!him.found) return {};
  std::vector<gid_t> groups(64);
  int count = static_cast<int>(groups.size());
  while (getgrouplist(him.entry.pw_name, him.entry.pw_gid, groups.data(), &count) < 0)
    groups.resize(count);
  groups.resize(count);
  return groups;
}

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
