#include "ui/uploads/recovered_uploads_host.h"

#include "ui/l10n/localization_scope.h"
#include "ui/log/ts_log.h"
#include "ui/state/worker.h"
#include "ui/uploads/upload_dialogs.h"

namespace ui {
namespace {

Alert alertFor(const AppLocalizations& texts, const RecoveredUploads& found) {
  Alert alert("recoveredUploads.dialog", texts.recoveredUploadsTitle());
  if (found.kept) alert.withText(texts.recoveredUploadsBody(found.kept));
  if (found.notKept) alert.withText(texts.recoveredUploadsNotKept(found.notKept));
  if (found.damaged) alert.withText(texts.recoveredUploadsDamaged(found.damaged));
  if (found.serverCut) alert.withText(texts.recoveredUploadsServerCut(found.serverCut));
  return alert.withButton("recoveredUploads.close", texts.commonClose())
      .withFilled("recoveredUploads.open", texts.recoveredUploadsOpen());
}

}  // namespace

RecoveredUploadsHost::RecoveredUploadsHost(Needs needs) : needs_(std::move(needs)) {
  needs_.windowActive.watch(this, [this] {
    if (needs_.windowActive.state()) check();
  });
  connect(&watcher_, &QFileSystemWatcher::directoryChanged, this, &RecoveredUploadsHost::check);
  connect(&watcher_, &QFileSystemWatcher::fileChanged, this, &RecoveredUploadsHost::check);
  needs_.recheck.follow(this, &RecoveredUploadsHost::check);
}

// What has changed in a place before it was watched is found by another look.
void RecoveredUploadsHost::watch(const QStringList& places) {
  const QStringList before = watcher_.directories() + watcher_.files();
  for (const QString& place : before) {
    if (!places.contains(place)) watcher_.removePath(place);
  }
  for (const QString& place : places) {
    if (!before.contains(place)) again_ |= watcher_.addPath(place);
  }
}

void RecoveredUploadsHost::check() {
  if (needs_.root.isEmpty()) return;
  again_ = true;
  if (!std::exchange(running_, true)) spawn(checkUntilSettled());
}

Task<> RecoveredUploadsHost::checkUntilSettled() {
  const QPointer alive(this);
  while (std::exchange(again_, false)) {
    try {
      co_await checkOnce();
    } catch (...) {
      TsLog::w("app", "보관 폴더를 읽지 못했다", std::current_exception());
    }
    if (!alive) co_return;
  }
  running_ = false;
}

Task<> RecoveredUploadsHost::checkOnce() {
  const QPointer alive(this);
  if (std::exchange(told_was_read_, false)) {
    auto mark = [told = told_] { markRecoveredUploadsSeen(told); };
    co_await runOnWorker(std::move(mark));
    if (!alive) co_return;
  }
  auto list = [root = needs_.root] { return recoveredUploadsPlaces(root); };
  const QStringList places = co_await runOnWorker(std::move(list));
  if (!alive) co_return;
  watch(places);
  auto find = [root = needs_.root] { return listRecoveredUploads(root); };
  const QHash<QString, QString> copies = co_await runOnWorker(std::move(find));
  if (!alive) co_return;
  auto scan = [root = needs_.root] { return scanRecoveredUploads(root); };
  const std::optional<RecoveredUploads> found = co_await runOnWorker(std::move(scan));
  if (!alive || again_) co_return;  // A drive keeps more at this moment: one dialog for all.
  if (!needs_.signedIn.state()) co_return;
  needs_.showKept(copies);
  if (found) tell(*found);
}

void RecoveredUploadsHost::tell(const RecoveredUploads& found) {
  if (found == told_) return;  // Also where the folder could not be marked.
  told_ = found;
  const Alert alert = alertFor(needs_.l10n.texts(), found);
  if (dialog_) return dialog_->setAlert(alert);
  TsLog::m("app", QString("보관 폴더: kept=%1 not_kept=%2 damaged=%3 server_cut=%4 batches=%5")
                      .arg(found.kept)
                      .arg(found.notKept)
                      .arg(found.damaged)
                      .arg(found.serverCut)
                      .arg(found.batches.size()));
  dialog_ = std::make_shared<AlertModel>(alert);
  spawn(awaitAnswer());
}

Task<> RecoveredUploadsHost::awaitAnswer() {
  const QPointer alive(this);
  const AlertAnswer answer = co_await needs_.dialogs.ask(dialog_);
  if (!alive) co_return;
  dialog_.reset();
  // At a sign-out the dialog goes unread, so the next sign-in tells again. This object
  // goes too, but only after the dialog has answered.
  if (!needs_.signedIn.state()) co_return;
  told_was_read_ = true;
  check();
  if (answer.button == "recoveredUploads.open")
    co_await openRecoveredFolder(needs_.desktop, needs_.dialogs, needs_.l10n.texts(), needs_.root);
}

}  // namespace ui
