// The interface's side of the tray helper: when that is started, what it shows, and what its menu
// does. Until it is attached, and when its socket can't be had, it does nothing. Event loop only.
#pragma once

#include <QHash>

#include "ui/helper/app_links.h"
#include "ui/helper/helper_client.h"
#include "ui/helper/helper_language.h"
#include "ui/helper/helper_launcher.h"
#include "ui/helper/helper_server.h"
#include "ui/ipc/bootstrap.h"

namespace ui {

class AgentChannel;

UserStatus userStatusOf(SignInKind kind);

class HelperChannel : public QObject {
 public:
  struct Needs {
    QString displayName;
    Clock& clock;
    AgentChannel& agent;
    const StateHolder<BootstrapState>& gate;
    const StateHolder<std::optional<Locale>>& locale;  // Each change is passed on to the helper.
    const AppLinks& links;
    std::function<void()> bringToFront;
    std::function<void()> showAboutPage;
    std::function<void()> startHelper = [] { spawnHelperProcess(helperExecutablePath()); };
  };

  explicit HelperChannel(Needs needs);

  // Once. `quit` is what the helper's Quit does, after the agent has been told.
  void attach(std::function<void()> quit);
  void close();
  bool isActive() const { return server_.isActive(); }

  // The texts in which notices are to be worded. Valid until the language changes.
  const AppLocalizations& texts();
  void showInfoToast(const QString& text);
  void showCriticalToast(const QString& text);

  // The names of the recently browsed drives, each once.
  QStringList fileBrowserTitles();

 private:
  void send(const QString& op, const QString& message);
  void sendTooltip(const QString& text);
  void syncLanguage();
  void handleBootstrap();
  void handleDrives();
  Task<bool> probeAtAttach();
  HelperStatus answerHelper();
  // One that is killed while there is nothing to tell it would else not be missed.
  Task<> lookAfterHelper();
  void onHelperDead();
  void onOp(const QString& op);
  void onFbOpen(const QString& title);
  Task<> logout();
  Task<> quit();
  Task<> sendQuitUi();
  bool signedIn() const { return needs_.links.signIn.state() == SignInKind::Success; }

  const Needs needs_;
  HelperServer server_;
  HelperClient client_;
  HelperLauncher launcher_;
  Timer next_look_;
  bool helper_was_there_ = false;
  std::function<void()> quit_;
  std::optional<AppLocalizations> texts_;
  QHash<QString, QString> guid_of_title_;
  bool attached_ = false;
  bool resync_pending_ = false;  // The next helper that asks is a new one.
  std::optional<QString> last_tooltip_;
  std::optional<int> last_agent_status_;
  int connected_drives_ = 0;
};

}  // namespace ui
