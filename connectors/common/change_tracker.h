#pragma once

#include <chrono>
#include <condition_variable>
#include <functional>
#include <mutex>
#include <thread>

#include "connectors/common/shown_items.h"
#include "connectors/common/sink_link.h"

// Decides when a connector reads its service's changes, and owns the thread that does it. A failure
// never ends that thread. Thread-safe.
class ChangeTracker {
 public:
  static constexpr std::chrono::seconds kPollInterval{6};

  // Reads all changes since the last pass and reports them. Passes run one at a time, so the
  // connector's cursor needs no lock if only they touch it. A pass must not report while it holds a
  // lock that a listing takes: the host holds its folder's lock while it lists.
  using Pass = std::function<AERROR(ChangeReport& report)>;
  // Blocks until the service says something. SUCCESS or TIMEDOUT: a pass follows. RETRY: nothing
  // has changed. Anything else is a failure. It must return when the connector is being released.
  using Wait = std::function<AERROR()>;

  explicit ChangeTracker(Pass pass) : pass_(std::move(pass)) {}
  ~ChangeTracker() { Stop(); }

  // These two start the thread; once it runs they only replace the sink.
  void Poll(IFileChanges* sink);
  void LongPoll(IFileChanges* sink, Wait wait);
  // The host takes its sink back: no report reaches it once this returns. Gives FAILED, which is
  // what SetChangesCallback answers to a null sink.
  AERROR Detach();

  // For a tracker that polls: whether it does so unasked, and the request for a pass now, which is
  // repeated until one succeeds.
  void SetPolling(bool on);
  void Wake();

  // One pass on the caller's thread, to the thread's sink or else to `sink`. FAILED without either.
  AERROR RunPass(IFileChanges* sink = nullptr);

  // Joins the thread. Make the connector's requests end first.
  void Stop();

  ShownItems& shown() { return shown_; }

 private:
  void Start(IFileChanges* sink, std::function<void()> loop);
  void PollLoop();
  void LongPollLoop(const Wait& wait);
  bool AwaitTurn();
  bool Pause(std::chrono::nanoseconds time);

  const Pass pass_;
  ShownItems shown_;
  SinkLink sink_;
  std::mutex pass_mutex_;  // taken by nothing but passes

  std::mutex mutex_;  // guards all below
  std::condition_variable changed_;
  bool polling_ = true;
  bool woken_ = false;
  bool stopped_ = false;
  std::thread thread_;
};
