// Lets flows do something one at a time, in the order of asking. A flow may outlive the queue.
// Event loop only.
#pragma once

#include "ui/state/completer.h"

namespace ui {

class TurnQueue {
 public:
  // A place in the queue, from its making. The next one's turn comes when it is destroyed, which
  // must not be before its own wait() has ended.
  class Turn {
   public:
    explicit Turn(TurnQueue& queue) : previous_(std::exchange(queue.tail_, over_)) {}
    Turn(const Turn&) = delete;
    ~Turn() { over_.complete(); }

    Task<> wait() const { return previous_.wait(); }

   private:
    const Completer<> over_;
    const Completer<> previous_;
  };

  TurnQueue() { tail_.complete(); }

 private:
  Completer<> tail_;
};

}  // namespace ui
