// The window while nobody is signed in. It keeps what is typed, opens the browser for a wait, and
// asks about another account; the AuthController does all else.
#pragma once

#include "ui/flavor/flavor.h"
#include "ui/screens/login/login_view.h"
#include "ui/shell/screen.h"

namespace ui {

class AuthController;
class Dialogs;
class LocalizationScope;
class ServiceRestart;
class TokenStore;
struct Desktop;

QString signupUrlFor(const Flavor& flavor);
QString cannotLoginUrlFor(const Flavor& flavor);

class LoginModel : public QObject {
  Q_OBJECT
  Q_PROPERTY(ui::LoginView view READ view NOTIFY changed)
  Q_PROPERTY(QString product READ product CONSTANT)
  Q_PROPERTY(bool hasLogFolder READ hasLogFolder CONSTANT)
  Q_PROPERTY(QString email MEMBER email_ NOTIFY formChanged)
  Q_PROPERTY(QString password MEMBER password_ NOTIFY formChanged)
  Q_PROPERTY(bool remember MEMBER remember_ NOTIFY formChanged)
  // The settings or the proxy page, in the place of everything.
  Q_PROPERTY(bool showsPage READ showsPage NOTIFY pageChanged)
  Q_PROPERTY(ui::Screen page READ page NOTIFY pageChanged)

 public:
  struct Needs {
    const LocalizationScope& l10n;
    const Desktop& desktop;
    const Flavor& flavor;
    Dialogs& dialogs;
    AuthController& auth;
    const TokenStore& tokens;
    ServiceRestart& restart;
    PageWithBack proxyPage;
    PageWithBack settingsPage;
  };

  explicit LoginModel(Needs needs);

  LoginView view() const;
  QString product() const { return needs_.flavor.productName; }
  bool hasLogFolder() const;
  bool showsPage() const { return !page_.qml.isEmpty(); }
  Screen page() const { return page_; }

  Q_INVOKABLE void submit();
  Q_INVOKABLE void signInWithApple() { signInWith(SocialProvider::apple); }
  Q_INVOKABLE void signInWithGoogle() { signInWith(SocialProvider::google); }
  Q_INVOKABLE void reopenBrowser() const;
  Q_INVOKABLE void cancelWait();  // Also leaves the card of a wait that has run out.
  Q_INVOKABLE void cancelNetworkCheck();
  Q_INVOKABLE void retry();
  Q_INVOKABLE void openLogs() const;
  Q_INVOKABLE void restartServices() { spawn(restartServicesFlow()); }
  Q_INVOKABLE void createAccount() const { openExternal(signupUrlFor(needs_.flavor)); }
  Q_INVOKABLE void cannotSignIn() const { openExternal(cannotLoginUrlFor(needs_.flavor)); }
  Q_INVOKABLE void openProxy() { showPage(needs_.proxyPage); }
  Q_INVOKABLE void openSettings() { showPage(needs_.settingsPage); }

 signals:
  void changed();
  void formChanged();
  void pageChanged();

 private:
  void onStateChanged();
  Task<> askAboutAnotherUser(std::optional<QString> message);
  Task<> restartServicesFlow();
  void signInWith(SocialProvider provider);
  // Without a browser here, the user can open the address elsewhere.
  void openExternal(const QString& url) const;
  void showPage(const PageWithBack& page);

  const Needs needs_;
  QString email_, password_;
  bool remember_ = true;
  Screen page_;
  QString last_opened_url_;
  bool asking_ = false;
};

}  // namespace ui
