#include "ui/browse/file_lock.h"

#include "common/control/result_codes.h"
#include "common/control/zmq_socket.h"
#include "common/json_object.h"
#include "ui/browse/flow.h"
#include "ui/ffi/bindings.h"
#include "ui/state/clock.h"
#include "ui/util/json_fields.h"

namespace ui {
namespace {

using Call = std::function<int(const Ts3ApiBindings& api)>;

Task<> run(const QObject* owner, const char* name, Call call) {
  return whileAlive(
      owner, runOnWorker([name, call] {
        int code;
        try {
          code = call(Ts3ApiBindings());
        } catch (const std::exception&) {
          std::throw_with_nested(TflsSendException("채널 B 잠금 호출을 보내지 못했다"));
        }
        if (code != 0) throw TflsFailedException(name, code);
      }));
}

int readList(const Ts3ApiBindings& api, const QString& channel, int drive_id, std::string& body) {
  constexpr int kFirstSize = 1024;
  int length = kFirstSize;
  const auto ask = [&] {
    body.assign(length + 1, '\0');
    return api.TFLS_GET_LOCKED_FILE_LIST(qUtf8Printable(channel), drive_id, body.data(), &length);
  };
  int code = ask();
  if (code == ret_code::kBufferTooSmall) code = length < 1 ? 0 : ask();
  body.resize(std::clamp<int>(length, 0, body.size() - 1));
  return code;
}

}  // namespace

QString LockedFile::toString() const {
  return "LockedFile(" + serverPath + ", by=" + operatedBy +
         ", owner=" + (lockOwner ? "true" : "false") + ", device=" + deviceName + ")";
}

LockedFileList LockedFileList::parse(const QString& text) {
  const auto json = JsonObject::Parse(text.toStdString());
  if (!json) throw LockedFileListFormatException("목록 본문이 JSON 이 아니다: syntax error");
  if (!json->IsObject()) {
    const std::string kind = json->IsArray() ? "array" : json->IsValid() ? "scalar" : "null";
    throw LockedFileListFormatException("목록 본문의 최상위가 객체가 아니다 (" + kind + ")");
  }
  LockedFileList list;
  for (const JsonObject& item : json->ItemsAt("files")) {
    if (!item.IsObject()) continue;
    list.files.push_back({.serverPath = textOrEmpty(item, "file_id"),
                          .remoteId = textOrEmpty(item, "file_path"),
                          .operatedBy = textOrEmpty(item, "operated_by"),
                          .lockOwner = boolOf(item, "lock_owner"),
                          .deviceGuid = textOrEmpty(item, "device_guid"),
                          .deviceName = textOrEmpty(item, "device_name")});
  }
  list.numberOfFiles = json->NumberAt("number_of_files", list.files.size());
  return list;
}

QString tflsChannelOf(const QString& driveId, bool isTeamDrive, const QString& token) {
  return isTeamDrive ? token + "/filelock/team/" + driveId : token + "/filelock";
}

Task<> TflsCalls::createSession(QString channel, QString token) {
  return run(this, "TFLS_CREATE_SESSION", [=](const Ts3ApiBindings& api) {
    return api.TFLS_CREATE_SESSION(qUtf8Printable(channel), qUtf8Printable(token));
  });
}

Task<> TflsCalls::destroySession(QString channel) {
  return run(this, "TFLS_DESTROY_SESSION", [=](const Ts3ApiBindings& api) {
    return api.TFLS_DESTROY_SESSION(qUtf8Printable(channel));
  });
}

Task<> TflsCalls::lock(QString channel, QString deviceGuid, int driveId, QString serverPath,
                       QString fileId) {
  return run(this, "TFLS_LOCK_FILE_IN_DRIVEID", [=](const Ts3ApiBindings& api) {
    return api.TFLS_LOCK_FILE_IN_DRIVEID(qUtf8Printable(channel), qUtf8Printable(deviceGuid),
                                         driveId, qUtf8Printable(serverPath),
                                         qUtf8Printable(fileId));
  });
}

Task<> TflsCalls::unlock(QString channel, QString deviceGuid, int driveId, QString serverPath,
                         bool force) {
  return run(this, "TFLS_UNLOCK_FILE_IN_DRIVEID", [=](const Ts3ApiBindings& api) {
    return api.TFLS_UNLOCK_FILE_IN_DRIVEID(qUtf8Printable(channel), qUtf8Printable(deviceGuid),
                                           driveId, qUtf8Printable(serverPath), force);
  });
}

Task<QString> TflsCalls::lockedFileList(QString channel, int driveId) {
  const auto body = std::make_shared<std::string>();
  const Call read = [=](const Ts3ApiBindings& api) {
    return readList(api, channel, driveId, *body);
  };
  co_await run(this, "TFLS_GET_LOCKED_FILE_LIST", read);
  co_return QString::fromUtf8(body->c_str());
}

Task<QString> TflsCalls::service() {
  constexpr int kLimitMs = 10000;
  const auto name = std::make_shared<std::string>();
  const Call ask = [name](const Ts3ApiBindings& api) {
    char* reply = nullptr;
    const int code = api.TS3_REQUEST(std::string(kSubPortRequest).c_str(), &reply, kLimitMs);
    if (reply) *name = reply;
    if (reply) api.TS3_FREE(reply);
    return code;
  };
  const std::exception_ptr error = co_await errorOf(run(this, "TS3_REQUEST", ask));
  co_return error ? QString() : QString::fromStdString(*name);
}

Task<bool> TflsCalls::isChannelConnected(QString channel) {
  const Call ask = [=](const Ts3ApiBindings& api) {
    return api.TFLS_IS_CONNECTED_CHANNEL(qUtf8Printable(channel));
  };
  const std::exception_ptr error = co_await errorOf(run(this, "TFLS_IS_CONNECTED_CHANNEL", ask));
  co_return !error;
}

Task<bool> TflsCalls::waitChannelConnected(Clock* clock, QString channel) {
  constexpr Duration kLimit = std::chrono::seconds(5), kPause = std::chrono::milliseconds(250);
  const Duration start = clock->elapsed();
  while (true) {
    const bool connected = co_await isChannelConnected(channel);
    if (connected || clock->elapsed() - start >= kLimit) co_return connected;
    co_await whileAlive(this, clock->delay(kPause));
  }
}

}  // namespace ui
