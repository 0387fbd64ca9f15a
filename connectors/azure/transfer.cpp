// Reading and uploading content.
#include <random>

#include "common/crypto.h"
#include "connectors/azure/answers.h"
#include "connectors/azure/blob.h"
#include "connectors/common/part_upload.h"

namespace AZUREBLOB {
namespace {

// Files of this size or more go up in blocks of this size.
constexpr long long kBlockSize = 64 << 20;

// All ids of a blob's blocks must have one length. Two bytes tell this upload from another
// machine's upload of the same file, whose blocks it would otherwise commit; two count, which is
// enough for the 50,000 blocks that a blob can have.
std::string BlockId(unsigned upload, long long index) {
  return Base64Encode(std::string{static_cast<char>(upload >> 8), static_cast<char>(upload),
                                  static_cast<char>(index >> 8), static_cast<char>(index)});
}

AERROR OnRefusal(const _CURLRTN& answer) {
  return SaysNameIsTaken(answer) ? AERROR::ALREADY_EXISTS : AERROR::FAILED;
}

}  // namespace

AERROR AzureBlob::Read(const char* id, long long offset, long long length,
                       std::shared_ptr<_FS_HANDLE> handle, IFetchCallback* sink, char** /*msg*/) {
  if (!id) return AERROR::ACCESS_VIOLATION;
  RangedRead read(offset, length, std::move(handle), sink);
  return read.Result(Query<BusyBackoff>("Read", [&](CURLImpl& curl) {
    Prepare(curl, {"GET", PathOf(id), {}, {{"Range", read.RangeText()}}});
    return Download(curl, read);
  }));
}

AERROR AzureBlob::Upload(const char* parent, std::shared_ptr<_FS_HANDLE> handle, ICacheIO* source,
                         _FS_FILE_V2* record, UPLOAD_FLAG flag, char** /*msg*/) {
  if (!parent || !handle || !source || !record) return AERROR::INVALID_PARAMETER;
  if (!IsStorable(record->name)) return AERROR::INVALID_NAME;
  const std::string path = PathIn(parent, record->name);
  if (IsContainer(path)) return AERROR::FAILED;  // the root holds no files
  _CURLRTN answer;
  const Content content = {std::move(handle), source, record->size, flag == UPLOAD_FLAG::kNewName};
  const AERROR result = Store(path, content, answer);
  if (result == AERROR::SUCCESS) DescribeNew(path, kAttrFile, answer, record);
  return result;
}

AERROR AzureBlob::Store(const std::string& path, const Content& content, _CURLRTN& answer) {
  if (content.size >= kBlockSize) return UploadLargeItem(path, content, answer);
  _UPLOADCTX body(content.handle, content.source, 0, content.size);
  const auto send = [&](CURLImpl& curl) {
    const Request put = {
        "PUT", path, {}, {{"Content-Type", kOctetStream}, {"x-ms-blob-type", "BlockBlob"}}};
    PreparePut(curl, put, content.size, content);
    return Send(curl, body);
  };
  return Query<BusyBackoff>("UploadSimpleItem", send, {{http::k4xx, OnRefusal}}, {},
                            {{CURLE_WRITE_ERROR, AERROR::UPLOAD_CANCELED}}, &answer);
}

void AzureBlob::PreparePut(CURLImpl& curl, Request put, long long length,
                           const Content& content) const {
  if (content.must_be_new) put.headers.emplace("If-None-Match", "*");
  Prepare(curl, put, length);
}

// The blob keeps its old content until the list of blocks is committed.
AERROR AzureBlob::UploadLargeItem(const std::string& path, const Content& content,
                                  _CURLRTN& answer) {
  const unsigned upload = std::random_device()();
  PartUpload blocks(content.size, kBlockSize, content.handle, content.source);
  std::string list = R"(<?xml version="1.0" encoding="UTF-8"?><BlockList>)";
  const auto send_block = [&](CURLImpl& curl) {
    const Request put = {"PUT",
                         path,
                         {{"comp", "block"}, {"blockid", BlockId(upload, blocks.index())}},
                         {{"Content-Type", kOctetStream}}};
    Prepare(curl, put, blocks.length());
    return blocks.Send(*this, curl);
  };
  const auto commit = [&](CURLImpl& curl) {
    const std::string body = list + "</BlockList>";
    const Request put = {
        "PUT", path, {{"comp", "blocklist"}}, {{"Content-Type", "text/plain; charset=UTF-8"}}};
    PreparePut(curl, put, std::ssize(body), content);
    return curl.PerformPost(body);
  };
  const auto accepted = [&](_CURLRTN&) {
    if (blocks.done()) return AERROR::SUCCESS;
    list += "<Latest>" + BlockId(upload, blocks.index()) + "</Latest>";
    blocks.Accepted();
    return AERROR::RETRY;
  };
  return Query<BusyBackoff>(
      "UploadLargeItem",
      [&](CURLImpl& curl) { return blocks.done() ? commit(curl) : send_block(curl); },
      {{http::k2xx, accepted}, {http::k4xx, OnRefusal}}, {},
      {{CURLE_WRITE_ERROR, AERROR::UPLOAD_CANCELED}}, &answer);
}

}  // namespace AZUREBLOB
