#pragma once

#include <condition_variable>
#include <functional>
#include <mutex>
#include <optional>
#include <string>
#include <thread>

#include "service/pipe/pipe_session.h"

// The parent's end of the two pipe sessions to one drive's child: one request at a time on the
// first, and a thread that takes the child's events from the second. Any thread.
class ChildLink {
 public:
  using EventHandler = std::function<void(const std::string& event)>;

  explicit ChildLink(const std::string& name);
  ~ChildLink();

  // Once, in this order. The child is starting meanwhile.
  bool CreatePipeSession(const CPipeSession::GiveUp& give_up);
  bool ConnectPipeSession(const CPipeSession::GiveUp& give_up);
  // Hands the child its drive record and waits, without a limit, for the result of its mount.
  // Nothing when the exchange failed. Events go to `on_event` from here on, until the link ends.
  std::optional<int> Handshake(const std::string& drive_record, EventHandler on_event);

  // The child's reply; nothing when the child is gone or the time is over. A request made during
  // the handshake waits for its end. A late reply is never taken for that of a later request.
  std::optional<std::string> Exchange(const std::string& request, Deadline deadline);

  bool IsConnected() const { return requests_.IsConnected() && events_.IsConnected(); }

  // For a child that has ended: lets the reply and the events that it left in the pipes be taken,
  // then closes.
  void DrainAndClose();
  // Ends every wait at once. A living child takes it for the loss of its parent, and unmounts.
  void Close();

 private:
  bool ExpectRequestForDriveInfo();
  std::optional<int> ReceiveMountResult();
  void ReadEvents(const EventHandler& on_event);
  void JoinEventReader();
  bool TakeTurn(Deadline deadline);
  void EndTurn();

  CPipeSession requests_, events_;

  std::mutex turn_mutex_;
  std::condition_variable turn_changed_;
  bool handshake_over_ = false;
  bool exchanging_ = false;
  int replies_owed_ = 0;  // Belongs to whoever has the turn.

  std::mutex reader_mutex_;
  std::thread event_reader_;
};
