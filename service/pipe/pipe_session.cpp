#include "service/pipe/pipe_session.h"

#include <fcntl.h>
#include <poll.h>
#include <sys/stat.h>

#include <cstdint>
#include <cstring>
#include <thread>

#include "common/log.h"
#include "common/places.h"

namespace {

using namespace std::chrono_literals;
using FrameLength = int32_t;

constexpr FrameLength kMaxFrameLength = 64 * 1024 * 1024;
constexpr size_t kReadSize = 64 * 1024;
constexpr mode_t kOwnerOnly = 0600;
// The other side usually comes within a few milliseconds, so the pauses start short.
constexpr auto kFirstOpenPause = 1ms, kLongestOpenPause = 10ms;

// Anybody can put files into /tmp: don't follow a link, and don't block on a stranger's FIFO.
platform::UniqueFd OpenOwnFifo(const std::string& path, int access) {
  platform::UniqueFd fd(open(path.c_str(), access | O_NONBLOCK | O_NOFOLLOW | O_CLOEXEC));
  struct stat status;
  if (!fd || fstat(fd.get(), &status) != 0 || !S_ISFIFO(status.st_mode) ||
      status.st_uid != geteuid() || (status.st_mode & (S_IRWXG | S_IRWXO)) != 0) {
    return {};
  }
  return fd;
}

bool MakeFifo(const std::string& path) {
  unlink(path.c_str());
  return mkfifo(path.c_str(), kOwnerOnly) == 0;
}

}  // namespace

std::string PipeBaseName(const std::string& pipe_id) {
  return std::string(kPipeFolder) + "/" + kPipePrefix + pipe_id;
}

CPipeSession::CPipeSession(const std::string& name)
    : name_(name + "_" + GetUserName()),
      to_creator_{name_ + "_svr_created"},
      to_connector_{name_ + "_cli_created"} {}

// The reading ends are opened for writing too: that never waits, and no read sees an end of file.
bool CPipeSession::CreatePipe(const GiveUp& give_up) {
  const std::lock_guard lock(open_mutex_);
  if (closed_ || !MakeFifo(to_creator_.path) || !Open(to_creator_, O_RDWR, give_up) ||
      !MakeFifo(to_connector_.path)) {
    return false;
  }
  if (Open(to_connector_, O_WRONLY, give_up)) return Connect(to_creator_, to_connector_);
  // Held open, so that closing can tell that it is still ours.
  to_connector_.fd = OpenOwnFifo(to_connector_.path, O_RDWR);
  return false;
}

bool CPipeSession::ConnectPipe(const GiveUp& give_up) {
  const std::lock_guard lock(open_mutex_);
  return !closed_ && Open(to_creator_, O_WRONLY, give_up) && Open(to_connector_, O_RDWR, give_up) &&
         Connect(to_connector_, to_creator_);
}

bool CPipeSession::Open(Fifo& fifo, int access, const GiveUp& give_up) {
  for (auto pause = kFirstOpenPause;;
       pause = std::min(pause + kFirstOpenPause, kLongestOpenPause)) {
    fifo.fd = OpenOwnFifo(fifo.path, access);
    if (fifo.fd) return true;
    std::this_thread::sleep_for(pause);
    if (closed_ || give_up()) return false;
  }
}

bool CPipeSession::Connect(Fifo& incoming, Fifo& outgoing) {
  read_end_ = incoming.fd.get();
  write_end_ = outgoing.fd.get();
  connected_ = true;
  return true;
}

bool CPipeSession::WriteToPipe(std::string_view text) {
  if (text.size() > kMaxFrameLength) return false;
  const auto length = static_cast<FrameLength>(text.size());
  std::string frame(reinterpret_cast<const char*>(&length), sizeof length);
  frame += text;

  const std::lock_guard lock(write_mutex_);
  for (std::string_view rest = frame; !rest.empty();) {
    if (!connected_) return false;
    const ssize_t written = write(write_end_, rest.data(), rest.size());
    if (written >= 0) {
      rest.remove_prefix(written);
    } else if (errno != EINTR && !(errno == EAGAIN && WaitForRoom())) {
      TS_LOG(ERROR, kLogService, "%s: pipe [%s] marked disconnected after a failed write",
             "_WriteToPipe", name_.c_str());
      connected_ = false;
    }
  }
  return true;
}

bool CPipeSession::WaitForRoom() {
  pollfd slots[] = {{write_end_, POLLOUT, 0}, {closing_.fd(), POLLIN, 0}};
  return poll(slots, std::size(slots), -1) >= 0 || errno == EINTR;
}

std::optional<std::string> CPipeSession::ReadFromPipe(Deadline deadline) {
  const std::lock_guard lock(read_mutex_);
  while (!closed_) {
    if (auto frame = TakeFrame()) return frame;
    if (!connected_ || !ReceiveMore(deadline)) break;
  }
  return std::nullopt;
}

std::optional<std::string> CPipeSession::TakeFrame() {
  FrameLength length = 0;
  if (received_.size() < sizeof length) return std::nullopt;
  std::memcpy(&length, received_.data(), sizeof length);
  if (length < 0 || length > kMaxFrameLength) {
    TS_LOG(ERROR, kLogService, "pipe [%s] announced a frame of %d bytes", name_.c_str(), length);
    connected_ = false;
    return std::nullopt;
  }
  if (received_.size() - sizeof length < static_cast<size_t>(length)) return std::nullopt;
  std::string text = received_.substr(sizeof length, length);
  received_.erase(0, sizeof length + length);
  return text;
}

bool CPipeSession::ReceiveMore(Deadline deadline) {
  // Our writing end reports an error as soon as the other process has closed its ends or died.
  enum Slot { kInput, kPeerGone, kClosing };
  pollfd slots[] = {{read_end_, POLLIN, 0}, {write_end_, 0, 0}, {closing_.fd(), POLLIN, 0}};
  if (poll(slots, std::size(slots), deadline.LeftMs()) == 0) return false;

  char buffer[kReadSize];
  const ssize_t count = read(read_end_, buffer, sizeof buffer);
  if (count > 0) {
    received_.append(buffer, count);
  } else if (slots[kPeerGone].revents != 0 || (errno != EAGAIN && errno != EINTR)) {
    connected_ = false;
  }
  return true;
}

bool CPipeSession::PeerIsGone() {
  const std::lock_guard lock(write_mutex_);
  if (!connected_) return true;
  pollfd slot{write_end_, 0, 0};
  return poll(&slot, 1, 0) > 0;
}

void CPipeSession::ClosePipe() {
  closed_ = true;
  const std::lock_guard open_lock(open_mutex_);
  connected_ = false;
  closing_.Signal();
  const std::scoped_lock lock(read_mutex_, write_mutex_);
  to_creator_.Close();
  to_connector_.Close();
}

void CPipeSession::Fifo::Close() {
  struct stat opened, named;
  if (fd && fstat(fd.get(), &opened) == 0 && lstat(path.c_str(), &named) == 0 &&
      opened.st_dev == named.st_dev && opened.st_ino == named.st_ino) {
    unlink(path.c_str());
  }
  fd.reset();
}

void CPipeSession::RemoveFiles() const {
  unlink(to_creator_.path.c_str());
  unlink(to_connector_.path.c_str());
}
