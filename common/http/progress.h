#pragma once

#include <curl/curl.h>

#include <chrono>
#include <functional>
#include <memory>

#include "common/records.h"

// What the progress functions below watch and report during one transfer.
struct TransferProgress {
  CURL* curl = nullptr;
  std::shared_ptr<_FS_HANDLE> handle;   // hears of the progress and cancels; may be null
  std::function<bool()> abort;          // true ends the transfer; may be empty
  std::chrono::seconds stall_limit{0};  // longest time without a byte moved; 0 = no limit
  // For a transfer that is one part of a file: the bytes before it and the size of the whole.
  long long done_before = 0;
  long long total = 0;  // 0 = the transfer's own size

  long long last_count = -1;  // -1 before the transfer's first report
  std::chrono::steady_clock::time_point last_moved;

  bool HandleClosed() const { return handle && !handle->IsOpened(); }
  bool Cancelled() const { return HandleClosed() || (abort && abort()); }
};

// CURLOPT_XFERINFOFUNCTION over a TransferProgress, for uploads and for downloads. They report to
// the handle's progress callback, and end a cancelled or stalled transfer with
// CURLE_ABORTED_BY_CALLBACK. libcurl calls them at least once a second.
int _CURL_PROGRESS(void* progress, curl_off_t download_total, curl_off_t downloaded,
                   curl_off_t upload_total, curl_off_t uploaded);
int _CURL_PROGRESS_DOWNLOAD(void* progress, curl_off_t download_total, curl_off_t downloaded,
                            curl_off_t upload_total, curl_off_t uploaded);
