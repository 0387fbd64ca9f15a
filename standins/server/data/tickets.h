#pragma once

#include <chrono>
#include <list>
#include <optional>
#include <string>

#include "standins/server/data/secrets.h"

namespace server {

// Values that wait a short time under a secret name; a restart forgets them. Anybody can have one
// made, so their number is limited: the oldest gives way.
template <class Value>
class Tickets {
 public:
  explicit Tickets(std::chrono::milliseconds lifetime) : lifetime_(lifetime) {}

  // Returns the name.
  std::string Issue(Value value) {
    if (tickets_.size() == kMost) tickets_.pop_front();
    tickets_.push_back({NewSecret(), Clock::now() + lifetime_, std::move(value)});
    return tickets_.back().name;
  }

  // `fits` is given a name and its value.
  template <class Predicate>
  bool Any(Predicate fits) {
    return FirstThat(fits) != tickets_.end();
  }
  std::optional<Value> Find(const std::string& name) {
    const auto found = FirstThat(Named(name));
    return found == tickets_.end() ? std::nullopt : std::optional(found->value);
  }

  // A ticket can be taken once.
  template <class Predicate>
  std::optional<Value> TakeIf(Predicate fits) {
    const auto found = FirstThat(fits);
    if (found == tickets_.end()) return std::nullopt;
    Value value = std::move(found->value);
    tickets_.erase(found);
    return value;
  }
  std::optional<Value> Take(const std::string& name) { return TakeIf(Named(name)); }

 private:
  using Clock = std::chrono::steady_clock;
  static constexpr size_t kMost = 1024;

  struct Ticket {
    std::string name;
    Clock::time_point end;
    Value value;
  };

  static auto Named(const std::string& wanted) {
    return [&wanted](const std::string& name, const Value&) { return SameSecret(name, wanted); };
  }

  template <class Predicate>
  auto FirstThat(Predicate fits) {
    while (!tickets_.empty() && tickets_.front().end <= Clock::now()) tickets_.pop_front();
    auto ticket = tickets_.begin();
    while (ticket != tickets_.end() && !fits(ticket->name, ticket->value)) ++ticket;
    return ticket;
  }

  const std::chrono::milliseconds lifetime_;
  std::list<Ticket> tickets_;  // Oldest first.
};

}  // namespace server
