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
// Desktops wait as long before they call a window hung. A healthy one may have to come back from
// swap first.
constexpr auto kLoopLimit = 5s;
constexpr size_t kLongestLine = 1024 * 1024;

bool isPermissionError(int error) { return error == EPERM || error == EACCES; }

// Two starts at one moment would both find the socket dead, and the second would remove the
// first's new one. Where the lock can't be had, the start goes on without it.
platform::UniqueFd takeTurnToAcquire() {
  const std::string path = GetSettingsPath("instance.lock");
  if (!CreateDirectoryRecursively(ParentPath(path))) return {};
  platform::UniqueFd lock(open(path.c_str(), O_RDWR | O_CREAT | O_CLOEXEC, 0600));
  const Deadline deadline(kLoopLimit + 3 * kPeerLimit);
  while (lock && flock(lock.get(), LOCK_EX | LOCK_NB) != 0 && !deadline.HasPassed()) {
    std::this_thread::sleep_for(5ms);
  }
  return lock;
}

}  // namespace

// What later starts want of the event loop.
struct InstanceChannel::Errands {
  struct Errand {
    std::optional<InstanceOp> op;  // Without one, `asker` wants to know whether we are there.
    Connection asker;
  };

  void add(Errand errand) {
    const std::lock_guard lock(mutex);
    if (waiting.empty()) patience = Deadline(kLoopLimit);
    waiting.push_back(std::move(errand));
  }
  std::vector<Errand> take() {
    const std::lock_guard lock(mutex);
    return std::exchange(waiting, {});
  }
  // For `poll`: how much longer the loop may leave them all waiting.
  int patienceMs() {
    const std::lock_guard lock(mutex);
    return waiting.empty() ? -1 : patience.LeftMs();
  }

  std::mutex mutex;  // Guards the next two.
  std::vector<Errand> waiting;
  Deadline patience{0s};
  std::function<void(const InstanceOp&)> handler;  // The loop's own.
};

InstanceChannel::InstanceChannel(std::string path)
    : path_(std::move(path)), errands_(std::make_shared<Errands>()) {}

InstanceChannel::~InstanceChannel() { close(); }

SingleInstanceResult InstanceChannel::acquire() {
  if (closed_) throw std::logic_error("close() 한 InstanceChannel 은 재사용할 수 없다");
  const platform::UniqueFd turn = takeTurnToAcquire();
  bool no_permission = false, stranger = false;
  if (primaryAnswers(no_permission, stranger)) return SingleInstanceResult::secondary;
  if (stranger) return deny();

  listener_ = platform::ListenForOwnUser(path_);
  if (!listener_) {
    no_permission |= isPermissionError(errno);
    TsLog::w("app", "인스턴스 소켓이 남아 있다 — 지우고 다시 연다", platform::ErrorText(errno));
    if (unlink(path_.c_str()) != 0) no_permission |= isPermissionError(errno);
    listener_ = platform::ListenForOwnUser(path_);
  }
  if (!listener_) {
    if (no_permission || isPermissionError(errno)) return deny();
    throw std::system_error(errno, std::generic_category(), path_);
  }
  server_ = std::thread(&InstanceChannel::serve, this);
  status_ = "인스턴스 채널 열림 " + QString::fromStdString(path_);
  TsLog::m("app", status_);
  return SingleInstanceResult::primary;
}

SingleInstanceResult InstanceChannel::deny() {
  status_ = "인스턴스 소켓이 권한으로 막혔다 — 샌드박스 안 실행일 수 있다(68212). 창 없이 끝낸다 " +
            QString::fromStdString(path_);
  return SingleInstanceResult::denied;
}

bool InstanceChannel::primaryAnswers(bool& no_permission, bool& stranger) const {
  const platform::UniqueFd probe = platform::ConnectToOwnUser(path_, kPeerLimit, &stranger);
  if (!probe || !platform::SendAll(probe.get(), "ping\n", kPeerLimit)) {
    no_permission = isPermissionError(errno);
    return false;
  }
  const Deadline deadline(kLoopLimit);
  std::string answer;
  while (answer.find('\n') == answer.npos) {
    const std::chrono::milliseconds left(deadline.LeftMs());
    if (left == 0ms || platform::Receive(probe.get(), answer, left) != Received::kBytes) break;
  }
  if (answer.empty()) {
    // It closes the connection once it has let go of what only one instance can have.
    TsLog::w("app", "인스턴스가 응답하지 않는다 — 종료를 요청하고 자리를 넘겨받는다");
    if (platform::SendAll(probe.get(), encodeInstanceOp(InstanceQuit()) + "\n", 0ms)) {
      std::ignore = platform::Receive(probe.get(), answer, kPeerLimit);
    }
    return false;
  }
  if (Trimmed(answer.substr(0, answer.find('\n'))) == "tsinst " + path_) return true;
  TsLog::w("app", "인스턴스 소켓에 다른 프로그램이 있다 — 단일 인스턴스 미보장");
  return false;
}

