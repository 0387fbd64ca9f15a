#include "common/process_waiter.h"

#include <semaphore.h>
#include <signal.h>

#include <cerrno>
#include <thread>

namespace {

sem_t g_sigterm_arrived;

// A handler may not touch a mutex, so a thread passes the news on.
void sigterm_handler(int) {
  const int saved_errno = errno;
  sem_post(&g_sigterm_arrived);
  errno = saved_errno;
}

}  // namespace

ProcessWaiter& ProcessWaiter::GetInstance() {
  static auto* const instance = new ProcessWaiter;
  return *instance;
}

void ProcessWaiter::NotifyOnSigterm() {
  sem_init(&g_sigterm_arrived, 0, 0);
  struct sigaction action {};
  action.sa_handler = sigterm_handler;
  action.sa_flags = SA_RESTART;
  sigaction(SIGTERM, &action, nullptr);
  std::thread([] {
    while (sem_wait(&g_sigterm_arrived) != 0) {
    }
    GetInstance().Notify();
  }).detach();
  // The threads that this one makes from now on leave the signal to that one. Under the thread
  // sanitizer one that waits for a child would keep the news to itself until the child ends.
  sigset_t sigterm;
  sigemptyset(&sigterm);
  sigaddset(&sigterm, SIGTERM);
  pthread_sigmask(SIG_BLOCK, &sigterm, nullptr);
}

void ProcessWaiter::Wait() const {
  while (!WaitFor(std::chrono::hours(24))) {
  }
}
