#include "connectors/azure/files.h"

#include "common/http/host_call.h"
#include "common/path.h"
#include "connectors/azure/answers.h"
#include "connectors/common/part_upload.h"

namespace AZUREFILE {
namespace {

using AZUREBLOB::Entry;

constexpr long long kRangeSize = 4 << 20;

}  // namespace

// Unless it is told otherwise the service drops the dots at the end of each name: "notes." would be
// "notes", and a folder "..." the one that it is in.
CURLImpl::Headers AzureFile::HeadersFor(const Request& request) const {
  CURLImpl::Headers headers = {{"x-ms-version", "2022-11-02"}};
  if (!IsContainer(request.path)) headers["x-ms-allow-trailing-dot"] = "true";
  if (request.headers.contains("x-ms-copy-source")) {
    headers["x-ms-source-allow-trailing-dot"] = "true";
  }
  return headers;
}

AzureFile::Request AzureFile::FolderRequest(const char* method, const std::string& path) {
  return {method, path, {{"restype", IsContainer(path) ? "share" : "directory"}}};
}

AERROR AzureFile::EnumerateDirectory(const std::string& path,
                                     const std::function<void(const Entry&)>& visit) {
  const Request list = {"GET",
                        path + "/",
                        {{"restype", "directory"},
                         {"comp", "list"},
                         {"include", "Timestamps"},
                         {"maxresults", std::to_string(kEntriesPerPage)}}};
  return Enumerate("GetFiles", list, visit);
}

AERROR AzureFile::GetFiles(const std::string& path, IFileList& sink) {
  return EnumerateDirectory(path, [&](const Entry& entry) { Show(path, entry.name, entry, sink); });
}

AERROR AzureFile::ReadDirectory(const std::string& path, std::vector<Entry>& entries) {
  return EnumerateDirectory(path, [&](const Entry& entry) {
    if (IsPlainName(entry.name)) entries.push_back(entry);
  });
}

AERROR AzureFile::LookUp(const std::string& path, bool folder, _CURLRTN& answer) {
  return Ask("GetFileInfo", folder ? FolderRequest("HEAD", path) : Request{"HEAD", path}, &answer);
}

AERROR AzureFile::MakeFolder(const std::string& path, _CURLRTN& answer) {
  return Ask("CreateDirectory", FolderRequest("PUT", path), &answer);
}

AzureFile::Request AzureFile::DeleteRequest(const std::string& path, bool folder) const {
  return folder ? FolderRequest("DELETE", path) : Request{"DELETE", path};
}

AERROR AzureFile::DeleteFolder(const std::string& path, bool with_content) {
  std::vector<Entry> entries;
  if (const AERROR result = ReadDirectory(path, entries); result != AERROR::SUCCESS) return result;
  if (!with_content && !entries.empty()) return AERROR::DIR_NOT_EMPTY;
  for (const Entry& entry : entries) {
    const std::string inner = path + "/" + entry.name;
    const AERROR result =
        entry.folder ? DeleteFolder(inner, with_content) : Ask("Delete", {"DELETE", inner});
    if (result != AERROR::SUCCESS && result != AERROR::FILE_NOT_FOUND) return result;
  }
  return Ask("Delete", FolderRequest("DELETE", path));
}

AERROR AzureFile::MoveFolder(const std::string& from, const std::string& to) {
  if (to.starts_with(from + "/")) return AERROR::INVALID_PARAMETER;
  std::vector<Entry> entries;
  _CURLRTN answer;
  if (const AERROR result = ReadDirectory(from, entries); result != AERROR::SUCCESS) return result;
  if (const AERROR result = MakeFolder(to, answer); result != AERROR::SUCCESS) return result;
  const ObjectStore files = Objects();
  for (const Entry& entry : entries) {
    const std::string source = from + "/" + entry.name, target = to + "/" + entry.name;
    const AERROR result =
        entry.folder ? MoveFolder(source, target) : MoveObject(files, {source}, target);
    if (result != AERROR::SUCCESS) return result;
  }
  // Only the directory itself: the service refuses when a file has arrived in it meanwhile.
  return Ask("Delete", FolderRequest("DELETE", from));
}

// The file is made with its final length, then its bytes are filled in.
AERROR AzureFile::Store(const std::string& path, const Content& content, _CURLRTN& answer) {
  const char* const name = content.size < kRangeSize ? "UploadSimpleItem" : "UploadLargeItem";
  const Request create = {"PUT",
                          path,
                          {},
                          {{"Content-Type", kOctetStream},
                           {"x-ms-type", "file"},
                           {"x-ms-content-length", std::to_string(content.size)}}};
  // The service checks no names, so it goes by the host's look.
  const HostCall::FreshLook look(content.flag == UPLOAD_FLAG::kNewName);
  // The old content is gone with this request, so an upload that is cancelled already stops here.
  if (!content.handle->IsOpened()) return AERROR::FAILED;
  const AERROR created = Ask(name, create, &answer);
  if (created != AERROR::SUCCESS) return AZUREBLOB::NotFoundAsFailure(created);
  if (content.size == 0) return AERROR::SUCCESS;
  PartUpload ranges(content.size, kRangeSize, content.handle, content.source);
  const auto send = [&](CURLImpl& curl) {
    const Request write = {"PUT",
                           path,
                           {{"comp", "range"}},
                           {{"Content-Type", kOctetStream},
                            {"x-ms-range", "bytes=" + ranges.Range()},
                            {"x-ms-write", "update"}}};
    Prepare(curl, write, ranges.length());
    return ranges.Send(*this, curl);
  };
  return Query<BusyBackoff>(name, send,
                            {{http::k2xx, [&](_CURLRTN&) { return ranges.Accepted(); }}}, {},
                            {{CURLE_WRITE_ERROR, AERROR::UPLOAD_CANCELED}}, &answer);
}

}  // namespace AZUREFILE
