#pragma once

#include <curl/curl.h>

#include <array>
#include <chrono>
#include <functional>
#include <memory>

#include "common/http/open_sockets.h"
#include "common/http/server_line.h"
#include "common/records.h"

// What the progress functions below watch and report during one transfer.
//
// However long a transfer takes, it ends for lack of progress: when no byte has moved either way
// for `stall_limit`, or for a part of that while the server keeps silent to others too. Only a
// server that has the whole of a file to store, or something to copy, may take long to answer.
//
// A closed handle ends the transfer; but see _FS_HANDLE::SetCloseUnlessSent.
//
// An upload of which something has arrived would have to begin anew over another connection. It
// keeps its own in an outage, until the server is heard on others.
struct TransferProgress {
  using Clock = std::chrono::steady_clock;

  CURL* curl = nullptr;
  std::shared_ptr<ServerLine> line;
  OpenSockets* sockets = nullptr;
  std::shared_ptr<_FS_HANDLE> handle;    // hears of the progress and cancels; may be null
  std::function<bool()> abort;           // true ends the transfer; may be empty
  std::chrono::seconds stall_limit{60};  // 0 = none
  bool may_answer_late = false;
  // With SFTP libcurl counts an upload's bytes only when they are answered. `source_ended` tells
  // that it has all of them.
  bool counts_answered = false, source_ended = false;
  bool only_asks = false;     // Nothing is lost with it once nobody waits for the answer.
  long long speed_limit = 0;  // bytes per second, for all transfers on the line together; 0 = none
  bool connecting = false;    // for which libcurl has a limit of its own, unless silence is known
  // For a transfer that is one part of a file: the bytes before it and the size of the whole.
  long long done_before = 0;
  long long total = 0;  // 0 = the transfer's own size

  Clock::time_point begun, last_moved;
  Clock::time_point alike_until;  // The server was heard no longer on other connections either.
  long long last_count = 0, last_under_way = 0;
  struct Mark {
    Clock::time_point time;
    long long done = 0;
  };
  std::array<Mark, 2> marks;  // From which the speed is told.
  bool line_cut = false;      // A connection led nowhere.
  bool stalled = false;       // That has ended the transfer.

  // To be called before every transfer.
  void Begin();

  bool HandleClosed() const { return handle && !handle->IsOpened(); }
  bool IsReported() const { return handle && handle->progress; }
  bool Cancelled() const { return HandleClosed() || (abort && abort()); }

  // These keep to the speed limit: wait for the turn of what has come, and hand on what `read`
  // gives for libcurl to send.
  void PaceReceived(size_t size) const;
  size_t SendPaced(curl_read_callback read, void* context, char* buffer, size_t size) const;
};

// CURLOPT_XFERINFOFUNCTION over a TransferProgress, for uploads and for downloads. They report to
// the handle's progress callback, and end a cancelled or stalled transfer with
// CURLE_ABORTED_BY_CALLBACK. libcurl calls them at least once a second.
int _CURL_PROGRESS(void* progress, curl_off_t download_total, curl_off_t downloaded,
                   curl_off_t upload_total, curl_off_t uploaded);
int _CURL_PROGRESS_DOWNLOAD(void* progress, curl_off_t download_total, curl_off_t downloaded,
                            curl_off_t upload_total, curl_off_t uploaded);
