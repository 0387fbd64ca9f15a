// Reading, and uploading in one request or in parts.
#include <algorithm>

#include "common/http/host_call.h"
#include "common/log.h"
#include "common/path.h"
#include "common/text.h"
#include "connectors/b2/b2.h"
#include "connectors/common/part_upload.h"

using b2::Place;

struct BackBlazeB2::FileToSend {
  Place object;
  long long size;
  long long part_size;
  std::shared_ptr<_FS_HANDLE> handle;
  ICacheIO* source;
};

namespace {

constexpr int kMostAttempts = 5;
constexpr long long kMostParts = 10'000;

// An upload address may be spent at any time, and then another must be fetched. It says so with one
// of these, mostly with a 503 for being busy, or it just hangs up.
StatusHandlers OnSpentAddress(StatusHandlers class_handlers) {
  class_handlers.emplace(http::k5xx, AERROR::RETRY_UPLOAD);
  return class_handlers;
}
StatusHandlers SpentAddress() {
  return {{http::kUnauthorized, AERROR::RETRY_UPLOAD},
          {http::kRequestTimeout, AERROR::RETRY_UPLOAD}};
}
TransportErrors UploadErrors() {
  return {{CURLE_WRITE_ERROR, AERROR::UPLOAD_CANCELED},
          {CURLE_COULDNT_CONNECT, AERROR::RETRY_UPLOAD},
          {CURLE_SEND_ERROR, AERROR::RETRY_UPLOAD},
          {CURLE_RECV_ERROR, AERROR::RETRY_UPLOAD},
          {CURLE_GOT_NOTHING, AERROR::RETRY_UPLOAD}};
}

void AddressUpload(CURLImpl& curl, const std::string& url, const std::string& token) {
  curl.SetURL(url);
  curl.AddHeader("Authorization", token);
  curl.AddHeader("X-Bz-Content-Sha1", "do_not_verify");
}

std::string HashOfPart(const JsonObject& part) {
  constexpr std::string_view kUnverified = "unverified:";
  const std::string hash = part["contentSha1"];
  return hash.starts_with(kUnverified) ? hash.substr(kUnverified.size()) : hash;
}

}  // namespace

AERROR BackBlazeB2::Read(const char* id, long long offset, long long length,
                         std::shared_ptr<_FS_HANDLE> handle, IFetchCallback* sink, char** msg) {
  if (!id || !sink) return AERROR::FILE_READ_FAILED;
  const ExplainRefusals explain(msg);
  TS_LOG(DEBUG, kLogProtocol, "%s [%s] offset %lld, length %lld", __func__, id, offset, length);
  const Place file = Place::Of(id);
  if (file.bucket.empty()) return AERROR::FAILED;
  RangedRead read(offset, length, std::move(handle), sink);
  const auto ask = [&](CURLImpl& curl) {
    AddressAt(curl, session().download_url, "b2_download_file_by_id");
    curl.AddQuery("fileId", file.rest);
    return Download(curl, read);
  };
  return read.Result(
      Query<BusyBackoff>("Read", ask, {}, {}, {{CURLE_WRITE_ERROR, AERROR::READ_CANCELED}}));
}

AERROR BackBlazeB2::Upload(const char* parent, std::shared_ptr<_FS_HANDLE> handle, ICacheIO* source,
                           _FS_FILE_V2* record, UPLOAD_FLAG /*flag*/, char** msg) {
  if (!source || !record) return AERROR::INVALID_PARAMETER;
  const ExplainRefusals explain(msg);
  TS_LOG(DEBUG, kLogProtocol, "%s id [%s], name [%s]", __func__, OrEmpty(parent),
         record->name.c_str());
  if (!parent) return AERROR::ACCESS_DENIED;
  if (!*parent || record->name.empty()) return AERROR::FAILED;
  const Place object = Place::Of(JoinPath(parent, record->name));
  if (object.rest.empty()) return AERROR::ACCESS_DENIED;
  const AERROR refusal = CheckNewName(object.rest);
  if (refusal != AERROR::SUCCESS) return refusal;

  // A newer version would hide what somebody else has put there, and deletes take all versions.
  _FS_FILE_V2 holder;
  const bool must_be_new = record->id.empty();
  const auto check_name = [&] {
    const AERROR look = FindNamed(object, &holder);
    record->id = holder.id;
    if (look == AERROR::FILE_NOT_FOUND) return AERROR::SUCCESS;
    return look == AERROR::SUCCESS ? AERROR::ALREADY_EXISTS : look;
  };
  const auto read = [&](const JsonObject& file) { b2::DescribeFile(object.bucket, file, record); };
  // B2 refuses a large file that has only one part.
  if (const long long usual = session().part_size; usual > 0 && record->size > usual) {
    const long long part_size = std::max(usual, (record->size + kMostParts - 1) / kMostParts);
    const auto look = [&](std::string& version) {
      holder.id.clear();
      const AERROR result = FindNamed(object, &holder);
      version = holder.id;
      return result;
    };
    ReplacedVersion replaced(look, [this] { return unmounting(); });
    if (const AERROR refused = must_be_new ? check_name() : replaced.Note()) return refused;
    const AERROR result = UploadLargeFile(
        {object, record->size, part_size, std::move(handle), source}, replaced, read);
    if (result == AERROR::ALREADY_EXISTS && must_be_new) record->id = holder.id;
    return result;
  }
  _UPLOADCTX content(std::move(handle), source, 0, record->size);
  return UploadUsingPost(object, get_mime_type_from_ext(record->name), content, read,
                         must_be_new ? check_name : std::function<AERROR()>());
}

