#include "service/drives/child_link.h"

#include "common/guarded.h"
#include "common/json_object.h"
#include "common/scope_exit.h"

namespace {

// The next message of the handshake, parsed.
std::optional<JsonObject> WaitAndReceiveFromChild(CPipeSession& session) {
  const auto text = session.ReadFromPipe(Deadline::Never());
  if (!text) {
    TS_LOG(ERROR, kLogService, "Failed to read message from child.");
    return std::nullopt;
  }
  auto message = JsonObject::Parse(*text);
  if (!message) TS_LOG(ERROR, kLogService, "Json message parsing error.");
  return message;
}

}  // namespace

ChildLink::ChildLink(const std::string& name)
    : requests_(name + kRequestSession), events_(name + kEventSession) {}

ChildLink::~ChildLink() {
  Close();
  JoinEventReader();
}

bool ChildLink::CreatePipeSession(const CPipeSession::GiveUp& give_up) {
  return requests_.CreatePipe(give_up);
}

bool ChildLink::ConnectPipeSession(const CPipeSession::GiveUp& give_up) {
  return events_.ConnectPipe(give_up);
}

std::optional<int> ChildLink::Handshake(const std::string& drive_record, EventHandler on_event) {
  const ScopeExit admit_requests([this] { EndTurn(); });
  if (!ExpectRequestForDriveInfo()) return std::nullopt;
  {
    const std::lock_guard lock(reader_mutex_);
    event_reader_ = std::thread(&ChildLink::ReadEvents, this, std::move(on_event));
  }
  if (!requests_.WriteToPipe(drive_record)) return std::nullopt;
  return ReceiveMountResult();
}

bool ChildLink::ExpectRequestForDriveInfo() {
  const auto message = WaitAndReceiveFromChild(requests_);
  if (!message) return false;
  if (message->TextAt("cmd") == "request_drive_info") return true;
  TS_LOG(ERROR, kLogService, "Wrong json message. %s",
         message->Find("cmd") ? "Not request_drive_info." : "No cmd.");
  return false;
}

std::optional<int> ChildLink::ReceiveMountResult() {
  const auto message = WaitAndReceiveFromChild(requests_);
  if (!message) return std::nullopt;
  if (const auto result = message->Find("data/result"); result && result->IsNumber()) {
    return static_cast<int>(*result);
  }
  TS_LOG(ERROR, kLogService, "Json message parsing error.");
  return std::nullopt;
}

// Until the session ends, whatever the drive's state: a child that is saving unsent files would
// otherwise stand still on a full pipe.
void ChildLink::ReadEvents(const EventHandler& on_event) {
  while (const auto event = events_.ReadFromPipe(Deadline::Never())) {
    RunGuarded(kLogService, "ProcessChildRequest", [&] { on_event(*event); });
  }
}

std::optional<std::string> ChildLink::Exchange(const std::string& request, Deadline deadline) {
  if (!TakeTurn(deadline)) return std::nullopt;
  const ScopeExit end_turn([this] { EndTurn(); });
  if (!requests_.WriteToPipe(request)) return std::nullopt;
  // The child answers every request, in order: ours is the last of those that it owes.
  ++replies_owed_;
  while (auto reply = requests_.ReadFromPipe(deadline)) {
    if (--replies_owed_ == 0) return reply;
  }
  return std::nullopt;
}

void ChildLink::DrainAndClose() {
  JoinEventReader();
  {
    std::unique_lock lock(turn_mutex_);
    turn_changed_.wait(lock, [this] { return !exchanging_; });
  }
  Close();
  events_.RemoveFiles();
}

void ChildLink::Close() {
  requests_.ClosePipe();
  events_.ClosePipe();
  const std::lock_guard lock(turn_mutex_);
  handshake_over_ = true;
  turn_changed_.notify_all();
}

void ChildLink::JoinEventReader() {
  const std::lock_guard lock(reader_mutex_);
  if (event_reader_.joinable()) event_reader_.join();
}

bool ChildLink::TakeTurn(Deadline deadline) {
  std::unique_lock lock(turn_mutex_);
  const auto is_free = [this] { return handshake_over_ && !exchanging_; };
  if (!turn_changed_.wait_for(lock, deadline.Left(), is_free)) return false;
  exchanging_ = true;
  return true;
}

void ChildLink::EndTurn() {
  const std::lock_guard lock(turn_mutex_);
  handshake_over_ = true;
  exchanging_ = false;
  turn_changed_.notify_all();
}
