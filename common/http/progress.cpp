#include "common/http/progress.h"

#include "common/log.h"

namespace {

constexpr int kContinue = 0;
constexpr int kAbort = 1;

bool Stalled(TransferProgress& progress, long long count) {
  const auto now = std::chrono::steady_clock::now();
  if (count != progress.last_count) {
    progress.last_count = count;
    progress.last_moved = now;
  }
  return progress.stall_limit.count() > 0 && now - progress.last_moved >= progress.stall_limit;
}

void Report(const TransferProgress& progress, long long total, long long done,
            CURLINFO speed_kind) {
  if (!progress.handle || !progress.handle->progress) return;
  curl_off_t speed = 0;
  curl_easy_getinfo(progress.curl, speed_kind, &speed);
  progress.handle->progress(progress.total > 0 ? progress.total : total,
                            progress.done_before + done, static_cast<double>(speed),
                            progress.handle->progress_context);
}

}  // namespace

int _CURL_PROGRESS(void* context, curl_off_t, curl_off_t downloaded, curl_off_t upload_total,
                   curl_off_t uploaded) {
  auto& progress = *static_cast<TransferProgress*>(context);
  if (progress.HandleClosed()) {
    TS_LOG(MESSAGE, kLogFileSystem,
           "%s: upload handle closed -- aborting the transfer (tessara3#1059)", __func__);
    return kAbort;
  }
  if (progress.Cancelled() || Stalled(progress, downloaded + uploaded)) return kAbort;
  Report(progress, upload_total, uploaded, CURLINFO_SPEED_UPLOAD_T);
  return kContinue;
}

int _CURL_PROGRESS_DOWNLOAD(void* context, curl_off_t download_total, curl_off_t downloaded,
                            curl_off_t, curl_off_t uploaded) {
  auto& progress = *static_cast<TransferProgress*>(context);
  if (progress.Cancelled() || Stalled(progress, downloaded + uploaded)) return kAbort;
  Report(progress, download_total, downloaded, CURLINFO_SPEED_DOWNLOAD_T);
  return kContinue;
}
