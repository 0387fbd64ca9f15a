#include "filesystem/base/folder_request.h"

#include <utility>

namespace {

thread_local const std::function<bool()>* t_is_vain = nullptr;
thread_local bool t_is_given_up = false;  // For good: some waits may have ended too early.

}  // namespace

FolderRequest::FolderRequest(std::function<bool()> is_vain) : is_vain_(std::move(is_vain)) {
  t_is_vain = &is_vain_;
}

FolderRequest::~FolderRequest() {
  static_cast<void>(is_vain_());  // It also notes a long wait, if nothing has asked before.
  t_is_vain = nullptr;
  t_is_given_up = false;
}

bool FolderRequest::IsVain() {
  t_is_given_up = t_is_given_up || (t_is_vain && (*t_is_vain)());
  return t_is_given_up;
}

bool FolderRequest::IsGivenUp() { return t_is_given_up; }

AERROR FolderRequest::Explain(AERROR result) {
  return result == AERROR::CANCEL && t_is_given_up ? AERROR::TIMEDOUT : result;
}

bool FolderRequest::BeginSending() {
  if (IsVain()) return false;
  t_is_vain = nullptr;
  return true;
}
