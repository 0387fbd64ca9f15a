#include "connectors/common/part_upload.h"

#include "common/http/host_call.h"
#include "common/log.h"

PartUpload::PartUpload(long long total, long long part_size, std::shared_ptr<_FS_HANDLE> handle,
                       ICacheIO* source)
    : total_(total), part_size_(part_size), handle_(std::move(handle)), source_(source) {
  if (handle_) handle_->position = 0;
  HostCall::Current().EndPausesWith(handle_.get());
}

PartUpload::~PartUpload() { HostCall::Current().EndPausesWith(nullptr); }

std::string PartUpload::Range() const {
  return std::to_string(offset_) + "-" + std::to_string(offset_ + length() - 1);
}

std::string PartUpload::ContentRange() const {
  return "bytes " + Range() + "/" + std::to_string(total_);
}

_CURLRTN PartUpload::Send(const HttpConnector& connector, CURLImpl& curl) const {
  _UPLOADCTX body(handle_, source_, offset_, length());
  curl.SetProgressRange(offset_, total_);
  _CURLRTN answer = connector.Send(curl, body);
  if (offset_ > 0 && answer.IsCutOff()) {
    TS_LOG(WARNING, kLogProtocol, "Upload: part %lld broke off: %s", index(),
           curl_easy_strerror(answer.code));
    answer.code = CURLE_OK;
    answer.status = http::kServiceUnavailable;
  }
  return answer;
}

AERROR PartUpload::Accepted() {
  offset_ += length();
  done_ = offset_ == total_;
  return done_ ? AERROR::SUCCESS : AERROR::RETRY;
}
