#pragma once

#include <atomic>
#include <chrono>
#include <condition_variable>
#include <deque>
#include <future>
#include <list>
#include <map>
#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <vector>

#include "connectors/common/password_trust.h"
#include "connectors/ftpcore/connection.h"

namespace _FTP {

// The sessions of one connector with its server: made when needed, up to the limit in the
// settings, and kept for the next request. A request goes out on whichever is ready first, a new
// one or one that another request gives back: signing in takes a distant server longer than most
// requests. Who has to wait goes in turn. Every call may come from any thread; nothing that waits
// for the server happens under the lock. Whoever is inside a call keeps the pool alive.
class pool {
 public:
  explicit pool(Settings settings);
  ~pool();

  // Signs in the first session; the result is the `sign_in` of connection::connect.
  AERROR TestConnect();

  // Runs the request on a session of its own, and waits for one while all are in use or the
  // server admits no more. The reply is Reply::kNoSession when a new one could not sign in.
  Reply Run(const Request& request);

  // For the sessions that sign in from now on. The limit stays.
  void SetInfo(Settings settings);

  ServerLine& line() { return *line_; }

  // What an FTP server has shown it can do.
  bool IsSupportUTF8() const { return utf8_supported_; }
  bool IsSupportMLSD() const { return mlsd_supported_; }
  // Whether the byte 255 begins a Telnet command for it, as the standard has it, so that it is sent
  // twice where it belongs to a name. Asked once; nothing when there is no answer.
  std::optional<bool> ReadsTelnet();

 private:
  using Clock = std::chrono::steady_clock;

  using Queue = std::list<const Request*>;
  using Sessions = std::vector<std::unique_ptr<connection>>;

  // A session that signs in on a thread of its own, with a place of its own if nobody awaits it.
  struct Newcomer {
    std::unique_ptr<connection> session;
    std::optional<Reply> result;  // with the lock, as the next
    bool awaited = true;
  };

  // Takes a place among the sessions, which push_con gives back, also after a failure. From then on
  // only the server is waited for: `waits_since` is that moment, if it was not an earlier one.
  Reply get_con(const Request& request, std::unique_ptr<connection>& session,
                Clock::time_point& waits_since);
  // With the lock. Those that are `spent` are to be closed without it.
  std::unique_ptr<connection> TakeIdle(const Request& request, bool only_signed_in,
                                       Sessions& spent);
  std::shared_ptr<Newcomer> SignInAnother(Sessions spent);  // with the lock
  void SignIn(Newcomer& newcomer, const Settings& settings);
  void Deliver(Newcomer& newcomer, const Reply& result);
  void push_con(std::unique_ptr<connection> session, bool keep, const Request& request = {});
  void init_con(connection& session, const Settings& settings);
  // With the lock, as all up to CountSignedInIdle: until it is this one's turn, or no sign-in is
  // due for long. A change that would come too late is told so after that time, unless all wait for
  // files.
  Reply AwaitPlace(std::unique_lock<std::mutex>& lock, const Request& request,
                   Clock::time_point too_late);
  Queue::iterator JoinQueue(const Request& request);
  bool IsOwed(const Request& request) const;
  bool HasPlaceFor(const Request& request, Clock::time_point now) const;
  Clock::time_point PlaceKeptUntil() const;
  int Limit(Clock::time_point now) const;
  // With another upload.
  bool IsOneLeftBesideUploads() const;
  void SignInForOthers(Clock::time_point now);
  int CountSignedInIdle() const;
  // For the holder of a place whose sign-in was refused: whether another try is worth it.
  bool ExpectRoom(SignInRefusal refusal, const std::string& words, bool had_place);
  void NoteSignIn(const connection& session);
  void NoteHangUp();
  // Of a delete or rename. Who has looked again, as it came too late, must not come too late again.
  void NoteChange(const Request& change, bool too_late);

  const int max_sessions_;
  const std::shared_ptr<ServerLine> line_ = std::make_shared<ServerLine>();
  ReadWindow read_window_;
  // Of every sign-in. Closes with the pool.
  const std::shared_ptr<_FS_HANDLE> sign_in_ = std::make_shared<_FS_HANDLE>();
  std::atomic<bool> utf8_supported_ = false;
  std::atomic<bool> mlsd_supported_ = false;
  std::atomic<std::optional<bool>> reads_telnet_;

  std::mutex mutex_;  // guards all below
  std::condition_variable freed_;
  Settings settings_;
  std::deque<std::unique_ptr<connection>> idle_;  // longest idle first
  Queue queue_;                                   // those that wait for a place
  int in_use_ = 0;
  int signed_in_ = 0;             // of those in use: all but those that sign in for the first time
  Clock::time_point next_spare_;  // No session is signed in for others before.
  int files_ = 0;                 // of those in use: files that go up or down
  int uploads_ = 0;               // of these
  int reads_on_ = 0;              // of these, too: see Request::ReadsOn
  int admitted_ = 0;              // how many sessions the server took; heeded until `probe_again_`
  Clock::time_point probe_again_;
  bool limit_is_known_ = false;  // One session more has been refused, and none taken since.
  // One was refused while another signed in, and none has begun alone since. A server with room for
  // one more may have counted both, and refused both.
  bool refused_beside_another_ = false;
  // The changes that came too late, which are the next after another look. Until the moment given,
  // files that go up or down leave one place free for a short one.
  std::map<std::vector<std::string>, Clock::time_point> owed_;
  PasswordTrust trust_;
  std::string refusal_words_;
  // Until then the server may count a session that we closed.
  Clock::time_point hang_up_noticed_by_;
  // What that was at the first refusal. Later ones don't prolong it: each read of a part of a file
  // ends an FTP session.
  std::optional<Clock::time_point> room_expected_by_;
  std::vector<std::future<void>> sign_ins_;  // The last member: they use the others to their end.
};

}  // namespace _FTP
