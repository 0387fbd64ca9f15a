#pragma once

#include <gtest/gtest.h>

#include <mutex>
#include <vector>

#include "common/control/server_session.h"
#include "common/files.h"
#include "common/path.h"
#include "common/places.h"
#include "platform/profile.h"
#include "tests/support/support.h"

// A control server on a port of its own, which it writes into that file of the user's settings.
class ControlServer {
 public:
  ControlServer(const char* ini_name, CZServerSession::ParseFunction answer)
      : ini_path_(GetSettingsPath(ini_name)) {
    session_.SetParseFunction(std::move(answer));
    const int port = session_.Start(test::FreePort());
    EXPECT_TRUE(CreateDirectoryRecursively(ParentPath(ini_path_)) &&
                WritePrivateProfileString("NET", "PORT", std::to_string(port), ini_path_));
  }
  ~ControlServer() { session_.Stop(); }

  void Publish(const std::string& event) { session_.Publish(event); }

 private:
  const std::string ini_path_;
  CZServerSession session_;
};

// The events that a receiver has been given.
class EventLog {
 public:
  void Add(const char* event) {
    const std::lock_guard lock(mutex_);
    events_.emplace_back(event);
  }
  std::vector<std::string> All() const {
    const std::lock_guard lock(mutex_);
    return events_;
  }
  bool Await(size_t count) const {
    return test::Eventually([&] { return All().size() >= count; });
  }

 private:
  mutable std::mutex mutex_;
  std::vector<std::string> events_;
};
