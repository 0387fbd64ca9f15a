#include "common/http/host_call.h"

#include <utility>

namespace {

thread_local HostCall* t_current = nullptr;

// Outlives the calls, as the host repeats one that goes back.
struct LastChange {
  std::string file;
  bool goes_back = false, had_gone_back = false;
};
thread_local LastChange t_last;

}  // namespace

HostCall& HostCall::Current() {
  static thread_local HostCall of_no_host;
  return t_current ? *t_current : of_no_host;
}

HostCall::HostCall(const Terms& terms)
    : outer_(&Current()),
      looked_at_(terms.has_looked ? platform::Now() : outer_->looked_at_),
      is_in_haste_(terms.is_in_haste || outer_->is_in_haste_),
      transfer_(outer_->transfer_) {
  t_current = this;
  if (!terms.file) return;
  if (std::exchange(t_last.file, terms.file->id) != terms.file->id) t_last.had_gone_back = false;
  t_last.goes_back = false;
}

HostCall::~HostCall() {
  if (!outer_) return;
  t_current = outer_;
  if (!looked_at_) outer_->EndLook();
  if (was_busy_) outer_->was_busy_ = was_busy_;
}

bool HostCall::GoesBack(bool is_late) {
  is_late |= looked_at_ && platform::Now() - *looked_at_ >= std::chrono::seconds(3);
  return t_last.goes_back = is_late && !t_last.goes_back && !t_last.had_gone_back;
}

AERROR HostCall::OrBusy(AERROR result) const {
  const bool is_vague =
      result == AERROR::FAILED || result == AERROR::TIMEDOUT || result == AERROR::CAN_NOT_MAKE;
  return is_vague && was_busy() ? AERROR::RETRY : result;
}

AERROR HostCall::OrGoneBack(AERROR result) {
  if (result == AERROR::PENDING) return result;  // A rename may be made as a move.
  t_last.had_gone_back = result == AERROR::RETRY && t_last.goes_back;
  return t_last.had_gone_back ? AERROR::PENDING : result;
}

HostCall::FreshLook::FreshLook(bool has_looked) {
  if (has_looked) call_.looked_at_ = platform::Now();
}

HostCall::FreshLook::~FreshLook() {
  if (call_.looked_at_) call_.looked_at_ = outer_;
}
