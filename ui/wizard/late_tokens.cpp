#include "ui/wizard/late_tokens.h"

#include "common/json_of.h"
#include "ui/drives/drives.h"
#include "ui/log/ts_log.h"
#include "ui/protocols/protocol_info.h"
#include "ui/util/json_fields.h"
#include "ui/wizard/oauth_latest_tokens.h"

namespace ui {

Task<> keepLateTokens(LateTokens late, JsonObject renewed) {
  const auto refresh_token = [](const JsonObject& info) {
    return textOf(memberOf(info, "results"), "refresh_token");
  };
  if (!late.drive || !refresh_token(late.spent) || !textOf(renewed, "access_token")) co_return;
  co_await late.runEnded.Wait();
  try {
    // A save may have given the drive another id.
    if (late.drives) co_await late.drives->controller.refresh();
    if (!late.drives) co_return;
    const DriveList listed = late.drives->controller.state().value.value_or(DriveList());
    const auto drive = std::ranges::find_if(listed, [&](const Drive& one) {
      return driveRecentKey(one) == driveRecentKey(*late.drive);
    });
    if (drive == listed.end()) co_return;

    JsonObject record = co_await late.drives->edits.info(drive->id);
    const JsonObject stored = connectInfoWithLatestTokens(record);
    if (!late.drives || refresh_token(stored) != refresh_token(late.spent)) co_return;
    record.Insert("protocol_info", protocolInfoForSave(JsonOf({{"results", renewed}}),
                                                       memberOf(record, "protocol_info"), {}));
    const EditDriveResult result = co_await late.drives->edits.edit(*drive, record);
    if (result.code == 0) TsLog::m("ipc", "늦게 갱신된 토큰을 저장했다 type=" + drive->type);
  } catch (const std::exception& error) {
    TsLog::w("ipc", "늦게 갱신된 토큰을 저장하지 못했다 type=" + late.drive->type, error);
  }
}

}  // namespace ui
