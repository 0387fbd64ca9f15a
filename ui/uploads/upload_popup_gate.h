// Decides when the upload pop-up runs, which is a process of its own: once for each run of uploads,
// while the user wants it.
#pragma once

#include "ui/drives/fskit_status.h"
#include "ui/state/async_value.h"
#include "ui/state/state_holder.h"
#include "ui/state/task.h"
#include "ui/uploads/uploads_state.h"

namespace platform {
class ChildProcess;
}

namespace ui {

struct UploadPopupRows {
  UploadsState::Items rows;  // At most five.
  int hidden = 0;
};
UploadPopupRows uploadPopupRows(const UploadsState& state);

// Not under FSKit, where a second process of the application takes the extension down.
inline bool isUploadPopupAllowed(const FskitStatusResult& status) {
  return status.kind == FskitStatusResult::kMissing || status.effective == FskitEffective::fuse;
}

// Null when it did not start. Its end is collected.
std::shared_ptr<platform::ChildProcess> spawnUploadPopupProcess(const std::string& program);

class UploadPopupGate : public QObject {
 public:
  struct Needs {
    const StateHolder<UploadsState>& uploads;
    const StateHolder<AsyncValue<bool>>& showUploadProgress;
    std::function<void()> reloadSettings;
    std::function<Task<bool>()> allowedHere;
    std::function<std::shared_ptr<platform::ChildProcess>()> spawn;
  };
  explicit UploadPopupGate(Needs needs);
  ~UploadPopupGate() override;

  void onServiceRestarted();

 private:
  void onUploads();
  Task<> spawnPopup();
  void kill();
  std::optional<bool> wanted() const { return needs_.showUploadProgress.state().value; }

  const Needs needs_;
  std::shared_ptr<platform::ChildProcess> popup_;
  int kills_ = 0;  // One that comes while a start is being prepared holds for that too.
  bool shown_this_run_ = false;
  bool reload_asked_ = false;
};

}  // namespace ui
