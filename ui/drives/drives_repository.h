// The agent's commands and events that concern the list of drives and their mounts.
#pragma once

#include <QObject>
#include <functional>
#include <vector>

#include "common/json_object.h"
#include "ui/drives/drive.h"
#include "ui/drives/drive_exceptions.h"
#include "ui/state/task.h"

namespace ui {

class AgentChannel;
struct AgentEvent;

using TokenReader = std::function<std::optional<QString>()>;

struct MountResult {
  enum Kind { kOk, kInFlight, kAlready, kAuthGone, kNeedsTfa, kFailed };

  Kind kind = kOk;
  // Of a failure.
  int code = 0;
  QString message;
  bool overrideEchoed = false;  // The agent knew what a mount under another name is.
};

struct UnmountResult {
  enum Kind { kOk, kNeedsForce, kFailed };

  Kind kind = kOk;
  int code = 0;
  QString message;
};

struct MountRequest {
  std::optional<JsonObject> credentials;  // For this mount only, like the next.
  std::optional<QString> passphrase;      // A two-factor code travels as one.
  std::optional<QString> mountNameOverride;
};

class DrivesRepository : public QObject {
  Q_OBJECT

 public:
  DrivesRepository(AgentChannel& agent, TokenReader read_token);

  // Throws DrivesAuthException or DrivesFetchException.
  Task<std::vector<Drive>> fetch();
  // These two throw the channel's exceptions.
  Task<MountResult> connect(Drive drive, MountRequest request);
  Task<UnmountResult> disconnect(Drive drive, bool force);
  // Whether the account counts as signed out.
  Task<bool> logout();

 signals:
  void agentMountChanged(const JsonObject& event);
  void forcedLogout();
  // The list of the account that was last read has changed.
  void invalidated();

 private:
  std::string tokenOrEmpty() const;
  void onEvent(const AgentEvent& event);

  AgentChannel& agent_;
  const TokenReader read_token_;
  std::string last_token_;
};

}  // namespace ui
