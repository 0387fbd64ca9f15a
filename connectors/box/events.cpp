#include "connectors/box/events.h"

#include <algorithm>
#include <map>
#include <utility>

namespace box_events {
namespace {

constexpr char kTrash[] = "ITEM_TRASH";
constexpr std::string_view kWantedTypes[] = {"ITEM_CREATE",
                                             "ITEM_UPLOAD",
                                             "ITEM_MOVE",
                                             "ITEM_COPY",
                                             kTrash,
                                             "ITEM_RENAME",
                                             "ITEM_MAKE_CURRENT_VERSION",
                                             "ITEM_MODIFY",
                                             "ITEM_UNDELETE_VIA_TRASH",
                                             "COLLAB_ADD_COLLABORATOR",
                                             "COLLAB_REMOVE_COLLABORATOR"};

}  // namespace

bool Folded::EndsInTrash() const { return latest.type == kTrash; }

std::string WantedTypes() {
  std::string text;
  for (const std::string_view type : kWantedTypes)
    text.append(text.empty() ? "" : ",").append(type);
  return text;
}

std::optional<Event> ReadEvent(const JsonObject& entry) {
  std::string type = entry.TextAt("event_type");
  if (std::ranges::count(kWantedTypes, type) == 0 || entry.TextAt("source/id").empty()) {
    return std::nullopt;
  }
  return Event{std::move(type), entry.TextAt("recorded_at"), entry["source"].Copy()};
}

std::vector<Folded> Fold(std::vector<Event> events) {
  std::ranges::stable_sort(events, {}, &Event::recorded_at);
  std::vector<Folded> items;
  std::map<std::string, size_t> index_of;
  for (Event& event : events) {
    const auto [entry, is_new] = index_of.emplace(event.source.TextAt("id"), items.size());
    Folded& item = is_new ? items.emplace_back() : items[entry->second];
    if (event.type == kTrash) item.trash = event;
    item.latest = std::move(event);
  }
  return items;
}

void SeenEvents::BeginPass() { last_pass_ = std::exchange(this_pass_, {}); }

bool SeenEvents::Add(const std::string& id) {
  return this_pass_.insert(id).second && !last_pass_.contains(id);
}

}  // namespace box_events
