#pragma once

#include <atomic>
#include <functional>
#include <mutex>
#include <optional>
#include <string>
#include <string_view>

#include "common/deadline.h"
#include "platform/unique_fd.h"
#include "platform/wakeup.h"

// A drive has two sessions, named by these endings after "/tmp/ts_mount<pipe id>".
inline constexpr char kPipeFolder[] = "/tmp";
inline constexpr char kPipePrefix[] = "ts_mount";
inline constexpr char kRequestSession[] = "_pa_req";  // The parent's requests and their replies.
inline constexpr char kEventSession[] = "_ch_req";    // The child's events.
std::string PipeBaseName(const std::string& pipe_id);

// A duplex channel between two processes of one user, made of two FIFOs. A frame is a 4-byte length
// in host order and that many bytes. It is opened once; every operation may come from any thread.
// The process must ignore SIGPIPE.
class CPipeSession {
 public:
  // Asked while waiting for the other side: true when it will not come.
  using GiveUp = std::function<bool()>;

  // The FIFOs are named after `name` and the user.
  explicit CPipeSession(const std::string& name);
  ~CPipeSession() { ClosePipe(); }

  // One side makes the FIFOs, the other connects; each waits for the other. A file of that name
  // that is not a FIFO of ours, closed to others, counts as "not there yet".
  bool CreatePipe(const GiveUp& give_up);
  bool ConnectPipe(const GiveUp& give_up);

  // Writes the whole frame, waiting for room as long as the other side is there.
  bool WriteToPipe(std::string_view text);
  // The next frame. Nothing when none has come in time (a part of one is kept for the next call),
  // or when the session is over. What the other side wrote before it left is still delivered.
  std::optional<std::string> ReadFromPipe(Deadline deadline);

  // Open, and no read or write has found the other side gone.
  bool IsConnected() const { return connected_; }
  // Whether the other side has closed its ends, whatever is still to be read.
  bool PeerIsGone();

  // Ends every wait, closes, and removes the FIFOs unless their names are another session's by now.
  void ClosePipe();
  // Removes the FIFOs by name: for those of a process that died before anybody had connected.
  void RemoveFiles() const;

 private:
  struct Fifo {
    const std::string path;
    platform::UniqueFd fd;
    void Close();
  };

  bool Open(Fifo& fifo, int access, const GiveUp& give_up);
  bool Connect(Fifo& incoming, Fifo& outgoing);
  std::optional<std::string> TakeFrame();
  bool ReceiveMore(Deadline deadline);
  bool WaitForRoom();

  const std::string name_;
  Fifo to_creator_, to_connector_;
  int read_end_ = -1, write_end_ = -1;  // Set before `connected_`.
  std::atomic<bool> connected_ = false, closed_ = false;
  const platform::Wakeup closing_;
  // Each keeps the descriptors open for its holder.
  std::mutex open_mutex_, read_mutex_, write_mutex_;
  std::string received_;  // Read, but not yet a whole frame that was handed out.
};
