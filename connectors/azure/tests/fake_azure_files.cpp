#include "connectors/azure/tests/fake_azure_files.h"

#include <sstream>

#include "common/crypto.h"

namespace fake {
namespace {

constexpr size_t kLargestRange = 4 << 20;

Response Error(int status, const std::string& code) {
  return Response::Xml("<Error>" + Element("Code", code) + "</Error>", status)
      .With("x-ms-error-code", code);
}

std::string Tag(const Item& item) { return "\"0x" + std::to_string(item.revision) + "\""; }

Response Changed(int status, const Item& item) {
  return {status, {{"Last-Modified", HttpTime(item.modified)}, {"ETag", Tag(item)}}};
}

// Unless `switch_name` is on, the service drops the dots at the end of each name.
std::string StoredPath(const Request& request, const char* switch_name, const std::string& path) {
  const bool keeps_dots =
      request.Header("x-ms-version") >= "2022-11-02" && request.Header(switch_name) == "true";
  std::istringstream names(path);
  std::string stored;
  for (std::string name; std::getline(names, name, '/');) {
    if (!keeps_dots) name.erase(name.find_last_not_of('.') + 1);
    if (!name.empty()) stored += (stored.empty() ? "" : "/") + name;
  }
  return stored;
}

std::string Listed(const Item& item, const std::string& tag, bool with_time) {
  return "<" + tag + ">" + Element("Name", item.name) + "<Properties>" +
         (item.folder ? "" : Element("Content-Length", std::to_string(item.size()))) +
         (with_time ? Element("Last-Modified", HttpTime(item.modified)) : "") + "</Properties></" +
         tag + ">";
}

// With the byte order mark that the service sends.
Response Results(const std::string& list, const std::string& entries, const std::string& next) {
  Response response = Response::Xml("<EnumerationResults><" + list + ">" + entries + "</" + list +
                                    ">" + Element("NextMarker", next) + "</EnumerationResults>");
  response.body.insert(0, "\xEF\xBB\xBF");
  return response;
}

}  // namespace

AzureFiles::AzureFiles() : Service({}, "root", Tree::Names::kAnyCapitals) {
  tree().PutFolder("share");
  Route("", "/{*}", [this](const Request& request) {
    Response answer;
    try {
      answer = Serve(request);
    } catch (const Response& refusal) {
      answer = refusal;
    }
    return std::move(answer).With("x-ms-request-id", "1");
  });
}

Response AzureFiles::Serve(const Request& request) {
  if (request.path == "/") return ListShares();
  if (request.method == "PUT" && request.Header("Content-Length").empty())
    return Error(411, "MissingContentLengthHeader");
  const std::string path = StoredPath(request, "x-ms-allow-trailing-dot", request.args[0]);
  if (path.find_first_of("\"\\:|<>*?") != path.npos) return Error(400, "InvalidResourceName");
  return request.query.contains("restype") ? ServeFolder(request, path) : ServeFile(request, path);
}

void AzureFiles::SetCopies(int pending_look_ups, std::string outcome) {
  const auto lock = tree().Lock();
  pending_look_ups_ = pending_look_ups;
  outcome_ = std::move(outcome);
}

void AzureFiles::SetClock(std::time_t offset) {
  const auto lock = tree().Lock();
  clock_offset_ = offset;
}

void AzureFiles::SetKey(std::string key) {
  const auto lock = tree().Lock();
  key_ = std::move(key);
}

bool AzureFiles::IsAuthorized(const Request& request) const {
  const std::string length = request.body.empty() ? "" : std::to_string(request.body.size());
  std::string text = request.method + "\n\n\n" + length + "\n" + request.Header("Content-MD5") +
                     "\n" + request.Header("Content-Type") + "\n\n\n\n\n\n" +
                     request.Header("Range") + "\n";
  for (const auto& [name, value] : request.headers) {
    if (name.starts_with("x-ms-")) text += name + ":" + value + "\n";
  }
  text += "/tess" + request.path;
  for (const auto& [name, value] : request.query) text += "\n" + name + ":" + value;
  constexpr std::time_t kGoodFor = 15 * 60;
  std::tm sent = {};
  if (!strptime(request.Header("x-ms-date").c_str(), "%a, %d %b %Y %H:%M:%S GMT", &sent) ||
      std::abs(timegm(&sent) - std::time(nullptr) - clock_offset_) > kGoodFor) {
    return false;
  }
  return !request.Header("x-ms-version").empty() &&
         request.Header("Authorization") ==
             "SharedKey tess:" + Base64Encode(HmacSha256(*Base64Decode(key_), text));
}

Response AzureFiles::Unauthorized() const {
  return Error(403, "AuthenticationFailed")
      .With("Date", HttpTime(std::time(nullptr) + clock_offset_));
}

Item AzureFiles::Need(const std::string& path, bool folder) const {
  const std::optional<Item> item = tree().Find(path);
  if (!item || item->folder != folder) throw Error(404, "ResourceNotFound");
  return *item;
}

Item AzureFiles::PutFile(const std::string& path, std::string content) {
  Need(SplitPath(path).first, /*folder=*/true);
  const std::optional<Item> old = tree().Find(path);
  if (old && old->folder) throw Error(409, "ResourceTypeMismatch");
  if (old) copies_.erase(old->id);
  return tree().Put(path, std::move(content));
}

Response AzureFiles::ListShares() {
  std::string entries;
  for (const Item& share : tree().Children(tree().root_id())) {
    entries += Listed(share, "Share", /*with_time=*/true);
  }
  return Results("Shares", entries, "");
}

Response AzureFiles::ListDirectory(const Request& request, const Item& directory) {
  const bool with_times =
      request.Query("include") == "Timestamps" && request.Header("x-ms-version") >= "2020-06-12";
  const Page page = PageOf(tree().Children(directory.id), request.Query("marker"),
                           request.Number("maxresults", 5000));
  std::string entries;
  for (const Item& item : page.entries) {
    entries += Listed(item, item.folder ? "Directory" : "File", with_times);
  }
  return Results("Entries", entries, page.next);
}

Response AzureFiles::ServeFolder(const Request& request, const std::string& path) {
  if (request.method == "PUT") {
    Need(SplitPath(path).first, /*folder=*/true);
    if (tree().Find(path)) return Error(409, "ResourceAlreadyExists");
    return Changed(201, tree().PutFolder(path));
  }
  const Item folder = Need(path, /*folder=*/true);
  if (request.Query("comp") == "list") return ListDirectory(request, folder);
  if (request.method != "DELETE") return Changed(200, folder);
  if (request.Query("restype") != "share" && !tree().Children(folder.id).empty()) {
    return Error(409, "DirectoryNotEmpty");
  }
  tree().Remove(folder.id);
  return {202};
}

Response AzureFiles::ServeFile(const Request& request, const std::string& path) {
  if (request.method == "PUT" && !request.query.contains("comp")) {
    if (request.headers.contains("x-ms-copy-source")) return StartCopy(request, path);
    if (request.Header("x-ms-type") != "file") return Error(400, "MissingRequiredHeader");
    const size_t size = std::stoull(request.Header("x-ms-content-length"));
    return Changed(201, PutFile(path, std::string(size, '\0')));
  }
  const Item file = Need(path, /*folder=*/false);
  if (request.Query("comp") == "range") return WriteRange(request, file);
  if (request.Query("comp") == "copy") return AbortCopy(request, file);
  if (request.method == "HEAD") return DescribeFile(file);
  if (request.method == "DELETE") {
    tree().Remove(file.id);
    return {202};
  }
  Request read = request;
  if (read.headers.contains("x-ms-range")) read.headers["range"] = read.Header("x-ms-range");
  return Response::Content(read, file.content()).With("ETag", Tag(file));
}

Response AzureFiles::DescribeFile(const Item& file) {
  Response response = Changed(200, file).With("Content-Length", std::to_string(file.size()));
  const auto found = copies_.find(file.id);
  if (found == copies_.end()) return response;
  Copy& copy = found->second;
  if (copy.status == "pending" && copy.pending_look_ups-- == 0) {
    copy.status = outcome_;
    if (outcome_ == "success")
      response.headers["Last-Modified"] =
          HttpTime(tree().Write(file.id, std::move(copy.content)).modified);
  }
  return std::move(response).With("x-ms-copy-id", copy.id).With("x-ms-copy-status", copy.status);
}

Response AzureFiles::WriteRange(const Request& request, const Item& file) {
  size_t first = 0, last = 0;
  if (std::sscanf(request.Header("x-ms-range").c_str(), "bytes=%zu-%zu", &first, &last) != 2 ||
      request.Header("x-ms-write") != "update" || last - first + 1 != request.body.size()) {
    return Error(400, "InvalidHeaderValue");
  }
  if (request.body.size() > kLargestRange) return Error(413, "RequestBodyTooLarge");
  if (last >= file.content().size()) return Error(416, "InvalidRange");
  return Changed(201, tree().WriteAt(file.id, first, request.body));
}

Response AzureFiles::StartCopy(const Request& request, const std::string& path) {
  const std::string url = request.Header("x-ms-copy-source");
  const std::string from = Decode(url.substr(request.origin.size()));
  const Item source =
      Need(StoredPath(request, "x-ms-source-allow-trailing-dot", from), /*folder=*/false);
  const Item target = PutFile(path, std::string(source.content().size(), '\0'));
  const Copy& copy = copies_[target.id] = {tree().NewId(), source.content(), pending_look_ups_};
  return Changed(202, target).With("x-ms-copy-id", copy.id).With("x-ms-copy-status", copy.status);
}

Response AzureFiles::AbortCopy(const Request& request, const Item& file) {
  Copy& copy = copies_.at(file.id);
  if (request.Header("x-ms-copy-action") != "abort") return Error(400, "MissingRequiredHeader");
  if (request.Query("copyid") != copy.id) return Error(409, "CopyIdMismatch");
  if (copy.status != "pending") return Error(409, "NoPendingCopyOperation");
  copy.status = "aborted";
  tree().Write(file.id, "");
  return {204};
}

}  // namespace fake
