#include "service/fskit/ctl_channel.h"

#include "common/background.h"
#include "common/control/result_codes.h"
#include "common/log.h"
#include "common/path.h"
#include "platform/unicode.h"

namespace {

using namespace std::chrono_literals;

// Lets the client, which looks at its deadline between two polls, be the first to give up.
constexpr auto kTimeToGiveUp = 1s;

}  // namespace

std::chrono::milliseconds FSKitCtlDeadlineFor(std::string_view method) {
  if (method == "refresh_path") return 120s;
  if (method == "get_protocol_info") return 2s;
  return method == "set_loglevel" ? 5s : 30s;
}

JsonObject RewritePathForExtension(const std::string& mount_point, const JsonObject& request) {
  JsonObject copy = request.Copy();
  const std::string method = request.TextAt("cmd");
  if (method != "refresh_path" && method != "exists_path" && method != "get_file_id") return copy;
  // The two texts may differ in how they write accents.
  const std::string path = request.TextAt("data/path");
  auto inside = PathBelow(mount_point, path);
  if (!inside) inside = PathBelow(unicodeNFC(mount_point), unicodeNFC(path));
  if (inside) copy["data"].Insert("path", inside->empty() ? "/" : *inside);
  return copy;
}

CtlChannel::CtlChannel(std::string mount_point, XattrBackend backend)
    : mount_point_(std::move(mount_point)),
      client_(std::make_shared<ControlXattrClient>(mount_point_, std::move(backend))) {}

int CtlChannel::Request(const JsonObject& request, JsonObject& reply) const {
  const std::string method = request.TextAt("cmd", "?");
  const auto limit = FSKitCtlDeadlineFor(method);
  auto exchange = RunInBackground([client = client_,
                                   text = RewritePathForExtension(mount_point_, request).ToText(),
                                   limit] { return client->Request(text, limit); });
  const auto answer = AwaitResult(std::move(exchange), Deadline(limit + kTimeToGiveUp))
                          .value_or(ControlXattrClient::Reply{ret_code::kTimedOut});
  const bool answered = answer.result == ret_code::kSuccess;
  TS_LOG_AT(answered ? LOGLEVEL::DEBUG : LOGLEVEL::WARNING, kLogService,
            "FSKit ctl: %s id=%llu -> %d (%zu bytes) -- %s", method.c_str(),
            static_cast<unsigned long long>(answer.id), answer.result, answer.text.size(),
            mount_point_.c_str());
  if (!answered) return answer.result;
  reply = JsonObject::Parse(answer.text).value_or(JsonObject());
  return reply.IsObject() ? ret_code::kSuccess : ret_code::kNoAnswer;
}
