#include "service/fskit/tsfsctl_serving.h"

#include <algorithm>

namespace tsfsctl {
namespace {

constexpr size_t kEnvelopeSize = 64;

}  // namespace

bool RequestTable::Begin(RequestId id, platform::TimePoint now) {
  Gc(now);
  if (entries_.size() >= kMostRequests) return false;
  entries_[id] = {};
  return true;
}

void RequestTable::Gc(platform::TimePoint now) {
  std::erase_if(entries_, [now](const auto& entry) {
    return entry.second.reply && now - entry.second.completed > kReplyLifetime;
  });
}

void RequestTable::Complete(RequestId id, std::string reply) {
  entries_[id] = {std::move(reply), platform::Now()};
}

const std::string* RequestTable::Take(RequestId id) const {
  const auto entry = entries_.find(id);
  return entry != entries_.end() && entry->second.reply ? &*entry->second.reply : nullptr;
}

void EventRing::Push(std::string text, EventKind kind) {
  bytes_ += text.size();
  events_.push_back({std::move(text), kind});
  Evict();
}

void EventRing::Evict() {
  // Each event also costs a comma.
  while (events_.size() > kMostEvents || bytes_ + events_.size() + kEnvelopeSize > kChunkSize) {
    auto victim = std::ranges::find(events_, EventKind::kDroppable, &Event::kind);
    if (victim == events_.end()) victim = events_.begin();
    bytes_ -= victim->text.size();
    events_.erase(victim);
    ++dropped_;
  }
}

std::string EventRing::Drain() {
  std::string text = R"({"events":[)";
  for (const Event& event : events_) {
    if (&event != &events_.front()) text += ',';
    text += event.text;
  }
  text += R"(],"dropped":)" + std::to_string(dropped_) + "}";
  *this = {};
  return text;
}

}  // namespace tsfsctl
