#include "clientlib/receiver_list.h"

#include <algorithm>

void ReceiverList::Add(Receiver receiver) {
  const std::lock_guard lock(mutex_);
  if (!Contains(receiver)) receivers_.push_back(receiver);
}

void ReceiverList::Remove(Receiver receiver) {
  const std::lock_guard lock(mutex_);
  std::erase(receivers_, receiver);
}

void ReceiverList::Clear() {
  const std::lock_guard lock(mutex_);
  receivers_.clear();
}

void ReceiverList::Deliver(const std::string& text) {
  const std::lock_guard lock(mutex_);
  // Over a copy: a receiver may change the list.
  for (const Receiver& receiver : std::vector(receivers_)) {
    if (Contains(receiver)) receiver.function(text.c_str(), receiver.context);
  }
}

bool ReceiverList::Contains(Receiver receiver) const {
  return std::ranges::find(receivers_, receiver) != receivers_.end();
}
