#include "ui/shell/unopened_place.h"

#include <QPointer>

#include "ui/l10n/app_localizations.h"
#include "ui/log/ts_log.h"
#include "ui/shell/dialogs.h"

namespace ui {

Task<> tellPlaceUnlessOpened(Task<bool> opening, QString place, QString title, Dialogs& dialogs,
                             const AppLocalizations& texts) {
  const QPointer alive(&dialogs);
  Alert alert("unopenedPlace", title);  // The texts may be others by then.
  alert.withText(texts.unopenedPlaceBody())
      .withText(place)
      .withFilled("unopenedPlace.close", texts.commonClose());
  if (co_await opening) co_return;
  TsLog::w("app", "열지 못했다");
  if (alive) co_await alive->ask(alert);
}

}  // namespace ui
