#include "service/drives/upload_linger.h"

#include <unistd.h>

#include "common/guarded.h"
#include "common/log.h"
#include "common/process_waiter.h"
#include "platform/process.h"
#include "platform/profile.h"
#include "service/settings.h"

namespace {

using namespace std::chrono_literals;

platform::ToolResult Loginctl(std::vector<std::string> args) {
  return platform::RunTool("loginctl", args, 2s);
}

std::string User() { return std::to_string(getuid()); }

}  // namespace

UploadLinger& UploadLinger::Instance() {
  // An upload that fails is tried again after 30 s at most.
  static auto* const instance = new UploadLinger(GetINIFilePath(), 4s, 40s);
  return *instance;
}

void UploadLinger::NoteUpload() {
  latest_ = Clock::now();
  if (watches_.exchange(true)) return;
  RunDetached(kLogService, "UploadLinger", [this] {
    Watch();
    watches_ = false;
  });
}

void UploadLinger::Watch() {
  const ProcessWaiter& service = ProcessWaiter::GetInstance();
  if (service.WaitFor(long_upload_) || !HadUploadSince(Clock::now() - long_upload_ / 2)) return;
  // What the user has chosen himself is left alone.
  if (Loginctl({"show-user", User(), "--property=Linger"}).output.starts_with("Linger=no") &&
      WritePrivateProfileString("LOGOUT", "LINGERS", "1", notes_)) {
    const int status = Loginctl({"enable-linger", User()}).status;
    TS_LOG(MESSAGE, kLogService, "Uploads will outlast a log-out: loginctl answers %d", status);
  }
  while (HadUploadSince(Clock::now() - pause_)) {
    if (service.WaitFor(pause_ / 10)) return;
  }
  End();
}

void UploadLinger::End() {
  if (!ReadProfileValue("LOGOUT", "LINGERS", notes_)) return;
  const int status = Loginctl({"disable-linger", User()}).status;
  TS_LOG(MESSAGE, kLogService, "A log-out ends the service again: loginctl answers %d", status);
  if (status == 0) {
    static_cast<void>(
        RemoveProfileValue("LOGOUT", "LINGERS", notes_, Durability::kSurvivesProcess));
  }
}
