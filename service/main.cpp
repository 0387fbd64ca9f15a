// ts3svc, the mount service.
//
//   ts3svc                      the parent, as the launcher starts it
//   ts3svc -d                   the parent, in the foreground
//   ts3svc -c PIPE-ID NAME      the child that serves one drive; the parent starts it
#include <curl/curl.h>
#include <libxml/parser.h>
#include <sys/resource.h>
#include <syslog.h>

#include <algorithm>
#include <csignal>
#include <cstdlib>
#include <vector>

#include "common/text.h"
#include "platform/process.h"
#include "platform/system.h"
#include "service/child/child_main.h"
#include "service/parent/parent_main.h"

namespace {

constexpr rlim_t kOpenFileLimit = 10240;
constexpr int kExitStatus = 1;  // In every mode.

void ReportError(const std::string& message) { WriteEvent("ts3svc", LOG_ERR, message); }

void RaiseOpenFileLimit() {
  rlimit limit;
  if (getrlimit(RLIMIT_NOFILE, &limit) != 0) {
    return ReportError(string_format("error %d while getting rlimit", errno));
  }
  limit.rlim_cur = std::min(limit.rlim_max, kOpenFileLimit);
  if (setrlimit(RLIMIT_NOFILE, &limit) != 0) {
    ReportError(string_format("error %d while setting rlimit", errno));
  }
}

void ServiceMainProc(const std::vector<std::string>& arguments) {
  if (arguments.empty()) return StartParentAsDaemon();
  if (EqualsIgnoreCase(arguments[0], "-d")) return StartParent();
  if (!EqualsIgnoreCase(arguments[0], "-c")) return;
  if (arguments.size() < 3) return ReportError("fork child ts3svc error");
  StartChild(arguments[1], arguments[2]);
}

}  // namespace

int main(int argc, char** argv) {
  if (std::signal(SIGPIPE, SIG_IGN) == SIG_ERR) ReportError("could not ignore SIGPIPE");
  platform::KeepHeapCompact();
  xmlInitParser();
  curl_global_init(CURL_GLOBAL_ALL);
  RaiseOpenFileLimit();
  ServiceMainProc({argv + 1, argv + argc});
  // Threads that wait for a stuck drive or server may still run: leave them their static objects.
  std::quick_exit(kExitStatus);
}
