// Lets long uploads outlast a log-out. That takes the service down 10 s later, as it ends the
// user's systemd with all that runs there; nor can he log in again before both have ended, and 2
// minutes later they are killed. But not while the user "lingers". So he does as long as uploads
// run, unless he has chosen to do so anyway. Without systemd nothing happens.
#pragma once

#include <atomic>
#include <chrono>
#include <string>

class UploadLinger {
 public:
  using Clock = std::chrono::steady_clock;

  // The parent's; it is never destroyed.
  static UploadLinger& Instance();
  // An upload that takes longer than `long_upload` makes the user linger, until there has been none
  // for `pause`. The ini file `notes` tells a later run of it.
  UploadLinger(std::string notes, std::chrono::milliseconds long_upload,
               std::chrono::milliseconds pause)
      : notes_(std::move(notes)), long_upload_(long_upload), pause_(pause) {}

  // An upload begins, moves or ends. Any thread; it does not wait.
  void NoteUpload();
  // At the service's start and end: takes back what we, or a run that has died, have set.
  void End();

 private:
  void Watch();
  bool HadUploadSince(Clock::time_point time) const { return latest_.load() >= time; }

  const std::string notes_;
  const std::chrono::milliseconds long_upload_, pause_;
  std::atomic<Clock::time_point> latest_ = {};
  std::atomic<bool> watches_ = false;
};