void InstanceChannel::serve() {
  struct Client {
    Connection socket;
    std::string unfinished;
  };
  std::vector<Client> clients;
  while (true) {
    std::vector<pollfd> events{{stop_.fd(), POLLIN, 0}, {listener_.get(), POLLIN, 0}};
    for (const Client& client : clients) events.push_back({client.socket->get(), POLLIN, 0});
    const int patience = must_quit_ ? errands_->patienceMs() : -1;
    const int ready = poll(events.data(), events.size(), patience);
    if (must_quit_ && errands_->patienceMs() == 0) {
      TsLog::w("app", "이벤트 루프가 멈춰 있다 — 정리 없이 끝낸다");
      std::_Exit(EXIT_SUCCESS);
    }
    if (ready <= 0) continue;
    if (events[0].revents) return;
    for (size_t i = 0; i < clients.size(); ++i) {
      Client& client = clients[i];
      if (events[i + 2].revents && !readLines(client.socket, client.unfinished)) {
        client.socket.reset();
      }
    }
    std::erase_if(clients, [](const Client& client) { return !client.socket; });
    if (!events[1].revents) continue;
    if (platform::UniqueFd socket = platform::AcceptOwnUser(listener_.get())) {
      clients.push_back({std::make_shared<platform::UniqueFd>(std::move(socket))});
    } else if (errno != EAGAIN) {
      TsLog::w("app", "인스턴스 소켓 오류", platform::ErrorText(errno));
      std::this_thread::sleep_for(100ms);  // Out of descriptors.
    }
  }
}

bool InstanceChannel::readLines(const Connection& connection, std::string& unfinished) {
  const Received received = platform::Receive(connection->get(), unfinished);
  if (received == Received::kError) return false;
  if (received == Received::kEnd) unfinished += '\n';
  std::vector<std::string> lines = tokenize(unfinished, '\n');
  unfinished = std::move(lines.back());
  lines.pop_back();
  for (const std::string& line : lines) {
    if (!platform::IsUtf8(line)) return false;
    handleLine(connection, Trimmed(line));
  }
  return received != Received::kEnd && unfinished.size() <= kLongestLine;
}

void InstanceChannel::handleLine(const Connection& connection, const std::string& line) {
  if (line.empty()) return;
  if (line == "ping") {
    errands_->add({.asker = connection});
  } else if (const std::optional<InstanceOp> op = decodeInstanceOp(line)) {
    TsLog::m("app", QString("인스턴스 op 수신 ") + op->name());
    if (!op->path.empty())
      TsLog::v("app", "잠긴 파일 목록 경로: " + QString::fromStdString(op->path));
    must_quit_ |= op->kind == InstanceOp::Kind::quit;
    errands_->add({.op = op});
  } else {
    const QString echo = line.starts_with('{') ? "" : ": " + QString::fromStdString(line);
    return TsLog::d("app", "모르는 인스턴스 op 무시" + echo);
  }
  runErrands();
}

// Before anybody listens, they go on waiting.
void InstanceChannel::runErrands() {
  postToLoop([errands = errands_, greeting = "tsinst " + path_ + "\n"] {
    if (!errands->handler) return;
    for (const Errands::Errand& errand : errands->take()) {
      const auto handler = errands->handler;
      if (!handler) return;  // The one before has closed the channel.
      if (errand.op) {
        handler(*errand.op);
      } else {
        // Who doesn't read the answer has no use for it.
        std::ignore = platform::SendAll(errand.asker->get(), greeting, 0ms);
      }
    }
  });
}

void InstanceChannel::listen(std::function<void(const InstanceOp&)> handler) {
  errands_->handler = std::move(handler);
  runErrands();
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
  errands_->handler = nullptr;
  errands_->take();  // Closes what still waits for an answer.
}

}  // namespace ui
