#include "platform/linux/tsfuse/channel.h"

#include <poll.h>
#include <sys/uio.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <cstring>

namespace platform::tsfuse {
namespace {

thread_local uint64_t t_last_received = 0;

}  // namespace

fuse_chan* Channel::NewLibfuseChannel() {
  fuse_chan_ops operations = {.send = Send};
  return fuse_chan_new(&operations, device_, kBufferSize, this);
}

size_t Channel::Receive(std::span<char> buffer) {
  ssize_t length;
  do {
    if (stopped_) return 0;
    length = read(device_, buffer.data(), buffer.size());
    // ENOENT: the request was withdrawn while it was being handed over.
  } while (length < 0 && (errno == EINTR || errno == ENOENT || errno == EAGAIN));
  if (length < static_cast<ssize_t>(sizeof(fuse_in_header))) return 0;

  auto* header = reinterpret_cast<fuse_in_header*>(buffer.data());
  t_last_received = header->unique;
  if (header->opcode == FUSE_INIT) {
    offered_ = reinterpret_cast<const fuse_init_in*>(header + 1)->flags;
    init_request_ = header->unique;
  }
  // The two requests are alike, and the kernel no longer sends the plain one.
  if (header->opcode == FUSE_READDIRPLUS) header->opcode = FUSE_READDIR;
  return length;
}

bool Channel::IsConnected() const {
  pollfd state = {.fd = device_};
  return poll(&state, 1, 0) == 0;
}

uint64_t Channel::LastReceived() { return t_last_received; }

void Channel::AnswerEarly(fuse_chan* channel, uint64_t request, int error) {
  fuse_out_header header = {.len = sizeof header, .error = -error, .unique = request};
  const iovec reply = {&header, sizeof header};
  Send(channel, &reply, 1);  // Fails only when the volume has gone, and the request with it.
}

int Channel::Send(fuse_chan* channel, const iovec parts[], size_t count) {
  if (!parts) return 0;
  const auto* self = static_cast<const Channel*>(fuse_chan_data(channel));
  const auto* header = static_cast<const fuse_out_header*>(parts[0].iov_base);
  const bool answers_init =
      count == 2 && header->unique != 0 && header->unique == self->init_request_;
  return answers_init ? self->SendInitReply(parts) : self->Write(parts, count);
}

int Channel::SendInitReply(const iovec parts[]) const {
  fuse_init_out init = {};
  std::memcpy(&init, parts[1].iov_base, std::min(parts[1].iov_len, sizeof init));
  init.flags |= offered_ & (FUSE_PARALLEL_DIROPS | FUSE_MAX_PAGES | FUSE_DO_READDIRPLUS);
  init.max_pages = kMaxTransfer / getpagesize();
  init.max_write = kMaxTransfer;
  init.max_readahead = kMaxTransfer;

  fuse_out_header header = *static_cast<const fuse_out_header*>(parts[0].iov_base);
  header.len = sizeof header + sizeof init;
  const iovec reply[] = {{&header, sizeof header}, {&init, sizeof init}};
  return Write(reply, std::size(reply));
}

int Channel::Write(const iovec parts[], size_t count) const {
  return writev(device_, parts, count) < 0 ? -errno : 0;
}

}  // namespace platform::tsfuse
