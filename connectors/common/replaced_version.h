#pragma once

#include <functional>
#include <optional>
#include <string>

#include "common/aerror.h"

// What a large upload replaces, or a move deletes that has copied it. Both do so only with their
// last request, long after the host has looked whose the old version is, and somebody may have
// saved another one meanwhile. For services that don't compare versions themselves:
//
//   ReplacedVersion replaced(look, [this] { return unmounting(); });
//   if (const AERROR result = replaced.Note()) return result;
//   ... the parts ...
//   return replaced.Replace(finish);
class ReplacedVersion {
 public:
  // Gives a tag that another content changes. FILE_NOT_FOUND when nothing has the name.
  using Look = std::function<AERROR(std::string& tag)>;

  // No pause is begun once `is_over` answers true.
  ReplacedVersion(Look look, std::function<bool()> is_over)
      : look_(std::move(look)), is_over_(std::move(is_over)) {}
  // For the version of that tag. Without `look` the service compares versions itself.
  ReplacedVersion(Look look, std::string tag) : look_(std::move(look)), tag_(std::move(tag)) {}

  // The version that is there now may be replaced. Without this, none may. RETRY: the host must
  // look again (see HostCall).
  AERROR Note();
  // Runs `finish` unless there is another version by now: ALREADY_EXISTS. When the service is busy
  // it pauses and looks again. TIMEDOUT without an answer: the next attempt takes the same care.
  AERROR Replace(const std::function<AERROR()>& finish);

 private:
  AERROR Find(std::optional<std::string>& tag) const;
  AERROR Check() const;

  const Look look_;
  const std::function<bool()> is_over_;
  std::optional<std::string> tag_;
};
