#include "ui/about/update_offer_host.h"

#include "ui/about/update_dialog.h"
#include "ui/desktop/desktop.h"
#include "ui/l10n/localization_scope.h"
#include "ui/settings/agent_settings_controller.h"
#include "ui/shell/shell.h"
#include "ui/util/log_words.h"

namespace ui {
namespace {

QString Describe(const UpdateOffer& offer) {
  return offer.latest + " 강제=" + boolText(offer.force) + " 베타=" + boolText(offer.beta);
}

const char* NameOf(UpdatePopoverChoice choice) {
  constexpr const char* kNames[] = {"primary", "skip", "later"};
  return kNames[static_cast<int>(choice)];
}

}  // namespace

UpdateOfferHost::UpdateOfferHost(Needs needs) : needs_(std::move(needs)) {
  Shell& shell = needs_.shell;
  shell.update_pill.pressed.Watch(this, [this] { Spawn(OpenPopover()); });
  for (const Value<bool>* sign : {&shell.window_visible, &shell.window_active}) {
    sign->Watch(this, [this, sign] {
      if (sign->state()) Retry();
    });
  }
  connect(&needs_.l10n, &LocalizationScope::changed, this, &UpdateOfferHost::SyncPill);
  needs_.pending.Follow(this, &UpdateOfferHost::SyncPill);
  needs_.pending.Watch(this, &UpdateOfferHost::Retry);
  QMetaObject::invokeMethod(this, &UpdateOfferHost::Retry, Qt::QueuedConnection);
}

UpdateOfferHost::~UpdateOfferHost() {
  needs_.shell.update_pill.hide();
  choice_.Complete(UpdatePopoverChoice::later);
}

void UpdateOfferHost::SyncPill() {
  UpdatePill& pill = needs_.shell.update_pill;
  const std::optional<UpdateOffer>& offer = needs_.pending.state();
  offer ? pill.show(needs_.l10n.texts().updatePillLabel(offer->latest)) : pill.hide();
}

void UpdateOfferHost::Retry() {
  const std::optional<UpdateOffer> offer = needs_.pending.state();
  if (!offer) return logged_version_.reset();
  if (std::exchange(logged_version_, offer->latest) != offer->latest) {
    TsLog::m("ui", "업데이트 알약 표시: " + Describe(*offer));
  }
  if (needs_.shell.window_visible.state()) {
    if (offer->force) Spawn(PresentForced(*offer));
  } else if (!announced_.contains(offer->latest)) {
    announced_.insert(offer->latest);
    needs_.info_toast(needs_.l10n.texts().updateOfferToast(needs_.product, offer->latest));
    TsLog::m("ui", "업데이트 토스트 전송: " + offer->latest);
  }
}

Task<> UpdateOfferHost::OpenPopover() {
  if (popover_open_ || forced_dialog_open_ || !needs_.pending.state()) co_return;
  const UpdateOffer offer = *needs_.pending.state();
  if (offer.force) co_return co_await PresentForced(offer);
  const QPointer alive(this);
  popover_open_ = true;
  const bool can_skip = co_await CanSkip();
  if (!alive) co_return;

  TsLog::m("ui", "업데이트 팝오버 표시: " + offer.latest);
  choice_ = Completer<UpdatePopoverChoice>();
  SetState(UpdatePopover{offer, can_skip});
  const UpdatePopoverChoice choice = co_await choice_.Wait();
  if (!alive) co_return;
  TsLog::m("ui", QString("업데이트 팝오버 선택: ") + NameOf(choice));
  if (choice == UpdatePopoverChoice::primary) {
    Spawn(startUpdateDownload(needs_.desktop, offer, needs_.shell.dialogs, needs_.l10n.texts()));
  } else if (choice == UpdatePopoverChoice::skip) {
    co_await SaveSkip(offer.latest);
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
  choice_.Complete(choice);
  SetState(std::nullopt);
}

void UpdateOfferHost::openReleaseNotes() const {
  if (!state()) return;
  Spawn(ui::openReleaseNotes(needs_.desktop, state()->offer.releaseNoteUrl, needs_.shell.dialogs,
                             needs_.l10n.texts()));
}

Task<bool> UpdateOfferHost::CanSkip() {
  try {
    co_await WithTimeout(needs_.clock, std::chrono::seconds(5), needs_.settings.loaded());
    co_return true;
  } catch (...) {
    co_return false;
  }
}

Task<> UpdateOfferHost::SaveSkip(QString version) {
  const QPointer settings(&needs_.settings);
  settings->edit([&](AgentSettings& record) { record.skipVersion = version; });
  co_await settings->flushNow();
  if (!settings || !settings->state().value) co_return;
  if (const std::exception_ptr error = settings->state().value->saveError) {
    TsLog::w("ui", "건너뛰기 저장 실패: " + version + " (" + errorTypeName(error) + ")");
  }
}

Task<> UpdateOfferHost::PresentForced(UpdateOffer offer) {
  // The dialog outlasts the session, and with it an earlier host.
  if (forced_dialog_open_ || isUpdateDialogOpen(needs_.shell.dialogs)) co_return;
  const QPointer alive(this);
  forced_dialog_open_ = true;
  co_await needs_.guidance_closed();
  if (!alive) co_return;
  TsLog::m("ui", "업데이트 대화상자 표시: " + Describe(offer));
  const UpdateDialogChoice choice = co_await showUpdateOfferDialog(
      needs_.shell.dialogs, needs_.desktop, offer, needs_.product, needs_.l10n);
  TsLog::m("ui", QString("업데이트 대화상자 선택: ") +
                     (choice == UpdateDialogChoice::update ? "update" : "later"));
  if (alive) forced_dialog_open_ = false;
}

}  // namespace ui
