#include "ui/wizard/late_tokens.h"

#include <QTimer>

#include "common/json_of.h"
#include "ui/drives/drives.h"
#include "ui/ffi/fs_channel.h"
#include "ui/log/ts_log.h"
#include "ui/protocols/protocol_info.h"
#include "ui/util/json_fields.h"
#include "ui/wizard/oauth_latest_tokens.h"

namespace ui {

JsonObject newTokensIn(const FsEvent& event, const QString& pid, const JsonObject& used) {
  JsonObject tokens = JsonObject::GetEmptyObject();
  const JsonObject info = memberOf(event.raw, "data");
  if (event.cmd != "write_protocol_info" || textOf(info, "pid") != pid) return tokens;
  for (const char* key : kTokenKeys) {
    const std::optional<QString> token = textOf(info, key);
    if (token && token != textOf(memberOf(used, "results"), key)) tokens.Insert(key, info[key]);
  }
  return tokens;
}

Task<> keepLateTokens(LateTokens late, JsonObject renewed) {
  const auto refresh_token = [](const JsonObject& info) {
    return textOf(memberOf(info, "results"), "refresh_token");
  };
  if (!refresh_token(late.spent) || !textOf(renewed, "access_token")) co_return;
  co_await late.runEnded.wait();
  try {
    // A save may have made the drive, or given it another id.
    if (late.drives) co_await late.drives->controller.refresh();
    if (!late.drives) co_return;
    const DriveList listed = late.drives->controller.state().value.value_or(DriveList());
    for (const Drive& drive : listed) {
      if (drive.type != late.type) continue;
      JsonObject record = co_await late.drives->edits.info(drive.id);
      if (!late.drives) co_return;
      const JsonObject stored = connectInfoWithLatestTokens(record);
      if (refresh_token(stored) != refresh_token(late.spent)) continue;
      record.Insert("protocol_info", protocolInfoForSave(JsonOf({{"results", renewed}}),
                                                         memberOf(record, "protocol_info"), {}));
      const EditDriveResult result = co_await late.drives->edits.edit(drive, record);
      if (result.code == 0) TsLog::m("ipc", "늦게 갱신된 토큰을 저장했다 type=" + drive.type);
      if (!late.drives) co_return;
    }
  } catch (const std::exception& error) {
    TsLog::w("ipc", "늦게 갱신된 토큰을 저장하지 못했다 type=" + late.type, error);
  }
}

void keepTokensOfLeftCalls(const LateTokens& late, const QString& pid, Duration limit) {
  auto* const listener = new QObject(late.drives);
  QObject::connect(&late.drives->needs.service, &FsChannel::received, listener,
                   [late, pid](const FsEvent& event) {
                     spawn(keepLateTokens(late, newTokensIn(event, pid, late.spent)));
                   });
  QTimer::singleShot(limit, listener, &QObject::deleteLater);
}

}  // namespace ui
