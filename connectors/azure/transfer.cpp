// Reading and uploading content.
#include <random>

#include "common/crypto.h"
#include "common/path.h"
#include "common/text.h"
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

// What other programs have noted on the answer's blob, as headers for its next version.
CURLImpl::Headers MetadataOf(const _CURLRTN& answer) {
  constexpr std::string_view kStart = "x-ms-meta-";
  CURLImpl::Headers metadata;
  for (const std::string& line : tokenize(answer.headers ? *answer.headers : "", '\n')) {
    const std::string name = line.substr(0, line.find(':'));
    // An empty header would be signed, but not sent.
    const std::string value = answer.Header(name);
    if (AsciiLower(name).starts_with(kStart) && !value.empty()) metadata[name] = value;
  }
  return metadata;
}

bool BeginsAsGzip(_UPLOADCTX content) {
  std::string start;
  for (char byte; start.size() < 2 && content.Read(&byte, 1) == 1;) start += byte;
  return start == "\x1F\x8B";
}

AERROR OnRefusal(const _CURLRTN& answer) {
  return SaysNameIsTaken(answer) ? AERROR::ALREADY_EXISTS : AERROR::FAILED;
}

}  // namespace

AERROR AzureBlob::Read(const char* id, long long offset, long long length,
                       std::shared_ptr<_FS_HANDLE> handle, IFetchCallback* sink, char** msg) {
  if (!id) return AERROR::ACCESS_VIOLATION;
  const ExplainRefusals explain(msg);
  RangedRead read(offset, length, std::move(handle), sink);
  return read.Result(Query<BusyBackoff>("Read", [&](CURLImpl& curl) {
    Prepare(curl, {"GET", PathOf(id), {}, {{"Range", read.RangeText()}}});
    return Download(curl, read);
  }));
}

AERROR AzureBlob::Upload(const char* parent, std::shared_ptr<_FS_HANDLE> handle, ICacheIO* source,
                         _FS_FILE_V2* record, UPLOAD_FLAG flag, char** msg) {
  if (!parent || !handle || !source || !record) return AERROR::INVALID_PARAMETER;
  const ExplainRefusals explain(msg);
  if (!IsStorable(record->name)) return AERROR::INVALID_NAME;
  const std::string path = PathIn(parent, record->name);
  if (IsContainer(path)) return AERROR::FAILED;  // the root holds no files
  _CURLRTN answer;
  const Content content = {std::move(handle), source, record->size, flag};
  const AERROR result = Store(path, content, answer);
  if (result == AERROR::SUCCESS) DescribeNew(path, kAttrFile, answer, record);
  return result;
}

AERROR AzureBlob::Store(const std::string& path, const Content& content, _CURLRTN& answer) {
  CURLImpl::Headers properties;
  const AERROR found = FindProperties(path, content, properties);
  if (found != AERROR::SUCCESS) return found;
  return content.size < kBlockSize ? UploadSimpleItem(path, content, std::move(properties), answer)
                                   : UploadLargeItem(path, content, std::move(properties), answer);
}

// The headers with which the content becomes the blob. A save replaces all of a blob; what others
// have noted on it stays only if it is sent along.
AERROR AzureBlob::FindProperties(const std::string& path, const Content& content,
                                 CURLImpl::Headers& out) {
  constexpr const char* kKept[] = {"Cache-Control", "Content-Disposition", "Content-Language",
                                   "Content-Type"};
  if (content.flag == UPLOAD_FLAG::kNewName) {
    out.emplace("If-None-Match", "*");
    return AERROR::SUCCESS;
  }
  _CURLRTN old;
  const AERROR found = Ask("Upload", {"HEAD", path}, &old);
  if (found == AERROR::FILE_NOT_FOUND) {
    if (content.flag == UPLOAD_FLAG::kFileSystem) out.emplace("If-None-Match", "*");
    return AERROR::SUCCESS;
  }
  if (found != AERROR::SUCCESS) return found;
  out = MetadataOf(old);
  out.erase(kStubHeader);  // It is a file now.
  // What somebody saves while this goes up stays.
  if (content.flag == UPLOAD_FLAG::kFileSystem) out["If-Match"] = old.Header("ETag");
  for (const char* const name : kKept) {
    if (const std::string value = old.Header(name); !value.empty()) {
      out["x-ms-blob-" + AsciiLower(name)] = value;
    }
  }
  // Browsers decode as they are told, and the new content may be plain.
  if (EqualsIgnoreCase(old.Header("Content-Encoding"), "gzip") &&
      BeginsAsGzip({content.handle, content.source, 0, content.size})) {
    out["x-ms-blob-content-encoding"] = "gzip";
  }
  return AERROR::SUCCESS;
}

AERROR AzureBlob::UploadSimpleItem(const std::string& path, const Content& content,
                                   CURLImpl::Headers properties, _CURLRTN& answer) {
  Request put = {"PUT", path, {}, std::move(properties)};
  put.headers["Content-Type"] = kOctetStream;
  put.headers["x-ms-blob-type"] = "BlockBlob";
  _UPLOADCTX body(content.handle, content.source, 0, content.size);
  const auto send = [&](CURLImpl& curl) {
    Prepare(curl, put, content.size);
    return Send(curl, body);
  };
  return Query<BusyBackoff>("UploadSimpleItem", send, {{http::k4xx, OnRefusal}}, {},
                            {{CURLE_WRITE_ERROR, AERROR::UPLOAD_CANCELED}}, &answer);
}

// The blob keeps its old content until the list of blocks is committed.
AERROR AzureBlob::UploadLargeItem(const std::string& path, const Content& content,
                                  CURLImpl::Headers properties, _CURLRTN& answer) {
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
  properties["Content-Type"] = "text/plain; charset=UTF-8";
  const Request put_list = {"PUT", path, {{"comp", "blocklist"}}, std::move(properties)};
  const auto commit = [&](CURLImpl& curl) {
    const std::string body = list + "</BlockList>";
    Prepare(curl, put_list, std::ssize(body));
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
