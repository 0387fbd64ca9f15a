#include "agent/commands/commands.h"

#include "common/text.h"

namespace agent {

std::optional<JsonObject> Request::Member(const char* path,
                                          bool (JsonObject::*is_of_kind)() const) const {
  auto member = json_.Find(path);
  if (member && !((*member).*is_of_kind)()) throw Refusal{malformed_code_};
  return member;
}

std::string Request::Text(const char* path) const {
  std::string text = OptionalText(path).value_or("");
  if (text.empty()) throw Refusal{malformed_code_};
  return text;
}

std::string Request::Id(const char* path) const {
  const auto member = json_.Find(path);
  return member && member->IsNumber() ? std::to_string(Number(path)) : Text(path);
}

JsonObject Request::Object(const char* path) const {
  auto object = OptionalObject(path);
  if (!object) throw Refusal{malformed_code_};
  return *object;
}

std::optional<std::string> Request::OptionalText(const char* path) const {
  return Member(path, &JsonObject::IsText) ? std::optional(json_.TextAt(path)) : std::nullopt;
}

std::optional<JsonObject> Request::OptionalObject(const char* path) const {
  return Member(path, &JsonObject::IsObject);
}

std::optional<bool> Request::Flag(const char* path) const {
  return Member(path, &JsonObject::IsBool) ? std::optional(json_.BoolAt(path)) : std::nullopt;
}

long long Request::Number(const char* path) const {
  const auto member = json_.Find(path);
  const auto number = member ? ParseInteger(member->ToText()) : 0;
  if (!number) throw Refusal{malformed_code_};
  return *number;
}

AccountPtr Request::Owner(int code) const {
  AccountPtr account = agent.accounts.Find(json_.TextAt("owner"));
  if (!account) throw Refusal{code};
  return account;
}

Drive Request::DriveOf(const Account& account, const std::string& id) const {
  auto drive = agent.store.Find(account.Email(), id);
  if (!drive) throw Refusal{agent_code::kFailed};
  return std::move(*drive);
}

std::string Shortened(const std::string& message, size_t bytes) {
  if (message.size() <= bytes) return message;
  while (bytes > 0 && (message[bytes] & 0xC0) == 0x80) --bytes;  // Not within a character.
  return message.substr(0, bytes);
}

}  // namespace agent
