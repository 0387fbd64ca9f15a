#include "ui/screens/wizard/proxy_form_model.h"

namespace ui {
namespace {

constexpr std::pair<const char*, const char*> kChoices[] = {{"system", ProxySettings::kSystem},
                                                            {"none", ProxySettings::kNone},
                                                            {"http", ProxySettings::kHttp},
                                                            {"socks5", ProxySettings::kSocks5}};

}  // namespace

ProxyFormModel::ProxyFormModel(DriveAddController& run) : run_(run) {
  run.watch(this, &ProxyFormModel::changed);
}

DriveProxyView ProxyFormModel::view() const {
  const ProxySettings& proxy = run_.state().values.proxy;
  QString choice;
  for (const auto& [name, type] : kChoices) {
    if (proxy.storedType() == type) choice = name;
  }
  return {.system = choice == "system",
          .choice = choice == "system" ? "none" : choice,
          .editable = choice == "http" || choice == "socks5",
          .host = proxy.host,
          .port = QString::number(proxy.port),
          .user = proxy.user,
          .password = proxy.password};
}

void ProxyFormModel::choose(const QString& choice) {
  DriveFormValues values = run_.state().values;
  for (const auto& [name, type] : kChoices) {
    if (choice == name) values.proxy.type = type;
  }
  values.proxy.direct = choice == "none";
  run_.setValues(values);
}

void ProxyFormModel::accept() {
  if (run_.state().values.proxy.storedType() == ProxySettings::kNone) choose("none");
}

void ProxyFormModel::setText(const QString& field, const QString& text) {
  DriveFormValues values = run_.state().values;
  if (field == "host") values.proxy.host = text;
  if (field == "port") values.proxy.port = wholeNumberOf(text).value_or(0);
  if (field == "user") values.proxy.user = text;
  if (field == "password") values.proxy.password = text;
  run_.setValues(values);
}

}  // namespace ui
