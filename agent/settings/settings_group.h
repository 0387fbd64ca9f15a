#pragma once

#include <mutex>
#include <string>

#include "common/json_object.h"

namespace agent {

// Whether each member of `values` that `model` also has is of that one's kind: a text, a flag, or a
// whole number that is not negative.
bool HasKindsOf(const JsonObject& values, const JsonObject& model);

// One group of keys of tsagent.conf, as an object of texts, flags and whole numbers. Any thread.
class SettingsGroup {
 public:
  // The members of `defaults` are the group's keys. They hold, and can't be changed, when the file
  // is there but can't be read.
  SettingsGroup(const char* name, const JsonObject& defaults);

  JsonObject Get() const;
  // Takes those of its keys that `changes` has. False, with nothing changed, when the file can't be
  // written.
  [[nodiscard]] bool Set(const JsonObject& changes);

 private:
  const char* const name_;
  bool unread_ = false;
  mutable std::mutex mutex_;
  JsonObject values_;
};

}  // namespace agent
