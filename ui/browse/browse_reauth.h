#pragma once

#include <QHash>

#include "common/json_object.h"
#include "ui/browse/browse_errors.h"
#include "ui/drives/drive.h"
#include "ui/state/clock.h"
#include "ui/state/state_holder.h"

namespace ui {

class Browser;
class Dialogs;
class LocalizationScope;
class Notices;

// The ways to sign in to a storage, which the browser shares with the drive wizard. Where a result
// is optional, nothing means that the user declined or that there is no such way.
struct StorageSignIn {
  static inline const auto kNoWay = [](auto...) { return readyTask(std::optional<JsonObject>()); };

  // False also when the connector can't be asked. Never throws.
  std::function<Task<bool>(Drive drive)> usesOAuth = [](Drive) { return readyTask(false); };
  // The form's account and password values by field. After a rejection no saved password is
  // offered.
  std::function<Task<std::optional<JsonObject>>(Drive drive, bool savedRejected)> askCredentials =
      kNoWay;
  std::function<Task<std::optional<QString>>(Drive drive)> askTwoFactorCode = [](Drive) {
    return readyTask(std::optional<QString>());
  };
  // New connect information from the record's newest refresh token. Nothing when only a sign-in
  // helps; a failure that may pass is thrown.
  std::function<Task<std::optional<JsonObject>>(Drive drive, JsonObject info)> silentRefresh =
      kNoWay;
  // The same from a sign-in in the user's web browser, which `cancel` ends. A failure is thrown.
  std::function<Task<std::optional<JsonObject>>(Drive drive, Completer<> cancel)> signInInBrowser =
      kNoWay;
};

// Gets the open drive a new sign-in when its storage wants one. The state is true while that waits
// for the web browser. It ends with its Browser (flow.h).
class BrowseReauth : public StateHolder<bool> {
 public:
  static constexpr Duration kSilentPause = std::chrono::seconds(60);

  struct Needs {
    const Clock& clock;
    Browser& browser;
    const StateHolder<std::optional<Drive>>& currentDrive;
    const StateHolder<bool>& pageShown;  // It asks nothing while the page is not.
    const StorageSignIn& signIn;
    Dialogs& dialogs;
    Notices& notices;
    const LocalizationScope& l10n;
  };
  explicit BrowseReauth(const Needs& needs);

  void cancelSignIn() { cancel_.complete(); }

 private:
  enum class Verdict { transient, needLogin, done };

  void start();
  Task<> handle();
  // These give whether the drive was connected anew.
  Task<bool> signIn(Drive drive, std::optional<BrowseAuthRequirement> requirement);
  Task<bool> signInByOAuth(Drive drive);
  Task<bool> reconnectWith(QString guid, std::optional<JsonObject> connectInfo,
                           std::optional<JsonObject> credentials);
  Task<Verdict> trySilentRefresh(Drive drive, bool force);
  Task<std::optional<JsonObject>> runOAuth(Drive drive);
  bool isOpen(const QString& guid) const;
  bool wantsSignIn(const QString& guid) const;
  bool mayAsk(const QString& guid) const { return needs_.pageShown.state() && isOpen(guid); }

  const Needs needs_;
  bool in_progress_ = false;
  Completer<> cancel_;
  QHash<QString, Duration> last_silent_refresh_;
};

}  // namespace ui
