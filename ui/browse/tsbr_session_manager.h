#pragma once

#include <QObject>
#include <map>

#include "ui/browse/browse_session.h"
#include "ui/browse/credential_write_back.h"

namespace ui {

class TsbrCalls;
class TsbrEvents;

// What the user has just given for a new session.
struct BrowseSignIn {
  std::optional<JsonObject> connectInfo;  // Of a storage sign-in; it is stored in the drive.
  std::optional<JsonObject> credentials;  // Typed values by field; they are not.
};

// Opens the browse sessions, at most one current for each drive.
class TsbrSessionManager : public QObject {
  Q_OBJECT

 public:
  using Session = std::shared_ptr<TsbrSession>;
  static constexpr Duration kOpenTimeout = std::chrono::seconds(180);

  TsbrSessionManager(Clock& clock, TsbrCalls& calls, TsbrEvents& events,
                     const DriveDirectory& drives);

  // The session that `drive` holds while that is usable, else the drive's current one, which is
  // opened if need be. Callers share an open that is under way. Throws DriveNotFoundException,
  // BrowseTeamSetupRequiredException, ReauthRequiredException, TsbrException and the agent's
  // errors.
  Task<Session> ensure(DriveAccess drive);
  // The same, but an open of its own. A current session is given all the same: release it first.
  Task<Session> ensureWith(QString driveGuid, BrowseSignIn signIn);
  // Null when the drive has no usable one.
  Session current(const QString& driveGuid) const;

  // The next `ensure` opens anew. The session stays open for those who hold it.
  void release(const QString& driveGuid);
  // The same, unless the user would have to type a password or code again.
  void releaseUnlessTyped(const QString& driveGuid);
  // At sign-out. Unsaved write-backs are dropped, and opens under way fail.
  void releaseAll();
  // At shutdown, for good: saves the write-backs and closes every session, held or not.
  Task<> closeAll();

  CredentialWriteBack& writeBack() { return write_back_; }

 signals:
  void opened(const QString& driveGuid);

 private:
  struct Opening {
    qint64 serial;
    Completer<Session> outcome;
  };
  struct Owner {
    QString driveGuid;
    JsonObject configuration;  // As last seen.
    std::weak_ptr<TsbrSession> session;
  };

  Task<Session> openSession(QString driveGuid, BrowseSignIn signIn, qint64 serial);
  Task<JsonObject> callOpen(QString driveGuid, JsonObject info);
  Task<> closeLate(Completer<JsonObject> result);
  Session adopt(const Drive& drive, const JsonObject& info, const JsonObject& result, bool renewed);
  void onWriteBack(qint64 handle, const JsonObject& configuration);
  Task<> closeHandle(qint64 handle);

  Clock& clock_;
  TsbrCalls& calls_;
  TsbrEvents& events_;
  const DriveDirectory& drives_;
  CredentialWriteBack write_back_;
  std::map<QString, Opening> opening_;
  std::map<qint64, Owner> handle_owners_;
  std::map<qint64, JsonObject>
      early_write_backs_;  // Of opens that have not given their handle yet.
  std::map<QString, Session> sessions_;
  int opens_in_flight_ = 0;
  qint64 last_serial_ = 0;
  qint64 generation_ = 0;
  bool closed_ = false;
};

}  // namespace ui
