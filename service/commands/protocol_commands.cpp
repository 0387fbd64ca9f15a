// A connector without a mount, in the parent: for clients that browse a storage to set a drive up.
#include <map>
#include <mutex>

#include "common/control/result_codes.h"
#include "common/crypto.h"
#include "common/protocol_call.h"
#include "service/commands/msg_processor.h"
#include "service/connector/connector_host.h"
#include "service/drives/events.h"

namespace MsgProcessor {
namespace {

// The open connections by their ids, from 1 up. One that is destroyed while a command runs on it
// ends with that command.
class ProtocolMap {
 public:
  static ProtocolMap& Instance() {
    static auto* const instance = new ProtocolMap;
    return *instance;
  }

  int Add(std::shared_ptr<ConnectorHost> host) {
    const std::lock_guard lock(mutex_);
    hosts_[++last_id_] = std::move(host);
    return last_id_;
  }

  std::shared_ptr<ConnectorHost> Find(int id) {
    const std::lock_guard lock(mutex_);
    const auto found = hosts_.find(id);
    return found == hosts_.end() ? nullptr : found->second;
  }

  std::shared_ptr<ConnectorHost> Take(int id) {
    const std::lock_guard lock(mutex_);
    auto entry = hosts_.extract(id);
    return entry ? std::move(entry.mapped()) : nullptr;
  }

 private:
  std::mutex mutex_;
  std::map<int, std::shared_ptr<ConnectorHost>> hosts_;
  int last_id_ = 0;
};

class BrowseFile final : public IFileList {
 public:
  explicit BrowseFile(bool folder_only) : folder_only_(folder_only) {}

  AERROR AddFile(const _FS_FILE_V2* item) override {
    if (!item) return AERROR::FAILED;
    const bool is_folder = (item->attr & kAttrFolder) != 0;
    const bool has_name = !item->name.empty() && item->name != "." && item->name != "..";
    if (has_name && (is_folder || !folder_only_)) {
      items_.InsertArrayItem(JsonOf({{"dir", is_folder}, {"id", item->id}, {"name", item->name}}));
    }
    return AERROR::SUCCESS;
  }

  std::string ToText() const { return items_.ToText(); }

 private:
  const bool folder_only_;
  JsonObject items_;
};

JsonObject Outcome(bool succeeded, const std::string& text) {
  return JsonOf(
      {{"result", text}, {"ret_code", succeeded ? ret_code::kSuccess : ret_code::kFailed}});
}

JsonObject OutcomeOfSetting(bool succeeded) {
  return Outcome(succeeded, succeeded ? "true" : "false");
}

JsonObject OutcomeOfText(const std::optional<std::string>& text) {
  return Outcome(text.has_value(), text.value_or(""));
}

JsonObject List(IProtocol_V2& connector, const JsonObject& param) {
  if (!param.IsValid()) return Outcome(false, "");
  const std::string id = param["id"];
  BrowseFile listing(param["folder_only"]);
  std::string message;
  const AERROR result = CallProtocol(connector, &message, [&](char** msg) {
    return connector.GetFileList(id.c_str(), &listing, msg);
  });
  return result == AERROR::SUCCESS ? Outcome(true, listing.ToText()) : Outcome(false, message);
}

}  // namespace

JsonObject ProtocolCreate(const JsonObject& request) {
  auto host = std::make_shared<ConnectorHost>(request, PublishEvent, ConnectorHost::Use::kBrowse);
  const int result = host->GetProtocol();
  if (result != ret_code::kSuccess)
    return JsonOf({{"ret_code", result}, {"protocol_info", JsonObject()}});

  JsonObject protocol_info = host->manager().ToJson();
  const std::string pid = request.TextAt("protocol_info/pid");
  protocol_info.Insert("pid", pid.empty() ? NewUUID() : pid);
  return JsonOf(
      {{"ret_code", ProtocolMap::Instance().Add(host)}, {"protocol_info", protocol_info}});
}

JsonObject ProtocolCommand(const JsonObject& request) {
  const auto host = ProtocolMap::Instance().Find(request["connect_id"]);
  const std::string command = host ? std::string(request["data"]["cmd"]) : "";
  const auto param = [&] { return request["data"]["param"]; };
  if (command == "userinfo") return OutcomeOfText(host->GetUserInfo());
  if (command == "get_root_id") return OutcomeOfText(host->GetRootID());
  if (command == "list") return List(*host->connector(), param());
  if (command == "set_opt") {
    return OutcomeOfSetting(param().IsValid() &&
                            host->SetOpt(param()["key"], param()["value"]) == AERROR::SUCCESS);
  }
  if (command == "set_opt_fields") {
    return OutcomeOfSetting(host->SetOpt("option_fields", param().ToText()) == AERROR::SUCCESS);
  }
  return Outcome(false, "no_cmd");
}

JsonObject ProtocolDestroy(const JsonObject& request) {
  const bool existed = ProtocolMap::Instance().Take(request["connect_id"]) != nullptr;
  return Result(existed ? ret_code::kSuccess : ret_code::kFailed);
}

}  // namespace MsgProcessor
