// What the serving side of the control channel keeps. Its owner serialises access.
#pragma once

#include <deque>

#include "platform/clock.h"
#include "service/fskit/tsfsctl.h"

namespace tsfsctl {

// The requests that are being served, and the replies that have not been released yet.
class RequestTable {
 public:
  static constexpr size_t kMostRequests = 32;
  static constexpr std::chrono::seconds kReplyLifetime{60};

  // False, with nothing changed, when the table is full.
  bool Begin(RequestId id, platform::TimePoint now);
  // Forgets the replies that nobody has come for.
  void Gc(platform::TimePoint now);
  void Complete(RequestId id, std::string reply);
  // The reply, which stays in the table; null while there is none.
  const std::string* Take(RequestId id) const;
  bool Exists(RequestId id) const { return entries_.contains(id); }
  bool Remove(RequestId id) { return entries_.erase(id) != 0; }

 private:
  struct Entry {
    std::optional<std::string> reply;
    platform::TimePoint completed;
  };

  std::map<RequestId, Entry> entries_;
};

enum class EventKind { kDroppable, kImportant };

// The events that wait for the service: never more than fit into the events slot.
class EventRing {
 public:
  static constexpr size_t kMostEvents = 512;

  // `text` is one JSON object. To make room the oldest events go, droppable ones first.
  void Push(std::string text, EventKind kind);
  // {"events":[...],"dropped":n}; the ring starts afresh.
  std::string Drain();

 private:
  struct Event {
    std::string text;
    EventKind kind;
  };

  void Evict();

  std::deque<Event> events_;
  size_t bytes_ = 0;
  size_t dropped_ = 0;
};

}  // namespace tsfsctl
