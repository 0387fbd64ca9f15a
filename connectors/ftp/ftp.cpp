#include "connectors/ftp/ftp.h"

#include <algorithm>

#include "common/log.h"
#include "common/masking.h"
#include "common/path.h"
#include "common/text.h"
#include "connectors/common/charset.h"
#include "connectors/common/options.h"

namespace _FTP {
namespace {

constexpr std::string_view kPlainScheme = "ftp://";
constexpr std::string_view kTlsScheme = "ftps://";
constexpr std::string_view kImplicitTlsPort = ":990";

// 7.88 can't; 8.14 is the oldest that is known to.
bool CanDoActiveTls() { return curl_version_info(CURLVERSION_NOW)->version_num >= 0x080e00; }

std::string WithScheme(std::string_view scheme, const std::string& url) {
  const size_t scheme_end = url.find("://");
  return std::string(scheme) + (scheme_end == url.npos ? url : url.substr(scheme_end + 3));
}

void ReadSignInValue(Settings& settings, const std::string& name, JsonObject& entry) {
  if (name == "url") {
    settings.SetAddress(TextValue(entry));
    settings.ssl = AsciiLower(settings.url).starts_with(kTlsScheme);
    if (settings.ssl || settings.url.find("://") == std::string::npos) {
      settings.url = WithScheme(kPlainScheme, settings.url);
    }
  }
  if (name == "user") settings.user = TextValue(entry);
  if (name == "password") settings.password = TextValue(entry);
  if (name == "anonymous") settings.anonymous = BoolValue(entry);
  if (name == "active") settings.active = BoolValue(entry);
}

Settings::Charset CharsetValue(JsonObject& entry) {
  const std::string choice = TextValue(entry);
  if (choice == "Local charset") return Settings::Charset::kLocal;
  return choice == "Force UTF-8" ? Settings::Charset::kUtf8 : Settings::Charset::kAuto;
}

time_t OffsetValue(JsonObject& entry) {
  const auto number = [&](const char* member) -> time_t { return std::stoi(entry.TextAt(member)); };
  return (number("value_hours") * 60 + number("value_mins")) * 60;
}

}  // namespace

FTP::FTP(IProtocolManager* manager) : SessionConnector(manager, kInfo, Settings::Type::kFtp) {}

void FTP::OnOptionField(const std::string& name, JsonObject& entry) {
  if (name == "charset") {
    ChangeSettings([&](Settings& settings) { settings.charset = CharsetValue(entry); });
  }
  if (name == "use_server_time") SetFeature(kFeatureLocalTimes, BoolValue(entry));
  if (name == "server_time_offset") manual_offset_ = OffsetValue(entry);
  SessionConnector::OnOptionField(name, entry);
}

AERROR FTP::Connect(IProtocolAuth*, const char* sign_in_json) {
  // After an unreadable text, what is known so far is still worth a try.
  ReadSignIn(sign_in_json, ReadSignInValue);
  if (settings().ssl && settings().active && !CanDoActiveTls()) {
    TS_LOG(WARNING, kLogProtocol,
           "this libcurl hangs in active mode under TLS; using passive mode");
    ChangeSettings([](Settings& settings) { settings.active = false; });
  }
  if (const AERROR result = SignInEitherWay()) return result;
  if (!settings().root_path.empty() && ProbeAsFolder("/") == AERROR::FILE_NOT_FOUND) {
    return AERROR::PATH_NOT_FOUND;
  }

  if (sessions()->IsSupportMLSD()) {
    tz_offset_ = 0;
    SetFeature(kFeatureTrueTimes, true);
  } else {
    CheckTimezoneGap();
  }
  return AERROR::SUCCESS;
}

AERROR FTP::SignInEitherWay() {
  const auto sign_in = [this](bool implicit) {
    ChangeSettings([&](Settings& settings) {
      if (settings.ssl)
        settings.url = WithScheme(implicit ? kTlsScheme : kPlainScheme, settings.url);
    });
    const AERROR result = SignIn();
    TS_LOG(DEBUG, kLogProtocol, "%s with %s FTPS url:%s, return %d", "Connect",
           implicit ? "implicit" : "explicit", MaskUrl(settings().url).c_str(), result);
    return result;
  };
  // Asking an implicit server for TLS takes the whole time-out.
  const bool implicit_first = settings().ssl && settings().url.ends_with(kImplicitTlsPort);
  const AERROR result = sign_in(implicit_first);
  // A server that got as far as its certificate has understood us; asking again would only hide
  // its answer.
  const bool understood = result == AERROR::SUCCESS || result == AERROR::ACCESS_DENIED ||
                          result == AERROR::CERT_INVALID;
  return understood || !settings().ssl ? result : sign_in(!implicit_first);
}

AERROR FTP::GetUserInfo(char* buf, int* len) {
  if (!buf || !len) return AERROR::ACCESS_VIOLATION;
  const Settings now = settings();
  const std::string text = (now.ssl ? WithScheme(kTlsScheme, now.url) : now.url) + ServerPath("/");
  if (*len <= static_cast<int>(text.size())) {
    *len = static_cast<int>(text.size());
    return AERROR::INSUFFICIENT_BUFFER;
  }
  text.copy(buf, text.size());
  return AERROR::SUCCESS;
}

AERROR FTP::GetQuota(unsigned long long* total, unsigned long long* used) {
  if (total) *total = total_space();
  if (used) *used = quota_used_;
  return AERROR::SUCCESS;
}

AERROR FTP::SetQuota(unsigned long long total, unsigned long long used) {
  set_total_space(total);
  quota_used_ = used;
  return AERROR::SUCCESS;
}

std::string FTP::CommandPath(const std::string& id) const {
  std::string path = ServerPath(id).substr(1);
  // Servers skip a first blank, and take "~" for a home folder and "-" for an option. In the
  // drive's own folder that may be meant, in an item's name it never is.
  const bool misread = path.find_first_of(" \t~-") == 0 && AbsoluteId(id) == "/" + path;
  if (misread) path.insert(0, "./");
  constexpr std::string_view kTelnetCommand = "\xFF";
  if (path.find(kTelnetCommand) != path.npos) {
    const std::shared_ptr<pool> current = sessions();
    const std::optional<bool> reads_telnet = current ? current->ReadsTelnet() : std::nullopt;
    if (!reads_telnet) throw AERROR::TIMEDOUT;  // A guess could hit another file.
    if (*reads_telnet) replace_all(path, kTelnetCommand, "\xFF\xFF");
  }
  return path;
}

bool FTP::CanSend(const std::string& id) const {
  return std::ranges::none_of(ServerPath(id), [](char c) { return c == '\r' || c == '\n' || !c; });
}

std::optional<std::string> FTP::NewId(const std::string& folder, const std::string& name) const {
  const std::string leaf =
      ServerUsesUtf8() ? name : ConvertCharset(kLocaleCharset, "UTF-8", name).value_or(name);
  std::string id = JoinPath(AbsoluteId(folder), leaf);
  if (!IsPlainName(leaf) || !CanSend(id)) return std::nullopt;
  return id;
}

std::string FTP::NameForHost(const std::string& listed_name) const {
  if (ServerUsesUtf8()) return listed_name;
  return ConvertCharset("UTF-8", kLocaleCharset, listed_name).value_or(listed_name);
}

bool FTP::ServerUsesUtf8() const {
  const std::shared_ptr<pool> current = sessions();
  return current && current->IsSupportUTF8();
}

}  // namespace _FTP
