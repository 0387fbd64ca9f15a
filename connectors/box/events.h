// Box's event stream comes out of order, repeats itself, and tells of one item many times.
#pragma once

#include <optional>
#include <string>
#include <unordered_set>
#include <vector>

#include "common/json_object.h"

namespace box_events {

struct Event {
  std::string type;
  std::string recorded_at;
  JsonObject source;  // the item as it was then
};

// All that a batch says about one item.
struct Folded {
  Event latest;
  std::optional<Event> trash;  // the latest of that kind

  bool EndsInTrash() const;
};

// The kinds that change what a drive shows, joined by ",".
std::string WantedTypes();

// Nothing for an entry of another kind, or without an item.
std::optional<Event> ReadEvent(const JsonObject& entry);

// One entry for each item, in the order of their earliest events.
std::vector<Folded> Fold(std::vector<Event> events);

// Knows an event for the pass that saw it and the next one.
class SeenEvents {
 public:
  void BeginPass();
  // Whether the event is new.
  bool Add(const std::string& id);

 private:
  std::unordered_set<std::string> last_pass_;
  std::unordered_set<std::string> this_pass_;
};

}  // namespace box_events
