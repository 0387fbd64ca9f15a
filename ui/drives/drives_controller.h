// The account's drives as the screens see them: the agent's list, overlaid with what only this
// process knows (its own commands in flight, measured space, mounts that the agent has lost).
//
// drives_controller.cpp  the list and the session
// drives_mounting.cpp    mounting and unmounting
// drives_checks.cpp      the list against the file system, and the space
// drives_commands.cpp    deleting, duplicating and publishing
#pragma once

#include <map>
#include <memory>
#include <vector>

#include "ui/drives/drive_edit_repository.h"
#include "ui/drives/mount_errors.h"
#include "ui/drives/mount_probes.h"
#include "ui/state/async_value.h"

namespace ui {

class FsChannel;
class FskitInstallSettling;
class RecentDrives;
struct BootstrapState;
struct Desktop;
struct DrivesLinks;

using DriveList = std::vector<Drive>;

// The first of "Work", "Work(1)", "Work(2)" ... that is free.
QString copiedDriveName(const QString& name, const QStringList& existingNames);

// Whether a duplicate of such a drive comes without the sign-in, which two can't share.
bool copySignsInAnew(const QString& type);

class DrivesController : public StateHolder<AsyncValue<DriveList>> {
 public:
  struct Needs {
    Clock& clock;
    const StateHolder<bool>& signedIn;
    const StateHolder<BootstrapState>& gate;
    FsChannel& service;
    DrivesRepository& repository;
    const DriveEditRepository& edits;
    MountErrors& errors;
    RecentDrives& recent;
    FskitInstallSettling& settling;
    const DriveProbes& probes;
    const Desktop& desktop;
    const DrivesLinks& links;
  };

  // It is at work while somebody is signed in and the gate is ready. At other times, the commands
  // below do nothing, and those under way end quietly.
  explicit DrivesController(Needs needs);
  ~DrivesController() override;

  std::optional<Drive> find(const QString& id) const;
  // The list, once there is one. Throws when its first reading fails or nobody is signed in.
  Task<DriveList> whenLoaded();

  Task<> refresh();  // Never throws.
  Task<bool> logout();
  // The agent no longer knows the account: back to the sign-in.
  Task<> clearSession(bool userInitiated = false);
  void adoptNewDriveId(const QString& oldId, const QString& newId);

  // These two record what fails, but for the unmount's own result, and pass on the channel's
  // errors.
  Task<MountResult> connectDrive(Drive drive, bool underOtherName = false,
                                 std::optional<JsonObject> credentials = std::nullopt,
                                 std::optional<QString> passphrase = std::nullopt);
  Task<UnmountResult> disconnectDrive(Drive drive, bool force);
  // By the latter; the agent unmounts drives of its own accord, too.
  bool isUnmounting(const QString& id) const;
  std::optional<QString> otherNameMountTargetOf(const Drive& drive) const;
  // Whether the agent lists a drive at `path`. Two drives can have one name, and so one target:
  // the server doesn't know this device's own, and a team's are named by somebody else.
  bool isListedMountPath(const QString& path) const;

  Task<> refreshUsage(Drive drive);

  // One at a time for each drive. The outcome shows in the list and the failure records.
  Task<> deleteDrive(Drive drive);
  Task<> duplicateDrive(Drive drive, QString newName);
  Task<> setPublished(Drive drive, bool publish);
  bool isBusy(const QString& id) const;

  // Asks for a storage's two-factor code; empty when there is none.
  std::function<Task<QString>(QString driveName)> tfaPrompt = [](QString) {
    return readyTask(QString());
  };

 private:
  struct PushedReason {
    int code;
    FskitMountFailureReason reason;
  };

  // A mount or unmount under way. The drive's id may change meanwhile.
  struct Operation {
    Drive drive;
    DriveState state;
  };
  using OperationPointer = std::shared_ptr<Operation>;

  // All that belongs to one account and one pair of channels. A flow goes on while its run lives.
  struct Run : QObject {
    DriveList serverDrives;
    std::map<QString, OperationPointer> operations;
    std::map<QString, PushedReason> pushedReasons;
    std::map<QString, Completer<>> reasonWaiters;
    std::map<QString, DriveUsage> usages;
    std::map<QString, QString> orphanMounts;
    std::map<QString, int> usageSettleTokens;
    QSet<QString> busyIds;
    Timer refetchTimer;
    int orphanScanGeneration = 0;
    int usageSettleCounter = 0;
    int readsBegun = 0;
    int newestReadEnded = 0;
    bool signingOut = false;  // By the user's wish.
    bool foundSignedOut = false;
  };
  using RunPointer = QPointer<Run>;

  struct Attempt {
    MountResult result;
    bool exhausted = false;
    std::optional<FskitMountFailureReason> reason;
  };

  // The log lines of a command that fails.
  struct CommandWords {
    const char* sessionOver;
    const char* notSent;
  };

  void followSession();
  void beginRun();
  Task<> read(bool first);
  void adopt(DriveList drives, bool still_loading);
  DriveList mergedList() const;
  void publish();
  void scheduleRefetch();
  void onMountEvent(const JsonObject& event, const char* line);
  Task<> onForcedLogout();
  void endRun();
  Task<> mountAtStart();
  std::optional<Drive> serverDrive(const QString& id) const;
  QStringList namesBeside(const Drive& drive) const;

  OperationPointer begin(const Drive& drive, DriveState state);
  void end(const OperationPointer& operation);
  Task<Attempt> tryMount(OperationPointer mount, bool underOtherName, MountRequest request);
  Task<Attempt> connectUnderOtherName(OperationPointer mount, MountRequest request);
  Task<> afterAttempt(OperationPointer mount, Attempt attempt);
  std::optional<FskitMountFailureReason> heldReason(const QString& id, int code) const;
  Task<> awaitPushedReason(OperationPointer mount);
  void recordConnectedPush(const JsonObject& event);
  void holdPushedFailureReason(const QString& id, PushedReason pushed);
  Task<> openAfterMount(QString id);
  Task<UnmountResult> unmountOrphan(QString id, QString path, UnmountResult agents_result);

  Task<> scanOrphanMounts();
  void forgetSettledUnmounts();
  Task<> verifyServerMount(Drive drive);
  Task<> verifyMounted(Drive drive);
  Task<> settleUsageAfterMount(QString id);
  void dropUsage(const QString& id);

  Task<> runCommand(QString id, CommandWords words, std::function<Task<>()> steps);
  Task<> deleteSteps(Drive drive);
  Task<> duplicateSteps(Drive drive, QString newName);
  Task<> publishSteps(QString id, bool publish);
  void recordCommandFailure(const QString& id, const QString& command, int code);

  const Needs needs_;
  std::unique_ptr<Run> run_;
  bool mount_at_start_sent_ = false;
};

}  // namespace ui
