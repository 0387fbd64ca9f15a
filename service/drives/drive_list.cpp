#include "service/drives/drive_list.h"

#include <algorithm>

#include "common/background.h"
#include "common/guarded.h"
#include "common/path.h"
#include "platform/unicode.h"

namespace {

SessionPtr AfterRunningOperation(SessionPtr session) {
  if (session) const std::lock_guard wait(session->GetLock());
  return session;
}

}  // namespace

DriveList& DriveList::Instance() {
  static auto* const instance = new DriveList;
  return *instance;
}

Sessions DriveList::Add(SessionPtr session) {
  const std::lock_guard lock(mutex_);
  Sessions older = sessions_;
  sessions_.push_back(std::move(session));
  return older;
}

void DriveList::Remove(const DriveSession& session) {
  // A session that ends with this does so outside the lock.
  const auto keep_alive = session.shared_from_this();
  const std::lock_guard lock(mutex_);
  std::erase(sessions_, keep_alive);
}

Sessions DriveList::All() const {
  const std::lock_guard lock(mutex_);
  return sessions_;
}

Sessions DriveList::Select(const std::function<bool(DriveSession&)>& wanted) const {
  Sessions selected = All();
  std::erase_if(selected, [&](const SessionPtr& session) { return !wanted(*session); });
  return selected;
}

SessionPtr DriveList::FindMountedDrive(const std::string& path) const {
  const std::string wanted = unicodeNFC(path);
  SessionPtr found;
  size_t found_length = 0;
  for (const SessionPtr& session : Select(&DriveSession::IsMounted)) {
    const std::string root = unicodeNFC(session->GetMountedPath());
    if (root.empty() || root.size() < found_length || !PathBelow(root, wanted)) continue;
    found = session;
    found_length = root.size();
  }
  return AfterRunningOperation(found);
}

SessionPtr DriveList::FindMountedDrive(int drive_id) const {
  const Sessions found = Select([&](DriveSession& session) {
    return session.IsMounted() && session.GetDriveID() == drive_id;
  });
  return found.empty() ? nullptr : AfterRunningOperation(found.front());
}

size_t UnmountInParallel(const Sessions& sessions, bool force, bool all, Deadline deadline) {
  std::vector<std::future<bool>> unmounts;
  for (const SessionPtr& session : sessions) {
    unmounts.push_back(RunInBackground(
        [=] { return RunGuarded(kLogService, "Unmount", [&] { session->Unmount(force, all); }); }));
  }
  size_t finished = 0;
  for (auto& unmount : unmounts) finished += AwaitResult(std::move(unmount), deadline).has_value();
  return finished;
}
