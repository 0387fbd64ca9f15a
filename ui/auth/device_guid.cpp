#include "ui/auth/device_guid.h"

#include "common/json_of.h"
#include "ui/ffi/agent_channel.h"
#include "ui/util/json_fields.h"

namespace ui {

Task<QString> deviceGuid(AgentChannel& agent) {
  const QString advice = ". tsagent 를 업데이트하세요.";
  const JsonObject request = JsonOf({{"cmd", "get_device_id"}});
  IpcEnvelope reply;
  try {
    reply = co_await agent.send(request);
  } catch (const IpcEnvelopeFormatException& error) {
    throw DeviceGuidException("tsagent 가 get_device_id 를 모릅니다" + advice +
                              " (응답 형식 오류: " + error.reason + ")");
  } catch (...) {
    throw DeviceGuidException("tsagent 에 get_device_id 를 보내지 못했습니다: " +
                              errorText(std::current_exception()));
  }
  if (reply.code != 0) {
    throw DeviceGuidException(
        QString("tsagent 가 기기 GUID 를 돌려주지 못했습니다 (code: %1)").arg(reply.code) + advice);
  }
  std::optional<QString> guid = textOf(memberOf(reply.data, "data"), "guid");
  if (!guid)
    throw DeviceGuidException("tsagent 응답에 기기 GUID(data.data.guid)가 없습니다" + advice);
  co_return *guid;
}

}  // namespace ui
