#include "ui/uploads/uploads_repository.h"

#include "common/json_of.h"
#include "ui/log/ts_log.h"

namespace ui {

bool UploadCommandException::contentIsGone() const {
  const auto is = [this](AERROR error) { return code == static_cast<int>(error); };
  return is(AERROR::FILE_NOT_FOUND) || is(AERROR::PATH_NOT_FOUND) || is(AERROR::CACHE_NOT_OPENED);
}

Task<> uploadCommand(AgentChannel& agent, QString cmd, QString id, QString mountPoint,
                     QString targetPath) {
  const QString named = "upload_api_command(" + cmd + ")";
  if (id.isEmpty() || mountPoint.isEmpty()) {
    throw UploadCommandException(named + " — id 나 mount_point 가 없는 항목이다");
  }
  const JsonObject request =
      JsonOf({{"cmd", "upload_api_command"},
              {"data", JsonOf({{"cmd", cmd.toStdString()},
                               {"id", id.toStdString()},
                               {"mount_point", mountPoint.toStdString()},
                               {"target_path", targetPath.toStdString()}})}});
  int code = 0;
  try {
    const IpcEnvelope reply = co_await agent.send(request);
    code = reply.code;
  } catch (const std::exception&) {
    throw UploadCommandException(named + " 를 보내지 못했다");
  }
  if (code != 0) {
    const QString number = QString::number(code);
    TsLog::w("ipc", "upload_api_command " + cmd + " 가 code=" + number + " 로 돌아왔다");
    throw UploadCommandException(named + " 가 실패했다 (code=" + number + ")", code);
  }
  TsLog::m("ipc", "upload_api_command " + cmd + " 를 보냈다 (결과는 이벤트로 온다)");
}

}  // namespace ui
