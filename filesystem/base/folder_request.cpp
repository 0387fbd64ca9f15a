#include "filesystem/base/folder_request.h"

#include <utility>

namespace {

thread_local std::function<bool()> t_is_vain;
thread_local bool t_is_given_up = false;  // For good: some waits may have ended too early.

}  // namespace

FolderRequest::FolderRequest(std::function<bool()> is_vain) { t_is_vain = std::move(is_vain); }

FolderRequest::~FolderRequest() {
  t_is_vain = nullptr;
  t_is_given_up = false;
}

bool FolderRequest::IsVain() {
  t_is_given_up = t_is_given_up || (t_is_vain && t_is_vain());
  return t_is_given_up;
}

void FolderRequest::GiveUp() { t_is_given_up = t_is_given_up || t_is_vain; }

bool FolderRequest::IsGivenUp() { return t_is_given_up; }

AERROR FolderRequest::Explain(AERROR result) {
  return result == AERROR::CANCEL && t_is_given_up ? AERROR::TIMEDOUT : result;
}

bool FolderRequest::BeginSending() {
  if (IsVain()) return false;
  t_is_vain = nullptr;
  return true;
}
