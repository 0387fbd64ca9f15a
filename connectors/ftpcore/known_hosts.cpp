#include "connectors/ftpcore/known_hosts.h"

#include <unistd.h>

#include "common/files.h"
#include "common/log.h"
#include "common/places.h"
#include "common/text.h"
#include "common/url.h"

namespace _FTP {

KnownHost::KnownHost(const std::string& url) {
  const UrlParts server = SplitUrl(url);
  file_ = GetKnownHostsPath() + "/" + URLEncode(server.host, true) + "_" + server.port;
}

bool KnownHost::Guard(CURL* curl) {
  // libcurl only warns when it can't write, and every contact would be the first.
  const std::string folder = GetKnownHostsPath();
  const bool usable = CreateDirectoryRecursively(folder) &&
                      (access(file_.c_str(), R_OK) == 0 || access(folder.c_str(), W_OK) == 0);
  if (!usable) {
    TS_LOG(ERROR, kLogProtocol, "cannot keep the server's host key in [%s]", file_.c_str());
    return false;
  }
  return curl_easy_setopt(curl, CURLOPT_SSH_KNOWNHOSTS, file_.c_str()) == CURLE_OK &&
         curl_easy_setopt(curl, CURLOPT_SSH_KEYFUNCTION, &KnownHost::Judge) == CURLE_OK &&
         curl_easy_setopt(curl, CURLOPT_SSH_KEYDATA, this) == CURLE_OK;
}

int KnownHost::Judge(CURL*, const curl_khkey*, const curl_khkey*, curl_khmatch match, void* self) {
  auto& host = *static_cast<KnownHost*>(self);
  const std::string& file = host.file_;
  // A key of another algorithm than the recorded one counts as missing too.
  const bool first_contact = match == CURLKHMATCH_MISSING &&
                             (access(file.c_str(), F_OK) != 0 || ReadWholeFile(file) == "");
  host.has_met_ = match == CURLKHMATCH_OK || first_contact;
  if (host.has_met_) return first_contact ? CURLKHSTAT_FINE_ADD_TO_FILE : CURLKHSTAT_FINE;
  TS_LOG(ERROR, kLogProtocol,
         "the server's host key has changed; remove [%s] to accept the new one", file.c_str());
  return CURLKHSTAT_REJECT;
}

}  // namespace _FTP
