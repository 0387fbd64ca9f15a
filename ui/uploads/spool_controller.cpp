#include "ui/uploads/spool_controller.h"

namespace ui {

Task<> SpoolController::refresh(bool clearNotice) {
  if (clearNotice) update([](SpoolState& state) { state.notice.reset(); });
  read_again_ = true;
  if (reading_) return reading_->wait();
  const Completer<> read = reading_.emplace();
  spawn(completeWith(read, readUntilSettled()));
  return read.wait();
}

Task<> SpoolController::readUntilSettled() {
  const QPointer alive(this);
  while (std::exchange(read_again_, false)) {
    co_await readOnce();
    if (!alive) co_return;
  }
  reading_.reset();
}

Task<> SpoolController::readOnce() {
  const QPointer alive(this);
  if (cli_.available() && !fskit_confirmed_) {
    const bool confirmed = co_await uses_fskit_();
    if (!alive) co_return;
    fskit_confirmed_ = confirmed;
  }
  if (!cli_.available() || !fskit_confirmed_) {
    update([](SpoolState& state) {
      state.entries.clear();
      state.notice.reset();
    });
    co_return;
  }
  const SpoolListResult result = co_await cli_.list();
  if (!alive) co_return;
  update([&](SpoolState& state) {
    if (result.kind == SpoolListResult::Kind::failed) {
      state.notice = {SpoolNotice::Kind::listFailed, result.reason};
      return;
    }
    state.entries = result.entries;
    const bool had_failed = state.notice && state.notice->kind == SpoolNotice::Kind::listFailed;
    if (had_failed && result.kind == SpoolListResult::Kind::listed) state.notice.reset();
  });
}

Task<> SpoolController::act(SpoolAction action, SpoolEntry entry, QString folder) {
  const QString row = entry.rowId();
  if (state().busy.contains(row)) co_return;
  const QPointer alive(this);
  update([&](SpoolState& state) { state.busy.insert(row, action); });
  const SpoolActionResult result = co_await cli_.act(action, entry.uuid, folder);
  if (!alive) co_return;
  update([&](SpoolState& state) {
    using enum SpoolNotice::Kind;
    if (!result.ok) {
      state.notice = {actionFailed, result.text, action};
    } else if (action == SpoolAction::extract) {
      state.notice = {extracted, result.text.isEmpty() ? folder : result.text};
    } else if (action == SpoolAction::requeue) {
      state.notice = {requeued, entry.displayName()};
    } else {
      state.notice.reset();
    }
  });
  co_await refresh();
  if (alive) update([&](SpoolState& state) { state.busy.remove(row); });
}

}  // namespace ui
