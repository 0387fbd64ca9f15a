#pragma once

#include <mutex>
#include <string>
#include <vector>

// The functions that want to hear of events. Any thread, and also a receiver while it is called.
class ReceiverList {
 public:
  struct Receiver {
    void (*function)(const char* text, void* context);
    void* context;

    bool operator==(const Receiver&) const = default;
  };

  // One that is there already is not called twice.
  void Add(Receiver receiver);
  // Both wait for a call that runs on another thread; afterwards the receiver is never called.
  void Remove(Receiver receiver);
  void Clear();

  // One after another, in the order in which they were added.
  void Deliver(const std::string& text);

 private:
  bool Contains(Receiver receiver) const;

  std::recursive_mutex mutex_;
  std::vector<Receiver> receivers_;
};
