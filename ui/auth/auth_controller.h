// Leads from the start of the interface to a signed-in account: waits for the start-up gate,
// resumes a remembered sign-in (auth_resume.cpp) or runs a new one, and hands the token to the
// agent. Every failure ends in a state; nothing is thrown. Event loop only.
#pragma once

#include "ui/auth/account.h"
#include "ui/auth/legacy_core_file.h"
#include "ui/auth/social_login.h"
#include "ui/auth/tfa_waiter.h"
#include "ui/ffi/agent_channel.h"

namespace ui {

class AuthController : public StateHolder<LoginUiState> {
 public:
  struct Needs {
    Clock& clock;
    AgentChannel& agent;
    Bootstrap& gate;
    Account& account;
    AuthApi api;
    PushSocialLogin social;
    QString accountsServer;
    std::function<std::optional<LegacyCredentials>()> readLegacy = readLegacyCredentials;
  };

  explicit AuthController(Needs needs);

  // Each overtakes the sign-in that is under way.
  Task<> login(QString email, QString password, bool remember);
  Task<> loginWithSocial(SocialProvider provider, bool remember);
  void cancelTfa();
  void cancelSocial();
  Task<> resolveAnotherUser(bool replace);

  // Connects to agent and service anew, and resumes the sign-in.
  void retryBootstrap();
  Task<> cancelNetworkCheck();
  // Back to the first state, once a session has ended and its token is cleared.
  void startOver();

  // Where the browser shows the account, signed in. Nothing when that can't be had.
  Task<std::optional<QString>> buildAccountConsoleUrl() const;

 private:
  struct PendingLogin {
    QString token;
    QString sessionKey;
    std::optional<QString> email;  // None for a social sign-in.
    bool remember = true;
    QString guid;
  };

  // The start.
  void onBootstrap();
  void watchForLateReady(BootstrapFailure failure);
  Task<> askAgentReady();
  Task<> resumeGuarded();
  Task<> resume();
  std::optional<QString> importLegacyToken();
  Task<bool> handOverMigratedToken(QString token);

  // A new sign-in.
  Task<std::optional<QString>> beginSignIn();
  void enterTfa(PendingLogin login, const LoginResponse& answer);
  void onTfaEnd(const std::exception_ptr& error);
  Task<> handOverToAgent(PendingLogin login);
  Task<> sendSetTscore(bool force);
  void failRequest(const QString& what, const std::exception_ptr& error, AuthFailure refusal);

  // Both.
  void abandon();
  Task<IpcEnvelope> sendForAccount(const char* command, const QString& token, JsonObject data);
  Task<IpcEnvelope> setTscore(const PendingLogin& login, bool force);
  void adoptRole(const IpcEnvelope& reply);
  void rememberEmail(const QString& email);

  const Needs needs_;
  // A flow goes on only while the object that was here at its start lives.
  std::unique_ptr<QObject> attempt_ = std::make_unique<QObject>();
  bool boot_handled_ = false;
  std::optional<PendingLogin> pending_;
  std::unique_ptr<PollingTfaWaiter> tfa_;
  std::shared_ptr<SocialLoginSession> social_session_;
  Timer ready_watch_;
  bool asking_ready_ = false;
};

}  // namespace ui
