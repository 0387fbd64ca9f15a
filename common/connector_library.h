#pragma once

#include <memory>
#include <optional>
#include <string>

#include "common/protocol.h"

// A loaded connector library. What it doesn't export gives nothing. Its code stays mapped after the
// last holder has let go. Any thread.
class ConnectorLibrary {
 public:
  ConnectorLibrary(void* handle, std::string path);

  const std::string& path() const { return path_; }
  bool Exports(const char* name) const;

  std::optional<std::string> SupportedTypes() const;  // Joined by ";".
  std::optional<int> AuthType() const;                // A PT_AUTH.
  // The descriptions of the sign-in form for that type and of the option form, if there are any.
  std::optional<std::string> AuthForm(const std::string& type) const;
  std::optional<std::string> OptionForm() const;

  // One logger serves all connectors of the library in this process.
  void BindLogger(ILog* log) const;
  void UnbindLogger() const;

  // For the caller to release before `manager` goes. Null on failure.
  IProtocol_V2* NewConnector(IProtocolManager* manager) const;

 private:
  template <class Function>
  Function* Find(const char* name) const;

  const std::unique_ptr<void, int (*)(void*)> handle_;
  const std::string path_;
};
