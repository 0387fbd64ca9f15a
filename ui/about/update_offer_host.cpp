#include "ui/about/update_offer_host.h"

#include "ui/about/update_dialog.h"
#include "ui/desktop/desktop.h"
#include "ui/l10n/localization_scope.h"
#include "ui/settings/agent_settings_controller.h"
#include "ui/shell/shell.h"
#include "ui/util/log_words.h"

namespace ui {
namespace {

QString describe(const UpdateOffer& offer) {
  return offer.latest + " 강제=" + boolText(offer.force) + " 베타=" + boolText(offer.beta);
}

const char* nameOf(UpdatePopoverChoice choice) {
  constexpr const char* kNames[] = {"primary", "skip", "later"};
  return kNames[static_cast<int>(choice)];
}

}  // namespace

UpdateOfferHost::UpdateOfferHost(Needs needs) : needs_(std::move(needs)) {
  Shell& shell = needs_.shell;
  shell.updatePill.pressed.watch(this, [this] { spawn(openPopover()); });
  for (const Value<bool>* sign : {&shell.windowVisible, &shell.windowActive}) {
    sign->watch(this, [this, sign] {
      if (sign->state()) retry();
    });
  }
  connect(&needs_.l10n, &LocalizationScope::changed, this, &UpdateOfferHost::syncPill);
  needs_.pending.follow(this, &UpdateOfferHost::syncPill);
  needs_.pending.watch(this, &UpdateOfferHost::retry);
  QMetaObject::invokeMethod(this, &UpdateOfferHost::retry, Qt::QueuedConnection);
}

UpdateOfferHost::~UpdateOfferHost() {
  needs_.shell.updatePill.hide();
  choice_.complete(UpdatePopoverChoice::later);
}

void UpdateOfferHost::syncPill() {
  UpdatePill& pill = needs_.shell.updatePill;
  const std::optional<UpdateOffer>& offer = needs_.pending.state();
  offer ? pill.show(needs_.l10n.texts().updatePillLabel(offer->latest)) : pill.hide();
}

void UpdateOfferHost::retry() {
  const std::optional<UpdateOffer> offer = needs_.pending.state();
  if (!offer) return logged_version_.reset();
  if (std::exchange(logged_version_, offer->latest) != offer->latest) {
    TsLog::m("ui", "업데이트 알약 표시: " + describe(*offer));
  }
  if (needs_.shell.windowVisible.state()) {
    if (offer->force) spawn(presentForced(*offer));
  } else if (!announced_.contains(offer->latest)) {
    announced_.insert(offer->latest);
    needs_.infoToast(needs_.l10n.texts().updateOfferToast(needs_.product, offer->latest));
    TsLog::m("ui", "업데이트 토스트 전송: " + offer->latest);
  }
}

Task<> UpdateOfferHost::openPopover() {
  if (popover_open_ || forced_dialog_open_ || !needs_.pending.state()) co_return;
  const UpdateOffer offer = *needs_.pending.state();
  if (offer.force) co_return co_await presentForced(offer);
  const QPointer alive(this);
  popover_open_ = true;
  const bool can_skip = co_await canSkip();
  if (!alive) co_return;

  TsLog::m("ui", "업데이트 팝오버 표시: " + offer.latest);
  choice_ = Completer<UpdatePopoverChoice>();
  setState(UpdatePopover{offer, can_skip});
  const UpdatePopoverChoice choice = co_await choice_.wait();
  if (!alive) co_return;
  TsLog::m("ui", QString("업데이트 팝오버 선택: ") + nameOf(choice));
  if (choice == UpdatePopoverChoice::primary) {
    spawn(startUpdateDownload(needs_.desktop, offer, needs_.shell.dialogs, needs_.l10n.texts()));
  } else if (choice == UpdatePopoverChoice::skip) {
    co_await saveSkip(offer.latest);
  }
  if (!alive) co_return;
  const std::optional<UpdateOffer> now = needs_.pending.state();
  if (choice == UpdatePopoverChoice::skip && now && now->latest == offer.latest) {
    needs_.pending.clear();
  }
  announced_.remove(offer.latest);
  popover_open_ = false;
}

void UpdateOfferHost::choose(UpdatePopoverChoice choice) {
  choice_.complete(choice);
  setState(std::nullopt);
}

void UpdateOfferHost::openReleaseNotes() const {
  if (!state()) return;
  spawn(ui::openReleaseNotes(needs_.desktop, state()->offer.releaseNoteUrl, needs_.shell.dialogs,
                             needs_.l10n.texts()));
}

Task<bool> UpdateOfferHost::canSkip() {
  try {
    co_await withTimeout(needs_.clock, std::chrono::seconds(5), needs_.settings.loaded());
    co_return true;
  } catch (...) {
    co_return false;
  }
}

Task<> UpdateOfferHost::saveSkip(QString version) {
  const QPointer settings(&needs_.settings);
  settings->edit([&](AgentSettings& record) { record.skipVersion = version; });
  co_await settings->flushNow();
  if (!settings || !settings->state().value) co_return;
  if (const std::exception_ptr error = settings->state().value->saveError) {
    TsLog::w("ui", "건너뛰기 저장 실패: " + version + " (" + errorTypeName(error) + ")");
  }
}

Task<> UpdateOfferHost::presentForced(UpdateOffer offer) {
  // The dialog outlasts the session, and with it an earlier host.
  if (forced_dialog_open_ || isUpdateDialogOpen(needs_.shell.dialogs)) co_return;
  const QPointer alive(this);
  forced_dialog_open_ = true;
  co_await needs_.guidanceClosed();
  if (!alive) co_return;
  TsLog::m("ui", "업데이트 대화상자 표시: " + describe(offer));
  const UpdateDialogChoice choice = co_await showUpdateOfferDialog(
      needs_.shell.dialogs, needs_.desktop, offer, needs_.product, needs_.l10n);
  TsLog::m("ui", QString("업데이트 대화상자 선택: ") +
                     (choice == UpdateDialogChoice::update ? "update" : "later"));
  if (alive) forced_dialog_open_ = false;
}

}  // namespace ui
