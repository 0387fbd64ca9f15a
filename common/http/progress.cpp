#include "common/http/progress.h"

#include <algorithm>
#include <utility>

#include "common/log.h"

namespace {

using namespace std::chrono_literals;

constexpr int kContinue = 0;
constexpr int kAbort = 1;

constexpr auto kLateAnswer = 5min;
constexpr auto kLateAnswerOfSilent = 3min;
constexpr int kPartOfLimitWhileSilent = 6;
// An outage that is shorter than this costs no request its connection.
constexpr auto kCutAfter = 10s;
constexpr auto kLeftWhenAbandoned = 5s, kLeftBySilent = 1s;

// What the system has taken and not sent yet has not got anywhere.
long long Arrived(const TransferProgress& progress, long long uploaded, long long under_way) {
  return progress.counts_answered ? uploaded : std::max(0LL, uploaded - under_way);
}

// `has_arrived`: something of an upload, which would have to be sent again over a new line.
std::chrono::nanoseconds LimitOf(const TransferProgress& progress, bool has_arrived,
                                 bool all_sent) {
  const bool silent = progress.line->IsSilent();
  const std::chrono::nanoseconds limit = progress.stall_limit;
  if (progress.may_answer_late && all_sent) {
    // A server that has come back has forgotten what it doesn't answer now.
    const auto back = progress.line->back_since();
    if (back > progress.last_moved) return back - progress.last_moved + limit;
    // One that passes the file on needs as long for it as we did.
    return std::max<std::chrono::nanoseconds>(silent ? kLateAnswerOfSilent : kLateAnswer,
                                              2 * (progress.last_moved - progress.begun));
  }
  return silent && !has_arrived ? limit / kPartOfLimitWhileSilent : limit;
}

bool IsRead(const TransferProgress& progress, long long uploaded, long long to_upload) {
  return progress.source_ended || uploaded >= to_upload;
}

// Whether nothing of an upload is left on this computer. What is only unacknowledged may have
// arrived.
bool IsOut(const TransferProgress& progress, long long uploaded, long long to_upload) {
  return !progress.connecting && IsRead(progress, uploaded, to_upload) && progress.sockets &&
         progress.sockets->Unsent() == 0;
}

// Once nobody waits for the answers: a question after moments, and all else when the server leaves
// questions unanswered. One that answers them may take its time for what it has been told to do.
bool IsGivenUp(const TransferProgress& progress, TransferProgress::Clock::time_point now) {
  ServerLine& line = *progress.line;
  const auto left = line.IsSilent() ? kLeftBySilent : kLeftWhenAbandoned;
  if (now < std::max(line.abandoned_since() + kLeftWhenAbandoned, progress.begun + left))
    return false;
  if (progress.only_asks) line.NoteSilence(progress.last_moved);
  return progress.only_asks || line.IsSilent();
}

// Whether the server can be reached, only not over this line. The system sends again in pauses that
// double, so a line may be dead for twice as long as the outage was.
bool IsLeftBehind(TransferProgress& progress, TransferProgress::Clock::time_point now) {
  const auto last = progress.last_moved, cut = last + kCutAfter;
  progress.alike_until = progress.line->heard() < cut ? now : std::max(progress.alike_until, cut);
  return now >= cut + 2 * (progress.alike_until - last) || progress.sockets->HaveNewWay();
}

bool Stalled(TransferProgress& progress, long long downloaded, long long uploaded,
             long long to_upload) {
  const auto now = TransferProgress::Clock::now();
  if (IsGivenUp(progress, now)) return true;
  if (progress.connecting) {
    return progress.line->IsSilent() && progress.stall_limit > 0s &&
           now - progress.begun >= LimitOf(progress, false, false);
  }
  long header_size = 0;
  curl_easy_getinfo(progress.curl, CURLINFO_HEADER_SIZE, &header_size);
  const long long received = downloaded + header_size;
  if (const long long count = received + uploaded; count != progress.last_count) {
    progress.last_count = count;
    progress.last_moved = now;
    progress.line->NoteMoved();
    if (received > 0) progress.line->NoteHeard();
  }
  if (now - progress.last_moved < 1s) return false;

  // The system takes a good part of a file at once, and sends it for minutes on a slow line.
  const long long under_way = progress.sockets ? progress.sockets->UnderWay() : 0;
  if (under_way < progress.last_under_way) progress.line->NoteMoved();
  if (std::exchange(progress.last_under_way, under_way) != under_way) progress.last_moved = now;
  const auto waited = now - progress.last_moved;
  const bool has_arrived = !progress.only_asks && Arrived(progress, uploaded, under_way) > 0;
  if (waited >= kCutAfter && progress.sockets && (!has_arrived || IsLeftBehind(progress, now)) &&
      progress.sockets->EndCut(duration_cast<std::chrono::milliseconds>(now - progress.begun))) {
    progress.line_cut = true;
    progress.last_moved = now;
    progress.last_under_way = 0;  // Dropped, not sent.
    // If the request goes out again, the server may have another address by now.
    curl_easy_setopt(progress.curl, CURLOPT_DNS_CACHE_TIMEOUT, 0L);
    return false;
  }
  const bool all_sent = IsRead(progress, uploaded, to_upload) && under_way == 0;
  if (progress.stall_limit == 0s || waited < LimitOf(progress, has_arrived, all_sent)) return false;
  progress.line->NoteSilence(progress.last_moved);
  return true;
}

int Watch(TransferProgress& progress, long long downloaded, long long uploaded,
          long long to_upload) {
  const bool cancelled = (progress.abort && progress.abort()) ||
                         (progress.HandleClosed() &&
                          progress.handle->EndsTransfer(IsOut(progress, uploaded, to_upload)));
  progress.stalled |= !cancelled && Stalled(progress, downloaded, uploaded, to_upload);
  if (!progress.stalled && !cancelled) return kContinue;
  if (progress.sockets) progress.sockets->DropUnsent();
  return kAbort;
}

// Of the last three to six seconds. libcurl's own also counts what the system still holds.
double BytesPerSecond(TransferProgress& progress, long long done) {
  const auto now = TransferProgress::Clock::now();
  auto& [since, latest] = progress.marks;
  if (now - latest.time >= 3s) since = std::exchange(latest, {now, done});
  const std::chrono::duration<double> time =
      std::max<std::chrono::nanoseconds>(now - since.time, 1ms);
  return std::max(0.0, static_cast<double>(done - since.done) / time.count());
}

void Report(TransferProgress& progress, long long total, long long done) {
  if (!progress.IsReported()) return;
  if (progress.total > 0) total = progress.total;
  const long long all_done = progress.done_before + done;
  // Where the server doesn't tell the total, that is 0.
  progress.handle->progress(total, total > 0 ? std::min(all_done, total) : all_done,
                            BytesPerSecond(progress, done), progress.handle->progress_context);
}

}  // namespace

