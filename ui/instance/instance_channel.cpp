#include "ui/instance/instance_channel.h"

#include <fcntl.h>
#include <poll.h>
#include <sys/file.h>

#include <system_error>

#include "common/deadline.h"
#include "common/files.h"
#include "common/path.h"
#include "common/places.h"
#include "common/text.h"
#include "platform/system.h"
#include "platform/unicode.h"
#include "platform/user_socket.h"
#include "ui/log/ts_log.h"
#include "ui/state/event_loop.h"

namespace ui {
namespace {

using namespace std::chrono_literals;
using platform::Received;

constexpr auto kPeerLimit = 1s;
constexpr size_t kLongestLine = 1024 * 1024;

bool IsPermissionError(int error) { return error == EPERM || error == EACCES; }

// Two starts at one moment would both find the socket dead, and the second would remove the
// first's new one. Where the lock can't be had, the start goes on without it.
platform::UniqueFd TakeTurnToAcquire() {
  const std::string path = GetSettingsPath("instance.lock");
  if (!CreateDirectoryRecursively(ParentPath(path))) return {};
  platform::UniqueFd lock(open(path.c_str(), O_RDWR | O_CREAT | O_CLOEXEC, 0600));
  const Deadline deadline(3 * kPeerLimit);
  while (lock && flock(lock.get(), LOCK_EX | LOCK_NB) != 0 && !deadline.HasPassed()) {
    std::this_thread::sleep_for(5ms);
  }
  return lock;
}

}  // namespace

InstanceChannel::InstanceChannel(std::string path) : path_(std::move(path)) {}

InstanceChannel::~InstanceChannel() { close(); }

SingleInstanceResult InstanceChannel::acquire() {
  if (closed_) throw std::logic_error("close() 한 InstanceChannel 은 재사용할 수 없다");
  const platform::UniqueFd turn = TakeTurnToAcquire();
  bool no_permission = false, stranger = false;
  if (PrimaryAnswers(no_permission, stranger)) return SingleInstanceResult::secondary;
  if (stranger) return Deny();

  listener_ = platform::ListenForOwnUser(path_);
  if (!listener_) {
    no_permission |= IsPermissionError(errno);
    TsLog::w("app", "인스턴스 소켓이 남아 있다 — 지우고 다시 연다", platform::ErrorText(errno));
    if (unlink(path_.c_str()) != 0) no_permission |= IsPermissionError(errno);
    listener_ = platform::ListenForOwnUser(path_);
  }
  if (!listener_) {
    if (no_permission || IsPermissionError(errno)) return Deny();
    throw std::system_error(errno, std::generic_category(), path_);
  }
  server_ = std::thread(&InstanceChannel::Serve, this);
  status_ = "인스턴스 채널 열림 " + QString::fromStdString(path_);
  TsLog::m("app", status_);
  return SingleInstanceResult::primary;
}

SingleInstanceResult InstanceChannel::Deny() {
  status_ = "인스턴스 소켓이 권한으로 막혔다 — 샌드박스 안 실행일 수 있다(68212). 창 없이 끝낸다 " +
            QString::fromStdString(path_);
  return SingleInstanceResult::denied;
}

bool InstanceChannel::PrimaryAnswers(bool& no_permission, bool& stranger) const {
  const platform::UniqueFd probe = platform::ConnectToOwnUser(path_, kPeerLimit, &stranger);
  if (!probe || !platform::SendAll(probe.get(), "ping\n", kPeerLimit)) {
    no_permission = IsPermissionError(errno);
    return false;
  }
  const Deadline deadline(kPeerLimit);
  std::string answer;
  while (answer.find('\n') == answer.npos) {
    const std::chrono::milliseconds left(deadline.LeftMs());
    if (left == 0ms || platform::Receive(probe.get(), answer, left) != Received::kBytes) break;
  }
  if (answer.empty()) return false;
  if (Trimmed(answer.substr(0, answer.find('\n'))) == "tsinst " + path_) return true;
  TsLog::w("app", "인스턴스 소켓에 다른 프로그램이 있다 — 단일 인스턴스 미보장");
  return false;
}

void InstanceChannel::Serve() {
  struct Client {
    platform::UniqueFd socket;
    std::string unfinished;
  };
  std::vector<Client> clients;
  while (true) {
    std::vector<pollfd> events{{stop_.fd(), POLLIN, 0}, {listener_.get(), POLLIN, 0}};
    for (const Client& client : clients) events.push_back({client.socket.get(), POLLIN, 0});
    if (poll(events.data(), events.size(), -1) < 0) continue;
    if (events[0].revents) return;
    for (size_t i = 0; i < clients.size(); ++i) {
      Client& client = clients[i];
      if (events[i + 2].revents && !ReadLines(client.socket.get(), client.unfinished)) {
        client.socket.reset();
      }
    }
    std::erase_if(clients, [](const Client& client) { return !client.socket; });
    if (!events[1].revents) continue;
    if (platform::UniqueFd socket = platform::AcceptOwnUser(listener_.get())) {
      clients.push_back({std::move(socket)});
    } else if (errno != EAGAIN) {
      TsLog::w("app", "인스턴스 소켓 오류", platform::ErrorText(errno));
      std::this_thread::sleep_for(100ms);  // Out of descriptors.
    }
  }
}

bool InstanceChannel::ReadLines(int connection, std::string& unfinished) {
  const Received received = platform::Receive(connection, unfinished);
  if (received == Received::kError) return false;
  if (received == Received::kEnd) unfinished += '\n';
  std::vector<std::string> lines = tokenize(unfinished, '\n');
  unfinished = std::move(lines.back());
  lines.pop_back();
  for (const std::string& line : lines) {
    if (!platform::IsUtf8(line)) return false;
    HandleLine(connection, Trimmed(line));
  }
  return received != Received::kEnd && unfinished.size() <= kLongestLine;
}

void InstanceChannel::HandleLine(int connection, const std::string& line) {
  if (line.empty()) return;
  if (line == "ping") {
    // Who doesn't read the answer has no use for it.
    std::ignore = platform::SendAll(connection, "tsinst " + path_ + "\n", 0ms);
    return;
  }
  const std::optional<InstanceOp> op = decodeInstanceOp(line);
  if (!op) {
    const QString echo = line.starts_with('{') ? "" : ": " + QString::fromStdString(line);
    return TsLog::d("app", "모르는 인스턴스 op 무시" + echo);
  }
  TsLog::m("app", QString("인스턴스 op 수신 ") + op->name());
  if (!op->path.empty())
    TsLog::v("app", "잠긴 파일 목록 경로: " + QString::fromStdString(op->path));
  const std::lock_guard lock(mutex_);
  handler_ ? Post(*op) : held_.push_back(*op);
}

void InstanceChannel::Post(const InstanceOp& op) {
  PostToLoop([wanted = std::weak_ptr(handler_), op] {
    if (const auto handler = wanted.lock()) (*handler)(op);
  });
}

void InstanceChannel::listen(std::function<void(const InstanceOp&)> handler) {
  const std::lock_guard lock(mutex_);
  handler_ = std::make_shared<Handler>(std::move(handler));
  for (const InstanceOp& op : std::exchange(held_, {})) Post(op);
}

void InstanceChannel::sendToPrimary(const InstanceOp& op) const {
  const platform::UniqueFd primary = platform::ConnectToOwnUser(path_, kPeerLimit);
  if (primary && platform::SendAll(primary.get(), encodeInstanceOp(op) + "\n", kPeerLimit)) return;
  const std::string error = platform::ErrorText(errno);
  TsLog::w("app", QString("인스턴스에 %1 전달 실패").arg(op.name()), error);
}

void InstanceChannel::close() {
  closed_ = true;
  stop_.Signal();
  if (server_.joinable()) server_.join();
  listener_.reset();
  handler_.reset();
}

}  // namespace ui