AERROR BackBlazeB2::GetUploadUrl(const char* name, const char* function, const JsonObject& body,
                                 UploadUrl* out) {
  const auto read = [out](const JsonObject& answer) {
    *out = {answer.GetObject("uploadUrl"), answer.GetObject("authorizationToken")};
  };
  return Call(name, function, body, OnJson(read));
}

// `check`, where there is one, is asked last of all before each attempt: the service itself takes
// any name.
AERROR BackBlazeB2::UploadUsingPost(const Place& object, const std::string& content_type,
                                    _UPLOADCTX& content, const Reader& read,
                                    const std::function<AERROR()>& check) {
  UploadUrl address;
  const auto send = [&](CURLImpl& curl) {
    AddressUpload(curl, address.url, address.token);
    curl.AddHeader("Content-Type", content_type);
    curl.AddHeader("X-Bz-File-Name", URLEncode(object.rest, /*encode_slash=*/false));
    return Send(curl, content);
  };
  const bool only_host_looks = HostCall::Current().has_look();
  for (int attempt = 1;; ++attempt) {
    AERROR result = GetUploadUrl("GetUploadUrl", "b2_get_upload_url",
                                 JsonOf({{"bucketId", object.bucket}}), &address);
    if (result == AERROR::SUCCESS && check) result = check();
    if (result != AERROR::SUCCESS) return result;
    const HostCall::FreshLook look(check != nullptr);
    _CURLRTN answer;
    result = Query(__func__, send, OnSpentAddress(OnJson(read)), SpentAddress(), UploadErrors(),
                   &answer);
    // A file whose answer was lost is found by the check.
    if (check && result == AERROR::RETRY && answer.code != CURLE_OK) result = AERROR::RETRY_UPLOAD;
    const bool is_late = result == AERROR::TIMEDOUT;
    if (result != AERROR::RETRY_UPLOAD && (!is_late || only_host_looks)) return result;
    if (attempt == kMostAttempts) return is_late ? result : AERROR::FAILED;
  }
}

AERROR BackBlazeB2::UploadLargeFile(const FileToSend& file, ReplacedVersion& replaced,
                                    const Reader& read) {
  const JsonObject start = JsonOf({{"bucketId", file.object.bucket},
                                   {"fileName", file.object.rest},
                                   {"contentType", get_mime_type_from_ext(file.object.rest)}});
  for (int attempt = 1; attempt <= kMostAttempts; ++attempt) {
    std::string id;
    const auto take_id = [&](const JsonObject& started) { id = started.GetObject("fileId"); };
    const AERROR started = Call("StartLargeFile", "b2_start_large_file", start, OnJson(take_id));
    if (started != AERROR::SUCCESS) return started;
    const AERROR result = FillLargeFile(id, file, replaced, read);
    if (result == AERROR::SUCCESS) return result;
    const ExplainRefusals quiet(nullptr);  // It isn't this that the user must know of.
    if (Call("CancelLargeFile", "b2_cancel_large_file", JsonOf({{"fileId", id}})) !=
        AERROR::SUCCESS) {
      TS_LOG(WARNING, kLogProtocol, "%s >> the parts of %s stay in the bucket", __func__,
             file.object.rest.c_str());
    }
    if (result != AERROR::RETRY_UPLOAD) return result;
  }
  return AERROR::FAILED;
}

// Sends the parts and finishes the file. RETRY_UPLOAD when it must be begun anew: all its parts go
// to one place, which may be full.
AERROR BackBlazeB2::FillLargeFile(const std::string& file_id, const FileToSend& file,
                                  ReplacedVersion& replaced, const Reader& read) {
  constexpr char kName[] = "UploadLargeFile";
  JsonObject request = JsonOf({{"fileId", file_id}});
  UploadUrl address;
  PartUpload parts(file.size, file.part_size, file.handle, file.source);
  const auto send = [&](CURLImpl& curl) {
    AddressUpload(curl, address.url, address.token);
    curl.AddHeader("X-Bz-Part-Number", parts.index() + 1);
    return parts.Send(*this, curl);
  };
  const auto accepted = [&](const JsonObject& part) {
    request["partSha1Array"].InsertArrayItem(HashOfPart(part));
    return parts.Accepted();
  };
  // A time-out is worth another attempt once there are parts to be saved.
  const auto costs_one_part = [&](AERROR result) {
    return result == AERROR::RETRY_UPLOAD || (result == AERROR::TIMEDOUT && parts.index() > 0);
  };
  AERROR result;
  long long tried = 0;
  int attempts = 0;  // at that part
  do {
    result = GetUploadUrl("GetUploadPartUrl", "b2_get_upload_part_url",
                          JsonOf({{"fileId", file_id}}), &address);
    if (result != AERROR::SUCCESS) return result;
    result = Query(kName, send, OnSpentAddress(OnJson(accepted)), SpentAddress(), UploadErrors());
    if (std::exchange(tried, parts.index()) != parts.index()) attempts = 0;
  } while (costs_one_part(result) && ++attempts < kMostAttempts);
  if (result != AERROR::SUCCESS) return result;

  return replaced.Replace([&] {
    return Call(kName, "b2_finish_large_file", request, OnJson(read),
                {{http::kRequestTimeout, AERROR::RETRY_UPLOAD}});
  });
}
