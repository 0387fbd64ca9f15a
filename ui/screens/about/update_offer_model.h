// The popover under the update pill. It owns the host, which so lives as long as the shell.
#pragma once

#include "ui/about/update_offer_host.h"
#include "ui/state/view.h"

namespace ui {

struct UpdatePopoverView {
  Q_GADGET

 public:
  TS_FIELD(bool, open)
  TS_FIELD(QString, version)
  TS_FIELD(bool, beta)
  TS_FIELD(bool, canSkip)
  TS_FIELD(bool, hasNotes)
};

class UpdateOfferModel : public QObject {
  Q_OBJECT
  Q_PROPERTY(ui::UpdatePopoverView popover READ popover NOTIFY changed)

 public:
  explicit UpdateOfferModel(UpdateOfferHost::Needs needs);

  UpdatePopoverView popover() const;

  Q_INVOKABLE void download() { host_.choose(UpdatePopoverChoice::primary); }
  Q_INVOKABLE void skip() { host_.choose(UpdatePopoverChoice::skip); }
  Q_INVOKABLE void later() { host_.choose(UpdatePopoverChoice::later); }
  Q_INVOKABLE void openNotes() const { host_.openReleaseNotes(); }

 signals:
  void changed();

 private:
  UpdateOfferHost host_;
};

}  // namespace ui

Q_DECLARE_METATYPE(ui::UpdatePopoverView)
