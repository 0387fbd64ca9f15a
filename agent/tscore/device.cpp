// What the service is told about this computer.
#include "agent/tscore/request.h"
#include "common/crypto.h"
#include "common/passphrase.h"
#include "common/text.h"
#include "platform/system.h"
#include "platform/system_values.h"

namespace {

// A digest, so that the machine's own id never leaves it.
std::string ComputeDeviceID() {
  std::string machine = platform::MachineId();
  if (machine.empty()) machine = GetPassphrase("device").value_or("");
  if (machine.empty()) return {};
  std::string guid = AsciiUpper(HexEncode(Sha256(kProductWord + machine).substr(0, 16)));
  for (const size_t hyphen : {8, 13, 18, 23}) guid.insert(hyphen, "-");
  return guid;
}

}  // namespace

std::string TSCore::QueryDeviceID() {
  static const std::string id = ComputeDeviceID();
  return id;
}

std::string TSCore::GetHostName() { return platform::HostName(); }

std::string TSCore::GetOS() { return "macos"; }

std::string TSCore::GetOSVersion() { return platform::SystemVersion(); }

std::string TSCore::GetUpdateOS() {
  return platform::SysctlText("sysctl.proc_translated") == "1" ? "osx_arm64" : "osx_x86_64";
}
