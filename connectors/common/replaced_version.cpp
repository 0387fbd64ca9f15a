#include "connectors/common/replaced_version.h"

#include "common/http/backoff.h"
#include "common/http/host_call.h"

AERROR ReplacedVersion::Note() {
  const HostCall::FreshLook look;
  if (const AERROR result = Find(tag_)) return result;
  // What is told late somebody may have saved since the host has looked.
  if (HostCall::Current().GoesBack()) return AERROR::RETRY;
  HostCall::Current().EndLook();  // Until Replace, nothing is replaced.
  return AERROR::SUCCESS;
}

AERROR ReplacedVersion::Replace(const std::function<AERROR()>& finish) {
  for (BusyPauses pauses;;) {
    const HostCall::FreshLook look;
    AERROR result = Check();
    if (result == AERROR::SUCCESS) result = finish();
    if (result != AERROR::RETRY) return result;
    if (!pauses.Wait(is_over_)) return AERROR::TIMEDOUT;
  }
}

AERROR ReplacedVersion::Find(std::optional<std::string>& tag) const {
  std::string found;
  const AERROR result = look_(found);
  if (result == AERROR::SUCCESS) tag = std::move(found);
  return result == AERROR::FILE_NOT_FOUND ? AERROR::SUCCESS : result;
}

AERROR ReplacedVersion::Check() const {
  if (!look_) return AERROR::SUCCESS;
  std::optional<std::string> now;
  const AERROR result = Find(now);
  if (result != AERROR::SUCCESS) return result == AERROR::RETRY ? result : AERROR::TIMEDOUT;
  return !now || now == tag_ ? AERROR::SUCCESS : AERROR::ALREADY_EXISTS;
}
