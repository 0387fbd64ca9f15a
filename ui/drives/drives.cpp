#include "ui/drives/drives.h"

#include "ui/log/ts_log.h"
#include "ui/shell/shell.h"

namespace ui {

Drives::Drives(Needs given)
    : needs(std::move(given)),
      probes(DriveProbes::ofSystem(needs.clock)),
      dialogs(needs.shell.dialogs, needs.l10n),
      repository(needs.agent, [this] { return links.readToken(); }),
      edits(needs.agent, [this] { return links.readToken(); }),
      settling(needs.clock, probes),
      controller({needs.clock, needs.shell.signedIn, needs.gate, needs.service, repository, edits,
                  errors, recent, settling, probes, needs.desktop, links}),
      slowUnmounts(needs.clock, controller),
      refusedSignIns(controller, needs.service, needs.agent) {
  controller.tfaPrompt = [this](QString name) {
    return page ? dialogs.promptDriveTfaCode(name) : readyTask(QString());
  };
  controller.follow(this, [this] {
    const auto& list = controller.state().value;
    needs.shell.driveCount.set(list ? std::optional<int>(list->size()) : std::nullopt);
  });
}

Task<int> Drives::failedUploadsLostOnRemount(Drive drive) {
  const int failed = links.failedUploadsOn(
      drive.name, drive.mountPath.value_or(drive.configuredMountPath.value_or("")));
  if (failed == 0) co_return 0;
  const FskitStatusResult status = co_await probes.fskitStatus();
  co_return status.mountsThroughFskit() ? 0 : failed;  // There they outlive the mount.
}

Task<> Drives::runDisconnectFlow(QPointer<QObject> asker, Drive drive) {
  const QPointer alive(this);
  const int failed = co_await failedUploadsLostOnRemount(drive);
  if (!alive || !asker) co_return;
  if (failed > 0) {
    TsLog::m("ipc",
             QString("해제 확인: 실패 업로드 %1개가 남은 드라이브 id=").arg(failed) + drive.id);
  }
  if (!skipUnmountConfirm.state() || failed > 0) {
    const UnmountChoice choice = co_await dialogs.confirmUnmount(drive.name, failed);
    if (!alive || !asker || !choice.confirmed) co_return;
    if (choice.dontAskAgain) skipUnmountConfirm.set();
  }
  const std::optional<UnmountResult> result = co_await sendDisconnect(drive, false);
  if (!alive || !result || result->kind != UnmountResult::kNeedsForce) co_return;

  const FskitStatusResult status = co_await probes.fskitStatus();
  if (!alive || (!asker && !page)) co_return;
  const bool force = co_await dialogs.confirmForceUnmount(drive.name, status.mountsThroughFskit());
  if (alive && force) co_await sendDisconnect(drive, true);
}

// Nothing when there was no answer, which the controller has recorded.
Task<std::optional<UnmountResult>> Drives::sendDisconnect(Drive drive, bool force) {
  const QPointer alive(this);
  errors.clear(drive.id);
  std::optional<UnmountResult> result;
  try {
    result = co_await controller.disconnectDrive(drive, force);
  } catch (const std::exception&) {
  }
  if (!alive) co_return result;
  // A service that has died meanwhile took the volume with it.
  const std::optional<Drive> now = controller.find(drive.id);
  const bool is_off = !now || now->state == DriveState::disconnected;
  if (result && result->kind == UnmountResult::kFailed && !is_off) {
    MountFailure failure = MountFailure::backend(result->code, result->message);
    failure.ofUnmount = true;
    errors.record(drive.id, failure);
  }
  // Also after a plain unmount: a file that was still open has gone to the recovery folder.
  if (force || (result && result->kind == UnmountResult::kOk)) {
    links.recoveredUploadsRecheck.set(links.recoveredUploadsRecheck.state() + 1);
  }
  co_return result;
}

}  // namespace ui
