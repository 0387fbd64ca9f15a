#include <unordered_set>

#include "common/log.h"
#include "common/path.h"
#include "connectors/azure/blob.h"

namespace AZUREBLOB {
namespace {

// The request for the blobs whose paths begin with `prefix`, which ends in "/". The
// service wants the container in the path and the rest as an argument.
struct BlobListing {
  explicit BlobListing(const std::string& prefix)
      : container(prefix.substr(0, prefix.find('/'))), rest(prefix.substr(container.size() + 1)) {
    if (!rest.empty()) query["prefix"] = rest;
  }

  const std::string container;
  const std::string rest;
  CURLImpl::Arguments query = {{"restype", "container"}, {"comp", "list"}, {"include", "metadata"}};
};

}  // namespace

AERROR AzureBlob::GetFileList(const char* id, IFileList* sink, char** msg) {
  const ExplainRefusals explain(msg);
  if (!sink) return AERROR::INVALID_PARAMETER;
  const std::string path = PathOf(id ? id : "");
  return path.empty() ? GetContainerList(*sink) : GetFiles(path, *sink);
}

AERROR AzureBlob::Enumerate(const char* name, Request request,
                            const std::function<void(const Entry&)>& visit, const bool* enough,
                            const TransportErrors& errors) {
  const auto ask = [&](CURLImpl& curl) {
    Prepare(curl, request);
    return curl.PerformGet();
  };
  const auto read = [&](_CURLRTN& answer) {
    const std::optional<Enumeration> page = ParseEnumeration(answer.Body());
    if (!page) {
      TS_LOG(ERROR, kLogProtocol, "%s xml parse error for getting file list", name);
      return AERROR::FAILED;
    }
    for (const Entry& entry : page->entries) visit(entry);
    request.query["marker"] = page->next_marker;
    return page->next_marker.empty() || (enough && *enough) ? AERROR::SUCCESS : AERROR::RETRY;
  };
  return Query<BusyBackoff>(name, ask, {{http::k2xx, read}},
                            {{http::kBadRequest, AERROR::SERVER_NOT_FOUND}}, errors);
}

void AzureBlob::Show(const std::string& path, const std::string& name, const Entry& entry,
                     IFileList& sink) {
  if (!IsPlainName(name) || name == kMarkerName) return;
  _FS_FILE_V2 record;
  record.id = PathIn(path, name);
  record.name = name;
  record.parent = path;
  record.attr = entry.folder ? kAttrFolder : kAttrFile;
  record.size = entry.folder ? 0 : entry.size;
  record.atime = record.mtime =
      entry.modified.empty() ? seen_times_.TimeOf(record.id) : entry.modified;
  record.ctime = entry.created.empty() ? record.mtime : entry.created;
  sink.AddFile(&record);
}

// An account without a container is a failure: a drive could store nothing there.
AERROR AzureBlob::GetContainerList(IFileList& sink, const TransportErrors& errors) {
  bool found = false;
  const auto show = [&](const Entry& container) {
    found = true;
    Show("", container.name, container, sink);
  };
  const AERROR result = Enumerate("GetContainerList", {"GET", "", {{"comp", "list"}}}, show,
                                  /*enough=*/nullptr, errors);
  return result == AERROR::SUCCESS && !found ? AERROR::FAILED : result;
}

AERROR AzureBlob::GetFiles(const std::string& path, IFileList& sink) {
  BlobListing listing(path + "/");
  listing.query["delimiter"] = "/";
  listing.query["maxresults"] = std::to_string(kEntriesPerPage);
  std::unordered_set<std::string> folders;  // one can be there twice, as a stub and as a prefix
  return Enumerate("GetFiles", {"GET", listing.container, listing.query}, [&](const Entry& entry) {
    // Of the folder's own marker this leaves a blank or nothing.
    std::string name = entry.name.substr(listing.rest.size());
    if (entry.folder && name.ends_with('/')) name.pop_back();
    if (!entry.folder || folders.insert(name).second) Show(path, name, entry, sink);
  });
}

AERROR AzureBlob::GetFilesAtOnce(const std::string& prefix, std::vector<StoredObject>& blobs) {
  const BlobListing listing(prefix);
  return Enumerate(
      "GetFilesAtOnce", {"GET", listing.container, listing.query}, [&](const Entry& blob) {
        const std::string name = get_file_name(blob.name);
        blobs.push_back({.path = listing.container + "/" + blob.name,
                         .marker = blob.folder || name.empty() || name == kMarkerName});
      });
}

AERROR AzureBlob::FindAnyBelow(const std::string& path) {
  BlobListing listing(path + "/");
  listing.query["maxresults"] = "1";
  bool found = false;
  const AERROR result = Enumerate(
      "GetFileInfo", {"GET", listing.container, listing.query}, [&](const Entry&) { found = true; },
      /*enough=*/&found);
  return result == AERROR::SUCCESS && !found ? AERROR::FILE_NOT_FOUND : result;
}

}  // namespace AZUREBLOB