void TransferProgress::Begin() {
  begun = last_moved = Clock::now();
  marks = {{{begun, 0}, {begun, 0}}};
  last_count = last_under_way = 0;
  line_cut = stalled = false;
}

void TransferProgress::PaceReceived(size_t size) const {
  line->from_server().Pass(size, speed_limit, [this] { return Cancelled(); });
}

// Bit by bit, or other transfers would wait for long.
size_t TransferProgress::SendPaced(curl_read_callback read, void* context, char* buffer,
                                   size_t size) const {
  if (speed_limit > 0) size = std::min<size_t>(size, std::max(speed_limit / 4, 1024LL));
  const size_t taken = read(buffer, 1, size, context);
  if (taken <= size) {
    line->to_server().Pass(taken, speed_limit, [this] { return Cancelled(); });
  } else if (sockets) {
    sockets->DropUnsent();  // The source ends the transfer, and libcurl asks no more.
  }
  return taken;
}

int _CURL_PROGRESS(void* context, curl_off_t, curl_off_t downloaded, curl_off_t upload_total,
                   curl_off_t uploaded) {
  auto& progress = *static_cast<TransferProgress*>(context);
  if (Watch(progress, downloaded, uploaded, upload_total) != kContinue) {
    if (progress.HandleClosed()) {
      TS_LOG(MESSAGE, kLogFileSystem,
             "%s: upload handle closed -- aborting the transfer (tessara3#1059)", __func__);
    }
    return kAbort;
  }
  const bool reports = uploaded > 0 && progress.IsReported() && progress.sockets;
  const long long under_way = reports ? progress.sockets->UnderWay() : 0;
  Report(progress, upload_total, Arrived(progress, uploaded, under_way));
  return kContinue;
}

int _CURL_PROGRESS_DOWNLOAD(void* context, curl_off_t download_total, curl_off_t downloaded,
                            curl_off_t upload_total, curl_off_t uploaded) {
  auto& progress = *static_cast<TransferProgress*>(context);
  if (Watch(progress, downloaded, uploaded, upload_total) != kContinue) return kAbort;
  Report(progress, download_total, downloaded);
  return kContinue;
}
