#pragma once

#include <QNetworkProxy>
#include <string>

#include "common/ref_object.h"

// What the proxy page shows. Texts are UTF-8; a type is a number of QNetworkProxy::ProxyType.
struct IProxySetting : IRefObject {
  virtual void Load() = 0;
  virtual void Save() = 0;
  virtual bool GetUseSystem() = 0;
  virtual void SetUseSystem(bool use) = 0;
  virtual int GetType() = 0;
  virtual void SetType(int type) = 0;
  virtual std::string GetAddress() = 0;
  virtual void SetAddress(std::string address) = 0;
  virtual int GetPort() = 0;
  virtual void SetPort(int port) = 0;
  virtual std::string GetUser() = 0;
  virtual void SetUser(std::string user) = 0;
  virtual std::string GetPassword() = 0;
  virtual void SetPassword(std::string password) = 0;
  virtual ~IProxySetting() = default;
};

// Presents one proxy that way. It has no store, and the use of the system's settings is fixed.
class ProxySettingProxy final : public IProxySetting {
 public:
  ProxySettingProxy(bool use_system, QNetworkProxy proxy)
      : proxy_(proxy), use_system_(use_system) {}

  void Release() override { delete this; }
  void Load() override {}
  void Save() override {}
  bool GetUseSystem() override { return use_system_; }
  void SetUseSystem(bool) override {}
  int GetType() override { return proxy_.type(); }
  void SetType(int type) override { proxy_.setType(static_cast<QNetworkProxy::ProxyType>(type)); }
  std::string GetAddress() override { return proxy_.hostName().toStdString(); }
  void SetAddress(std::string address) override { proxy_.setHostName(address.c_str()); }
  int GetPort() override { return proxy_.port(); }
  void SetPort(int port) override { proxy_.setPort(static_cast<quint16>(port)); }
  std::string GetUser() override { return proxy_.user().toStdString(); }
  void SetUser(std::string user) override { proxy_.setUser(user.c_str()); }
  std::string GetPassword() override { return proxy_.password().toStdString(); }
  void SetPassword(std::string password) override { proxy_.setPassword(password.c_str()); }

 private:
  QNetworkProxy proxy_;
  const bool use_system_;
};
