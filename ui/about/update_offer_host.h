// Brings the pending update before the user: the pill, its popover, the dialog of a required
// update, and a notice of the tray while the window is hidden. Lives while somebody is signed in.
#pragma once

#include <QSet>

#include "ui/about/update_scheduler.h"

namespace ui {

class AgentSettingsController;
class LocalizationScope;
struct Desktop;
struct Shell;

enum class UpdatePopoverChoice { primary, skip, later };

struct UpdatePopover {
  bool operator==(const UpdatePopover&) const = default;

  UpdateOffer offer;
  bool canSkip = false;
};

// Its state is the popover, while that is open.
class UpdateOfferHost : public StateHolder<std::optional<UpdatePopover>> {
 public:
  struct Needs {
    Clock& clock;
    Shell& shell;
    const LocalizationScope& l10n;
    const Desktop& desktop;
    QString product;
    PendingUpdateOffer& pending;
    AgentSettingsController& settings;
    std::function<Task<>()> guidanceClosed;  // The dialog about FSKit goes first.
    std::function<void(const QString& text)> infoToast;
  };

  explicit UpdateOfferHost(Needs needs);
  ~UpdateOfferHost() override;

  // What the open popover offers. Only a choice closes it.
  void choose(UpdatePopoverChoice choice);
  void openReleaseNotes() const;

 private:
  void syncPill();
  void retry();
  Task<> openPopover();
  Task<bool> canSkip();
  Task<> saveSkip(QString version);
  Task<> presentForced(UpdateOffer offer);

  const Needs needs_;
  std::optional<QString> logged_version_;
  QSet<QString> announced_;
  bool forced_dialog_open_ = false;
  bool popover_open_ = false;
  Completer<UpdatePopoverChoice> choice_;
};

}  // namespace ui
