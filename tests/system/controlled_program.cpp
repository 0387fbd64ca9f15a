#include "tests/system/controlled_program.h"

#include <gtest/gtest.h>
#include <sys/wait.h>

#include <algorithm>
#include <csignal>
#include <utility>

#include "common/places.h"
#include "tests/support/support.h"

namespace test {
namespace {

constexpr std::chrono::seconds kReplyTimeout{120}, kEventTimeout{60};

bool Matches(const JsonObject& value, const JsonObject& pattern) {
  if (!pattern.IsObject()) return value.ToText() == pattern.ToText();
  return value.IsObject() && std::ranges::all_of(pattern.GetKeys(), [&](const std::string& key) {
           return Matches(value[key], pattern[key]);
         });
}

}  // namespace

ControlledProgram::ControlledProgram(std::string program, const char* ini_name, int exit_status)
    : program_(std::move(program)), ini_name_(ini_name), exit_status_(exit_status) {}

void ControlledProgram::Start() {
  pid_ = StartApart(program_, {"-d"});
  client_ = std::make_unique<CZClientSession>(GetSettingsPath(ini_name_));
  const auto keep = [this](const std::string& text) {
    const auto message = JsonObject::Parse(text);
    EXPECT_TRUE(message) << "a broken event: " << text;
    const std::lock_guard lock(mutex_);
    events_.push_back({message.value_or(JsonObject())});
    event_arrived_.notify_all();
  };
  if (pid_ < 0 || !Eventually([&] { return client_->Subscribe(keep, Deadline(kReplyTimeout)); })) {
    throw std::runtime_error(program_ + " does not answer");
  }
}

void ControlledProgram::Stop(int signal) {
  if (pid_ <= 0) return;
  int status = 0;
  EXPECT_EQ(waitpid(pid_, &status, WNOHANG), 0) << program_ << " had ended, status " << status;
  kill(pid_, signal);
  waitpid(std::exchange(pid_, 0), &status, 0);
  if (signal == SIGTERM) {
    EXPECT_TRUE(WIFEXITED(status) && WEXITSTATUS(status) == exit_status_) << status;
  }
}

std::string ControlledProgram::Send(const std::string& text) {
  return client_->Request(text, Deadline(kReplyTimeout)).value_or("");
}

JsonObject ControlledProgram::Request(const JsonObject& request) {
  const auto reply = JsonObject::Parse(Send(request.ToText()));
  return reply ? (*reply)["data"].Copy() : JsonObject();
}

JsonObject ControlledProgram::AwaitEvent(const JsonObject& pattern) {
  std::unique_lock lock(mutex_);
  size_t next = 0;
  const bool found = event_arrived_.wait_for(lock, kEventTimeout, [&] {
    while (next < events_.size() &&
           (events_[next].taken || !Matches(events_[next].message, pattern))) {
      ++next;
    }
    return next < events_.size();
  });
  EXPECT_TRUE(found) << "no event like " << pattern.ToText();
  if (!found) return {};
  events_[next].taken = true;
  return events_[next].message;
}

JsonObject ControlledProgram::AwaitFsEvent(const JsonObject& data) {
  return AwaitEvent(JsonOf({{"cmd", "fs_event"}, {"data", data}}))["data"].Copy();
}

std::vector<JsonObject> ControlledProgram::Events(const JsonObject& pattern) {
  const std::lock_guard lock(mutex_);
  std::vector<JsonObject> matching;
  for (const Event& event : events_) {
    if (Matches(event.message, pattern)) matching.push_back(event.message);
  }
  return matching;
}

}  // namespace test
