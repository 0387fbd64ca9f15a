#include "ui/shell/mobile_app_notice.h"

#include "ui/l10n/app_localizations.h"
#include "ui/log/ts_log.h"
#include "ui/prefs/ui_prefs.h"
#include "ui/shell/dialogs.h"

namespace ui {
namespace {

constexpr char kShownKey[] = "ui.mobileAppNoticeShown";
constexpr char kOpenButton[] = "mobileAppNoticeOpen";

}  // namespace

Task<std::optional<MobileAppNoticeChoice>> showMobileAppNoticeDialog(
    Dialogs& dialogs, const AppLocalizations& texts) {
  Alert alert("mobileAppNoticeDialog", texts.mobileAppNoticeTitle());
  alert.withText(texts.mobileAppNoticeBody())
      .withButton("mobileAppNoticeDontShow", texts.mobileAppNoticeDontShowAgain())
      .withFilled(kOpenButton, texts.mobileAppNoticeOpen());
  const AlertAnswer answer = co_await dialogs.ask(alert);
  std::optional<MobileAppNoticeChoice> choice;
  if (!answer.button.isEmpty()) {
    choice = answer.button == kOpenButton ? MobileAppNoticeChoice::open
                                          : MobileAppNoticeChoice::dontShowAgain;
  }
  co_return choice;
}

Task<> runMobileAppNotice(MobileAppNotice notice) {
  if (notice.webSite.isEmpty() || readUiPref(kShownKey)) co_return;
  try {
    co_await notice.waitUntilVisible();
    if (!notice.pageIsShown()) co_return;
    writeUiPref(kShownKey, "1");
    TsLog::m("ui", "Tessara Mobile 안내: 띄웠다");
    const auto choice = co_await notice.showDialog();
    if (choice == MobileAppNoticeChoice::open) {
      TsLog::m("ui", "Tessara Mobile 안내: 앱 보기를 눌렀다");
      co_await notice.openAddress(notice.webSite + "/download/#mobile");
    } else {
      TsLog::m("ui", choice ? "Tessara Mobile 안내: 다시 보지 않기를 눌렀다"
                            : "Tessara Mobile 안내: 닫았다");
    }
  } catch (...) {
    TsLog::w("ui", "Tessara Mobile 안내가 실패했다", std::current_exception());
  }
}

}  // namespace ui
