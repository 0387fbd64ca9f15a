#include "ui/screens/settings/proxy_page_model.h"

namespace ui {

using Proxy = AgentProxySettings;

ProxyPageModel::ProxyPageModel(AgentProxyController& controller, std::function<void()> on_back)
    : controller_(controller), on_back_(std::move(on_back)) {
  controller.watch(this, &ProxyPageModel::changed);
  spawn(controller.reload());
}

ProxyView ProxyPageModel::view() const {
  const AsyncValue<ProxySettingsState>& state = controller_.state();
  const Proxy proxy = controller_.settings().value_or(Proxy());
  const bool own_proxy = state.value && !proxy.useSystemProxy;
  return {
      .loadFailed = state.error != nullptr,
      .saveFailed = !state.error && state.value && state.value->saveError,
      .loaded = state.value.has_value(),
      .useSystem = proxy.useSystemProxy,
      .type = proxy.type,
      .typesEnabled = own_proxy,
      .fieldsEnabled = own_proxy && (proxy.type == Proxy::kHttp || proxy.type == Proxy::kSocks5),
      .address = proxy.address,
      .port = QString::number(proxy.port),
      .user = proxy.user,
      .password = proxy.password,
      .passwordSaved = proxy.passwordSet && proxy.password.isEmpty() && !proxy.clearPassword};
}

void ProxyPageModel::setUseSystem(bool use) {
  controller_.edit([&](Proxy& proxy) { proxy.useSystemProxy = use; });
}

void ProxyPageModel::setType(int type) {
  controller_.edit([&](Proxy& proxy) { proxy.type = type; });
}

void ProxyPageModel::clearPassword() {
  controller_.edit([](Proxy& proxy) {
    proxy.password.clear();
    proxy.clearPassword = true;
  });
}

void ProxyPageModel::typeAddress(const QString& text) {
  controller_.draft([&](Proxy& proxy) { proxy.address = text; });
}

void ProxyPageModel::typePort(const QString& text) {
  controller_.draft([&](Proxy& proxy) { proxy.port = portOrZero(text.toLongLong()); });
}

void ProxyPageModel::typeUser(const QString& text) {
  controller_.draft([&](Proxy& proxy) { proxy.user = text; });
}

void ProxyPageModel::typePassword(const QString& text) {
  controller_.draft([&](Proxy& proxy) {
    proxy.password = text;
    proxy.clearPassword = false;
  });
}

}  // namespace ui
