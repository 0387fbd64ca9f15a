// The connection test: the mount service signs a connector in without mounting anything, and keeps
// it under an id until that is destroyed.
#pragma once

#include "common/json_object.h"
#include "ui/state/clock.h"
#include "ui/wizard/drive_form_values.h"
#include "ui/wizard/protocol_calls.h"

namespace ui {

struct ProtocolSession {
  int id = 0;  // Above 0 while it is open.
  JsonObject protocolInfo = JsonObject::GetEmptyObject();
  std::optional<QString> userInfo;
};

struct RemoteFolder {
  QString toString() const { return "RemoteFolder(" + name + ")"; }

  QString id;
  QString name;
};

std::vector<RemoteFolder> parseRemoteFolders(const std::string& text);

class ProtocolConnectException : public std::runtime_error {
 public:
  ProtocolConnectException(const QString& step, int code, std::optional<QString> message = {});

  const QString step;  // "create", "list", "userinfo" or "get_root_id".
  const int code;
  const std::optional<QString> message;
};

// The call itself goes on.
struct ProtocolCallTimeoutException : std::runtime_error {
  explicit ProtocolCallTimeoutException(const QString& label)
      : std::runtime_error("ProtocolCallTimeoutException(" + label.toStdString() + ")") {}
};

struct ConnectionTest {
  QString type;
  FormValues authValues;
  FormValues optionValues;
  ProxySettings proxy;
  std::optional<JsonObject> connectInfo;  // In place of `authValues`.
  std::optional<QString> savedSession;    // Of the bridge library.
  QString tfaCode;
};

// A value. What is under way outlives it.
class DriveAddRepository {
 public:
  DriveAddRepository(Clock& clock, std::function<Task<QString>()> device_id)
      : deviceId(std::move(device_id)), clock_(clock) {}

  // These throw the two exceptions above. A test that fails leaves no connection behind.
  Task<ProtocolSession> connect(ConnectionTest test) const;
  Task<QString> userInfo(int id) const;
  Task<QString> rootId(int id) const;
  Task<std::vector<RemoteFolder>> listFolders(int id, QString parentId) const;

  // These two never throw.
  Task<> destroy(int id) const;
  Task<bool> probeService() const;  // Whether the service answers at all.

  std::function<Task<QString>()> deviceId;
  ProtocolCalls calls = ProtocolCalls::ofService();
  Duration callLimit = std::chrono::seconds(180);
  Duration probeLimit = std::chrono::seconds(10);

 private:
  template <class T>
  Task<T> bounded(QString label, Task<T> call) const;
  Task<ProtocolCreateRaw> create(ProtocolCreateRequest request) const;
  Task<ProtocolCommandRaw> runCommand(int id, ProtocolCommand command) const;
  Task<JsonObject> protocolPart(ConnectionTest test) const;
  Task<> setOpt(int id, std::string key, std::string value) const;
  Task<> checkBridge(int id, QString type) const;
  Task<std::optional<QString>> tryUserInfo(int id) const;

  Clock& clock_;
};

}  // namespace ui
