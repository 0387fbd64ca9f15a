#include "platform/workspace.h"

#include <cctype>
#include <future>
#include <system_error>
#include <thread>

#include "platform/child_process.h"
#include "platform/process.h"

namespace platform {
namespace {

std::string FileUri(const std::string& path) {
  std::string uri = "file://";
  for (const unsigned char c : path) {
    if (c < 128 && (isalnum(c) || c == '/' || c == '.')) {
      uri += static_cast<char>(c);
    } else {
      char escaped[4];
      snprintf(escaped, sizeof escaped, "%%%02X", c);
      uri += escaped;
    }
  }
  return uri;
}

}  // namespace

bool OpenWithDefaultProgram(const std::string& target, std::chrono::seconds time_to_fail) {
  const auto opener = ChildProcess::Start("xdg-open", {target});
  if (!opener) throw std::system_error(errno, std::generic_category(), "xdg-open");
  std::packaged_task<int()> reap([opener] { return opener->Reap(); });
  std::future<int> status = reap.get_future();
  std::thread(std::move(reap)).detach();
  return status.wait_for(time_to_fail) == std::future_status::timeout || status.get() == 0;
}

bool SelectInFileManager(const std::string& path) {
  return RunTool("dbus-send",
                 {"--session", "--print-reply", "--dest=org.freedesktop.FileManager1",
                  "/org/freedesktop/FileManager1", "org.freedesktop.FileManager1.ShowItems",
                  "array:string:" + FileUri(path), "string:"},
                 std::chrono::seconds(5))
             .status == 0;
}

}  // namespace platform
