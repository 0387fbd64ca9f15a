#pragma once

#include "ui/state/completer.h"

namespace ui {

// Keeps the opening and the closing of a library's one session apart, in the order of asking.
// Event loop only.
class NativeQueue {
 public:
  // A place in the queue, from its making. The next one's turn comes when it is destroyed, which
  // must not be before its own Wait() has ended.
  class Turn {
   public:
    explicit Turn(NativeQueue& queue) : previous_(std::exchange(queue.tail_, over_)) {}
    Turn(const Turn&) = delete;
    ~Turn() { over_.Complete(); }

    Task<> Wait() const { return previous_.Wait(); }

   private:
    const Completer<> over_;
    const Completer<> previous_;
  };

  NativeQueue() { tail_.Complete(); }

 private:
  Completer<> tail_;
};

}  // namespace ui
