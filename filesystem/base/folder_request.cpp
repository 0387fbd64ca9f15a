#include "filesystem/base/folder_request.h"

#include <chrono>
#include <thread>
#include <utility>

#include "filesystem/base/interruptible_wait.h"

namespace {

constexpr std::chrono::milliseconds kPause{10};

thread_local std::function<Silence()> t_listen;
thread_local bool t_is_given_up = false;  // For good: some waits may have ended too early.

}  // namespace

FolderRequest::FolderRequest(std::function<Silence()> listen) { t_listen = std::move(listen); }

FolderRequest::~FolderRequest() {
  t_listen = nullptr;
  t_is_given_up = false;
}

bool FolderRequest::IsVain() {
  t_is_given_up = t_is_given_up || (t_listen && t_listen() == Silence::kTooLong);
  return t_is_given_up;
}

void FolderRequest::GiveUp() { t_is_given_up = t_is_given_up || t_listen; }

bool FolderRequest::IsGivenUp() { return t_is_given_up; }

AERROR FolderRequest::Explain(AERROR result) {
  return result == AERROR::CANCEL && t_is_given_up ? AERROR::TIMEDOUT : result;
}

bool FolderRequest::BeginSending(bool* has_waited) {
  for (; t_listen && t_listen() != Silence::kNone; std::this_thread::sleep_for(kPause)) {
    if (IsWaitInterrupted()) return false;
    if (has_waited) *has_waited = true;
  }
  if (t_is_given_up) return false;
  t_listen = nullptr;
  return true;
}
