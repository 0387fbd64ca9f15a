#pragma once

#include <thread>

#include "common/log.h"

// Runs one job of a thread that must outlive a bad one. False when the job threw; that is logged
// by the job's name only, since an exception's text may quote a message with secrets in it.
template <class Job>
bool RunGuarded(const char* tag, const char* name, Job&& job) {
  try {
    job();
    return true;
  } catch (...) {
    TS_LOG(ERROR, tag, "%s exception", name);
    return false;
  }
}

// The same on a thread of its own that nobody waits for: so the job must own all that it uses.
template <class Job>
void RunDetached(const char* tag, const char* name, Job job) {
  RunGuarded(tag, name, [&] {
    std::thread([tag, name, job = std::move(job)] { RunGuarded(tag, name, job); }).detach();
  });
}
