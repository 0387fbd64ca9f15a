#include "common/connector_library.h"

#include <dlfcn.h>

#include <functional>

#include "common/text.h"
#include "common/text_result.h"

namespace {

std::optional<std::string> Description(const std::function<int(char*, int*)>& get) {
  if (!get) return std::nullopt;
  std::string text;
  (void)ReceiveText([&](char* buf, int* len) { return static_cast<AERROR>(get(buf, len)); }, &text);
  return text.empty() ? std::nullopt : std::optional(text);
}

}  // namespace

ConnectorLibrary::ConnectorLibrary(void* handle, std::string path)
    : handle_(handle, dlclose), path_(std::move(path)) {}

template <class Function>
Function* ConnectorLibrary::Find(const char* name) const {
  return reinterpret_cast<Function*>(dlsym(handle_.get(), name));
}

bool ConnectorLibrary::Exports(const char* name) const { return Find<void()>(name); }

std::optional<std::string> ConnectorLibrary::SupportedTypes() const {
  const auto get = Find<plugin_abi::GetSupportProtocol>("GetSupportProtocol");
  const auto free_text = Find<plugin_abi::FreeP>("FreeP");
  if (!get || !free_text) return std::nullopt;
  char* text = nullptr;
  get(&text);
  const std::string types = OrEmpty(text);
  free_text(text);
  return types;
}

std::optional<int> ConnectorLibrary::AuthType() const {
  const auto get = Find<plugin_abi::GetAuthType>("GetAuthType");
  return get ? std::optional(get()) : std::nullopt;
}

std::optional<std::string> ConnectorLibrary::AuthForm(const std::string& type) const {
  if (const auto get = Find<plugin_abi::GetAuthFieldsForType>("GetAuthFieldsForType")) {
    return Description(std::bind_front(get, type.c_str()));
  }
  return Description(Find<plugin_abi::GetAuthFields>("GetAuthFields"));
}

std::optional<std::string> ConnectorLibrary::OptionForm() const {
  return Description(Find<plugin_abi::GetOptFields>("GetOptFields"));
}

void ConnectorLibrary::BindLogger(ILog* log) const {
  if (const auto bind = Find<plugin_abi::BindLogger>("BindLogger")) bind(log);
}

void ConnectorLibrary::UnbindLogger() const {
  if (const auto unbind = Find<plugin_abi::UnbindLogger>("UnbindLogger")) unbind();
}

IProtocol_V2* ConnectorLibrary::NewConnector(IProtocolManager* manager) const {
  const auto create = Find<plugin_abi::GetProtocol>("GetProtocol");
  IProtocol_V2* connector = nullptr;
  return create && create(manager, &connector) ? connector : nullptr;
}
