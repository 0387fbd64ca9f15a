#include "connectors/common/connector.h"

#include <algorithm>
#include <cstdlib>
#include <cstring>
#include <limits>

#include "common/log.h"
#include "common/places.h"
#include "common/text.h"
#include "common/text_result.h"
#include "connectors/common/options.h"

namespace {

constexpr long long kKiB = 1024;
constexpr long long kTiB = 1LL << 40;
constexpr long long kDefaultTotalSpace = 2048 * kTiB;

// An option's number of `unit`s, as far as the type holds it.
template <class Number>
Number Scaled(JsonObject& entry, long long unit) {
  return std::clamp(NumberValue(entry), 0LL, std::numeric_limits<Number>::max() / unit) * unit;
}

}  // namespace

Connector::Connector(IProtocolManager* manager, const ConnectorInfo& info)
    : SuperProtocol(manager),
      info_(info),
      features_(info.features),
      total_space_(kDefaultTotalSpace) {
  if (!manager) return;
  const std::string module = string_format("Tessara3_%s.dylib_%s .0", info.module, kProductVersion);
  char pid[256] = {};
  int capacity = sizeof pid;
  manager->CheckValidation(module.c_str(), pid, &capacity);  // Only what it writes counts.
  SuperProtocol::SetOpt("pid", std::string(pid, strnlen(pid, sizeof pid)).c_str());
}

void Connector::FreeMsg(char* text) { std::free(text); }

AERROR Connector::SetOpt(const char* key, const char* value) {
  if (!key || !value) return AERROR::INVALID_PARAMETER;
  const std::string name = AsciiLower(key);
  if (name == "option_fields" && *value &&
      !ForEachFormValue(value, std::bind_front(&Connector::ApplyOptionField, this))) {
    // Not the text itself: it may hold the proxy's password.
    TS_LOG(ERROR, kLogProtocol, "%s: not all options could be read", __func__);
    return UnreadableOptionsResult();
  }
  OnOption(name, value);
  return SuperProtocol::SetOpt(key, value);
}

void Connector::ApplyOptionField(const std::string& name, JsonObject& entry) {
  if (name == "speedlimit") {
    set_speed_limit(Scaled<long long>(entry, kKiB));
  } else if (name == "maxtotal") {
    total_space_ = Scaled<long long>(entry, kTiB);
  } else if (name == "contimeout") {
    if (const int seconds = Scaled<int>(entry, 1)) OnConnectTimeout(seconds);
  } else if (name == "proxy") {
    OnProxy(ProxyValue(entry));
  }
  OnOptionField(name, entry);
}

void Connector::SetFeature(unsigned long long bits, bool on) {
  if (on) {
    features_ |= bits;
  } else {
    features_ &= ~bits;
  }
}

AERROR Connector::GetType(char** out) {
  if (out) *out = const_cast<char*>(info_.types);
  return AERROR::SUCCESS;
}

AERROR Connector::GetRootID(char* buf, int* len) {
  const AERROR result = CopyText(info_.root_id, buf, len);
  // An empty id needs no buffer.
  return result == AERROR::INSUFFICIENT_BUFFER && *len == 0 ? AERROR::SUCCESS : result;
}

AERROR Connector::GetCredential(char* buf, int* len) {
  if (!len) return AERROR::INVALID_PARAMETER;
  const std::string text = sign_in_text();
  if (text.empty()) return AERROR::FS_NEED_AUTHORIZE;
  const AERROR result = CopyText(text, buf, len);
  // The caller has its text, whether or not the host keeps anything for this drive.
  if (result == AERROR::SUCCESS) WriteConfiguration("pid", GetPID().c_str());
  return result;
}

AERROR Connector::GetQuota(unsigned long long* total, unsigned long long* used) {
  if (total) *total = total_space_;
  if (used) *used = 1;
  return AERROR::SUCCESS;
}

AERROR Connector::Rename(const char* id, const char* folder, _FS_FILE_V2* record, char** msg) {
  return Move(id, folder, record, msg);
}

AERROR Connector::MoveDir(const char* id, const char* folder, _FS_FILE_V2* record, char** msg) {
  return Move(id, folder, record, msg);
}

AERROR Connector::DeleteDirectory(_FS_FILE_V2* record, char** msg) { return Delete(record, msg); }

AERROR Connector::SetQuota(unsigned long long, unsigned long long) { return AERROR::NOT_SUPPORTED; }

AERROR Connector::GetChanges(IFileChanges*, char**) { return AERROR::NOT_SUPPORTED; }

AERROR Connector::SetFileTime(const char*, const char*, const char*, const char*, _FS_FILE_V2*,
                              char**) {
  return AERROR::NOT_SUPPORTED;
}

AERROR Connector::GetShareableLink(_FS_FILE_V2*, std::string&) { return AERROR::NOT_SUPPORTED; }
