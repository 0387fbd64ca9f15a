#pragma once

#include <string>

#include "connectors/tests/fake/service.h"

namespace fake {

// The account behind fake_client.cpp. The two speak a protocol of their own, not MEGA's, so that a
// mounted drive's process and the test see the same files. A call is named by its path: "/login",
// "/move", "/upload". As on the service, a folder may hold a name twice.
class Mega : public Service {
 public:
  static constexpr char kUser[] = "tess@example.com";
  static constexpr char kPassword[] = "password-of-tess";

  Mega();

  // Makes a call end with that error code of the SDK.
  static Response Error(int code);
  void RequireSecondFactor(std::string code);
  // Ends all sessions, too.
  void ChangePassword(std::string password);

 private:
  void Call(const std::string& name, std::function<Value(const Request&)> function);
  Item Need(const Request& request, const char* argument) const;
  Value Login(const Request& request);
  Value Upload(const Request& request);

  std::string second_factor_;
  std::string password_ = kPassword;
  bool has_session_ = false;
};

// Hosts load plug-ins from the bundle only. Inside the sandbox, and nowhere else, the one with the
// stand-in for the SDK is laid over the shipped one. Its test NEEDS store_mega_in_memory.
void UseMegaInMemory();

}  // namespace fake
