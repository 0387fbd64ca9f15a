#include "connectors/ftpcore/pool.h"

#include <algorithm>
#include <thread>
#include <utility>
#include <vector>

#include "common/scope_exit.h"

namespace _FTP {
namespace {

using namespace std::chrono_literals;

// Without a usable setting. With fewer, an upload and a download keep everything else waiting.
constexpr int kFallbackSessions = 3;
constexpr std::chrono::seconds kServerLimitKept = 30s;
constexpr std::chrono::seconds kFirstUnclearLimitKept = 1min, kUnclearLimitKept = 10min;
constexpr auto kHangUpNoticedWithin = 3s;
constexpr auto kLongWait = 3s;
constexpr auto kSpareAwaited = 10s;

// An FTP server that is out of ports for data connections mostly has one a moment later, and a
// stranger who has connected to ours must find the next one again.
Reply ExecWithPatience(connection& session, const Request& request) {
  constexpr int kMostRuns = 6;
  const auto has_no_port = [](const Reply& reply) {
    return reply.code == CURLE_FTP_WEIRD_PASV_REPLY || reply.code == CURLE_FTP_PORT_FAILED;
  };
  Reply reply = session.exec(request);
  for (int runs = 1; has_no_port(reply) && runs < kMostRuns; ++runs) {
    std::this_thread::sleep_for(200ms);
    reply = session.exec(request);
  }
  return reply;
}

std::vector<std::string> WhatIsChanged(const Request& request) {
  return request.upload ? std::vector{request.path} : request.commands;
}

}  // namespace

pool::pool(Settings settings)
    : max_sessions_(settings.max_sessions > 0 ? settings.max_sessions : kFallbackSessions),
      settings_(std::move(settings)) {}

// Whoever has begun a sign-in may have gone on without it.
pool::~pool() { sign_in_->SetClose(); }

AERROR pool::TestConnect() {
  std::unique_ptr<connection> session;
  Reply result{.sign_in = AERROR::FAILED};
  const ScopeExit give_back([&] { push_con(std::move(session), result.ok()); });
  auto waits_since = Clock::time_point::max();
  result = get_con({}, session, waits_since);
  return result.sign_in;
}

Reply pool::Run(const Request& request) {
  constexpr auto kLongRest = 10s, kShortRest = 1s;
  // What a frozen server has got it carries out when it goes on.
  const auto rest = request.only_soon ? kShortRest : kLongRest;
  const auto begun = Clock::now();
  auto waits_since = begun;
  for (bool may_repeat = request.OnlyAsks();;) {
    std::unique_ptr<connection> session;
    Reply reply;
    const ScopeExit give_back(
        [&] { push_con(std::move(session), reply.SparesSession(), request); });
    reply = get_con(request, session, waits_since);
    if (!session && reply.code == Reply::kTooLate) NoteChange(request, true);
    if (!session) return reply;
    const bool signed_in = reply.ok();
    // Who has given up in the queue leaves the session to the next. A new one may take long.
    if (signed_in && request.handle && !request.handle->IsOpened())
      return {.code = CURLE_ABORTED_BY_CALLBACK};
    if (signed_in && session->IsForgotten(request.handle, rest)) {
      reply.code = CURLE_OPERATION_TIMEDOUT;
      continue;
    }
    if (signed_in && request.only_soon && !session->IsSignedIn()) {
      reply = session->exec({.handle = request.handle, .stall_limit = request.stall_limit});
      if (reply.ok()) NoteSignIn(*session);
    }
    if (reply.ok()) {
      const bool too_late = request.only_soon && Clock::now() - waits_since >= kLongWait;
      if (request.only_soon) NoteChange(request, too_late);
      reply = too_late ? Reply{.code = Reply::kTooLate} : ExecWithPatience(*session, request);
    }
    if (signed_in && session->HasSignedInAnew()) NoteSignIn(*session);
    if (reply.sign_in != AERROR::SUCCESS && session->refusal() == SignInRefusal::kNone) {
      const std::lock_guard lock(mutex_);
      const bool is_last = in_use_ == 1 && CountSignedInIdle() == 0;
      trust_.NoteUnanswered(Clock::now(), session->LeftPasswordUnanswered(), is_last);
    }
    if (session->refusal() != SignInRefusal::kNone) {
      reply.code = Reply::kNoSession;
      if (ExpectRoom(session->refusal(), reply.words, signed_in)) {
        waits_since = begun;  // From here on it is others that are waited for.
        continue;
      }
    } else if (signed_in && (!reply.SparesSession() || reply.code == CURLE_WRITE_ERROR)) {
      NoteHangUp();  // libcurl itself ends the session of a transfer that was broken off
      if (session->WentAstray() && std::exchange(may_repeat, false)) continue;
    }
    return reply;
  }
}

std::optional<bool> pool::ReadsTelnet() {
  if (const std::optional<bool> known = reads_telnet_) return known;
  // Telnet's data mark, which is left out where it is understood, makes another name of the folder.
  const Reply entered = Run({.commands = {"CWD .\xFF\xF2"}});
  const bool is_busy = entered.status / 100 == 4;  // That says nothing of the name.
  if (!entered.ok() && (entered.code != CURLE_QUOTE_ERROR || is_busy)) return std::nullopt;
  reads_telnet_ = entered.ok();
  return entered.ok();
}

int pool::CountSignedInIdle() const {
  return std::ranges::count_if(idle_, [](const auto& idle) { return idle->IsSignedIn(); });
}

bool pool::ExpectRoom(SignInRefusal refusal, const std::string& words, bool had_place) {
  const bool says_why = refusal == SignInRefusal::kNoRoom;
  const auto now = Clock::now();
  std::unique_lock lock(mutex_);
  const int others = in_use_ - 1 + CountSignedInIdle();
  const int taken = signed_in_ - (had_place ? 1 : 0) + CountSignedInIdle();
  if (others > taken) refused_beside_another_ = true;
  if (!room_expected_by_ || now >= probe_again_) room_expected_by_ = hang_up_noticed_by_;
  // The server may have counted one that it refused as well, or one that we have just closed.
  const bool may_have_room =
      refused_beside_another_ || (says_why && taken < admitted_ && now < *room_expected_by_);
  if (!trust_.Survives(refusal, now, had_place, others == 0)) return false;
  refusal_words_ = words;
  if (others > 0) {
    admitted_ = std::max(taken + (may_have_room ? 1 : 0), 1);
    const bool is_first = !limit_is_known_;
    if (!may_have_room) limit_is_known_ = true;
    const auto unclear = is_first ? kFirstUnclearLimitKept : kUnclearLimitKept;
    probe_again_ = now + (says_why ? kServerLimitKept : unclear);
  }
  if (!may_have_room) return others > 0 || !says_why;
  lock.unlock();
  std::this_thread::sleep_for(100ms);
  return true;
}

void pool::NoteSignIn(const connection& session) {
  const std::lock_guard lock(mutex_);
  if (session.password() != settings_.password) return;
  trust_.NoteSuccess();
  limit_is_known_ = false;
  freed_.notify_all();
}

void pool::NoteChange(const Request& change, bool too_late) {
  constexpr auto kLookedWithin = 10s;
  const std::lock_guard lock(mutex_);
  if (queue_.empty()) owed_.clear();  // Nobody needs it, and some never come back.
  owed_.erase(WhatIsChanged(change));
  if (!too_late) return;
  // An upload waits for the one before it, not for a place.
  const auto kept_until = change.upload ? Clock::time_point{} : Clock::now() + kLookedWithin;
  owed_.emplace(WhatIsChanged(change), kept_until);
}

void pool::NoteHangUp() {
  const std::lock_guard lock(mutex_);
  const bool was_last = in_use_ == 1 && CountSignedInIdle() == 0;
  if (was_last) trust_.ForgetTries();
  hang_up_noticed_by_ = Clock::now() + kHangUpNoticedWithin;
}

void pool::SetInfo(Settings settings) {
  const std::lock_guard lock(mutex_);
  if (settings.password != settings_.password || trust_.IsLost()) trust_ = {};
  trust_.ForgetTries();  // The user may have typed the same one again.
  settings_ = std::move(settings);
}

Reply pool::get_con(const Request& request, std::unique_ptr<connection>& session,
                    Clock::time_point& waits_since) {
  Sessions spent;
  std::unique_lock lock(mutex_);
  // A file that goes up awaits its turn among others, and looks when that has come.
  const bool is_short_change = request.only_soon && !request.upload;
  const Reply place = AwaitPlace(
      lock, request, is_short_change ? waits_since + kLongWait : Clock::time_point::max());
  waits_since = std::min(waits_since, Clock::now());
  ++in_use_;
  if (request.MovesFile()) ++files_;
  if (request.upload) ++uploads_;
  if (request.ReadsOn()) ++reads_on_;
  if (!place.ok()) return place;
  session = TakeIdle(request, false, spent);
  if (session) return {.code = CURLE_OK};
  const std::shared_ptr<Newcomer> newcomer = SignInAnother(std::exchange(spent, {}));
  freed_.wait(lock, [&] {
    if (!newcomer->result) session = TakeIdle(request, true, spent);
    return newcomer->result || session;
  });
  if (session) {
    newcomer->awaited = false;
    ++in_use_;
    return {.code = CURLE_OK};
  }
  session = std::move(newcomer->session);
  return *newcomer->result;
}

Reply pool::AwaitPlace(std::unique_lock<std::mutex>& lock, const Request& request,
                       Clock::time_point too_late) {
  constexpr auto kWorthWaiting = 2s;
  const auto place = JoinQueue(request);
  const ScopeExit leave([&] {
    queue_.erase(place);
    freed_.notify_all();  // There may be a place for the next, too.
  });
  for (;;) {
    const auto now = Clock::now();
    const bool must_sign_in = CountSignedInIdle() == 0;
    if (must_sign_in && trust_.IsLost()) return {.sign_in = AERROR::ACCESS_DENIED};
    const auto next = std::ranges::find_if(
        queue_, [&](const Request* waiting) { return HasPlaceFor(*waiting, now); });
    const bool is_early = must_sign_in && now < trust_.next_try();
    if (next == place && !is_early) {
      if (must_sign_in) trust_.NoteBegin(now);
      return {.code = CURLE_OK};
    }
    // The look that follows gets its turn soon. Behind files it would only wait as long again.
    if (now >= too_late && in_use_ > files_) return {.code = Reply::kTooLate};
    if (is_early && in_use_ == 0 && trust_.next_try() - now > kWorthWaiting)
      return {.sign_in = AERROR::AUTH_RETRY, .words = refusal_words_};
    if (request.upload) SignInForOthers(now);
    auto wake = Clock::time_point::max();
    for (const auto moment :
         {probe_again_, trust_.next_try(), PlaceKeptUntil(), next_spare_, too_late})
      if (moment > now) wake = std::min(wake, moment);
    freed_.wait_until(lock, wake);
  }
}

bool pool::IsOwed(const Request& request) const { return owed_.contains(WhatIsChanged(request)); }

// Who has looked again goes before all others: what was seen must still hold.
pool::Queue::iterator pool::JoinQueue(const Request& request) {
  const auto is_owed = [&](const Request* one) { return IsOwed(*one); };
  const auto place = IsOwed(request) ? std::ranges::find_if_not(queue_, is_owed) : queue_.end();
  return queue_.insert(place, &request);
}

bool pool::HasPlaceFor(const Request& request, Clock::time_point now) const {
  constexpr int kMostForOneCopy = 4;
  if (request.upload && uploads_ > 0 && !IsOneLeftBesideUploads()) return false;
  // On a slow line each part of a large file takes long, and who opens a small one needs three
  // turns.
  const bool leaves_one = request.ReadsOn() && reads_on_ > 0 && Limit(now) > kMostForOneCopy;
  const bool is_kept = request.MovesFile() && !IsOwed(request) && now < PlaceKeptUntil();
  return in_use_ + (leaves_one || is_kept ? 1 : 0) < Limit(now);
}

pool::Clock::time_point pool::PlaceKeptUntil() const {
  Clock::time_point last;
  for (const auto& [change, kept_until] : owed_) last = std::max(last, kept_until);
  return last;
}

int pool::Limit(Clock::time_point now) const {
  if (now < probe_again_) return admitted_;
  // Then one asks for all: too many refusals at once lock an account.
  return limit_is_known_ ? std::min(admitted_ + 1, max_sessions_) : max_sessions_;
}

// Uploads may take minutes, and programs wait for all else. How many sessions the server takes
// shows only by those that it has taken.
bool pool::IsOneLeftBesideUploads() const {
  return signed_in_ + CountSignedInIdle() > uploads_ + 1;
}

void pool::SignInForOthers(Clock::time_point now) {
  const bool is_awaited = in_use_ > signed_in_;  // One that signs in, which may do.
  const bool may_sign_in = !is_awaited && now >= std::max(next_spare_, trust_.next_try()) &&
                           in_use_ + CountSignedInIdle() < Limit(now);
  if (IsOneLeftBesideUploads() || !may_sign_in) return;
  // In place of one that was broken off, or a reader would leave ever more of them behind.
  Sessions broken_off;
  const auto chosen =
      std::ranges::find_if(idle_, [](const auto& idle) { return !idle->IsSignedIn(); });
  if (chosen != idle_.end()) {
    broken_off.push_back(std::move(*chosen));
    idle_.erase(chosen);
  }
  ++in_use_;
  SignInAnother(std::move(broken_off))->awaited = false;
}

std::shared_ptr<pool::Newcomer> pool::SignInAnother(Sessions spent) {
  std::erase_if(sign_ins_, [](const std::future<void>& sign_in) {
    return sign_in.wait_for(0s) == std::future_status::ready;
  });
  if (in_use_ == signed_in_ + 1) refused_beside_another_ = false;
  const auto newcomer = std::make_shared<Newcomer>();
  newcomer->session = std::make_unique<connection>(settings_, line_, read_window_);
  const auto sign_in = [this, newcomer, settings = settings_](Sessions closing) {
    closing.clear();  // Or the server would see one session too many.
    SignIn(*newcomer, settings);
  };
  sign_ins_.push_back(std::async(std::launch::async, sign_in, std::move(spent)));
  return newcomer;
}

void pool::SignIn(Newcomer& newcomer, const Settings& settings) {
  Reply result{.sign_in = AERROR::FAILED};
  const ScopeExit deliver([&] { Deliver(newcomer, result); });
  result = newcomer.session->connect(sign_in_);
  if (!result.ok()) return;
  NoteSignIn(*newcomer.session);
  init_con(*newcomer.session, settings);
}

void pool::Deliver(Newcomer& newcomer, const Reply& result) {
  std::unique_lock lock(mutex_);
  newcomer.result = result;
  if (result.ok()) {
    ++signed_in_;
    room_expected_by_.reset();
    // Another may have been refused while this one signed in.
    admitted_ = std::max(admitted_, signed_in_ + CountSignedInIdle());
  } else {
    next_spare_ = Clock::now() + kSpareAwaited;
  }
  freed_.notify_all();
  if (newcomer.awaited) return;
  lock.unlock();
  // Only to note how many the server takes.
  if (const auto refusal = newcomer.session->refusal(); refusal != SignInRefusal::kNone)
    ExpectRoom(refusal, result.words, false);
  push_con(std::move(newcomer.session), result.ok());
}

// One whose last transfer was broken off would have to sign in again, so it comes last. What only
// asks keeps the sessions in use in turn; a change goes where the server has just answered.
std::unique_ptr<connection> pool::TakeIdle(const Request& request, bool only_signed_in,
                                           Sessions& spent) {
  const auto is_signed_in = [](const auto& idle) { return idle->IsSignedIn(); };
  while (!idle_.empty()) {
    auto chosen = std::ranges::find_if(idle_, is_signed_in);
    if (request.only_soon && chosen != idle_.end())
      chosen = std::prev(std::find_if(idle_.rbegin(), idle_.rend(), is_signed_in).base());
    if (chosen == idle_.end() && only_signed_in) return nullptr;
    if (chosen == idle_.end()) chosen = idle_.begin();
    std::unique_ptr<connection> session = std::move(*chosen);
    idle_.erase(chosen);
    if (!session->IsSpent(settings_)) {
      ++signed_in_;
      return session;
    }
    hang_up_noticed_by_ = Clock::now() + kHangUpNoticedWithin;
    spent.push_back(std::move(session));
  }
  return nullptr;
}

void pool::push_con(std::unique_ptr<connection> session, bool keep, const Request& request) {
  // Closed before its place is free, or the server would see one session too many.
  std::deque<std::unique_ptr<connection>> as_dead;  // Each would have to find it out by itself.
  if (session && session->HasLostLine()) {
    const std::lock_guard lock(mutex_);
    as_dead.swap(idle_);
  }
  as_dead.clear();
  const bool has_signed_in = session && session->HasSignedIn();
  if (!keep) session.reset();
  const std::lock_guard lock(mutex_);
  if (session) idle_.push_back(std::move(session));
  --in_use_;
  if (has_signed_in) --signed_in_;
  if (request.MovesFile()) --files_;
  if (request.upload) --uploads_;
  if (request.ReadsOn()) --reads_on_;
  freed_.notify_all();
}

void pool::init_con(connection& session, const Settings& settings) {
  if (settings.type != Settings::Type::kFtp) return;
  if (settings.charset == Settings::Charset::kUtf8 ||
      (settings.charset == Settings::Charset::kAuto && session.SwitchToUtf8(sign_in_))) {
    utf8_supported_ = true;
  }
  if (!mlsd_supported_ && session.exec({.commands = {"MLST"}, .handle = sign_in_}).ok())
    mlsd_supported_ = true;
}

}  // namespace _FTP
