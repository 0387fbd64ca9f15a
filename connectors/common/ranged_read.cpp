#include "connectors/common/ranged_read.h"

#include <utility>

#include "common/http/http_status.h"

RangedRead::RangedRead(long long offset, long long length, std::shared_ptr<_FS_HANDLE> handle,
                       IFetchCallback* sink)
    : context_(std::move(handle), sink, offset, length) {}

std::string RangedRead::RangeText() const {
  const std::string from = "bytes=" + std::to_string(context_.start()) + "-";
  if (context_.length() > 0) return from + std::to_string(context_.start() + context_.length() - 1);
  return context_.start() > 0 ? from : "";
}

_CURLRTN RangedRead::Perform(CURLImpl& curl) {
  curl.BindHandleForDownload(context_.handle());
  _CURLRTN answer = curl.PerformGet(context_);
  only_promised_ = answer.status == http::kAccepted;
  is_cut_off_ = answer.IsCutOff();
  // Something on the way, such as a hotel's login, has put a page of its own in the file's place.
  const bool whole_file = answer.Succeeded() && answer.status == http::kOk;
  if (whole_file && !context_.complete()) answer.code = CURLE_RANGE_ERROR;
  if (answer.Succeeded() && FlushRest(context_) != AERROR::SUCCESS) answer.code = CURLE_WRITE_ERROR;
  return answer;
}

AERROR RangedRead::Result(AERROR result) const {
  if (result == AERROR::SUCCESS && only_promised_) result = AERROR::FILE_READ_FAILED;
  const bool is_vague = result == AERROR::FAILED || result == AERROR::FILE_READ_FAILED;
  if (is_vague && is_cut_off_) result = AERROR::TIMEDOUT;
  const bool closed = context_.handle() && !context_.handle()->IsOpened();
  return ReadResult(context_, result != AERROR::SUCCESS && closed ? AERROR::READ_CANCELED : result);
}

AERROR RangedRead::ResultOrReadFailed(AERROR result) const {
  const bool is_refusal = result != AERROR::SUCCESS && result != AERROR::TIMEDOUT;
  return Result(is_refusal ? AERROR::FILE_READ_FAILED : result);
}
