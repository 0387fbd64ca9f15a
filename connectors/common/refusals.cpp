#include "connectors/common/refusals.h"

#include <algorithm>
#include <utility>

#include "common/http/http_error_message.h"
#include "common/log.h"

thread_local ExplainRefusals* ExplainRefusals::current_ = nullptr;

std::optional<Refused> RefusalTable::Find(int status, std::string_view code) const {
  const auto row = std::ranges::find_if(rows, [&](const Row& each) {
    const bool has_code =
        each.code == kAnyCode || each.code == code ||
        (!each.code.empty() && code.starts_with(each.code) && code[each.code.size()] == '/');
    return has_code && (each.status == status || each.status == http::kAnyStatus);
  });
  return row == rows.end() ? std::nullopt : std::optional(row->meaning);
}

std::optional<Refused> Translate(const RefusalTable& table, const char* request, _CURLRTN& answer) {
  ExplainRefusals* const explain = ExplainRefusals::current_;
  if (explain) explain->words_.clear();
  if (answer.code != CURLE_OK || answer.status < http::k4xx) return std::nullopt;

  RefusalTable::Reason reason = table.read(answer);
  if (reason.words.empty()) {
    reason.words = http_error_message::FromJsonBody(answer.Body().data(), answer.Body().size());
  }
  const std::optional<Refused> meaning = table.Find(answer.status, reason.code);
  int plain = meaning ? static_cast<int>(*meaning) : answer.status;
  // This one leaves open whether a change was made, as its like do.
  if (meaning == Refused::kPassesSoon && answer.status >= http::k5xx) {
    plain = http::kServiceUnavailable;
  }
  TS_LOG(MESSAGE, kLogProtocol, "%s >> HTTP %d [%s], taken for %d: %s", request, answer.status,
         reason.code.c_str(), plain, http_error_message::Sanitize(reason.words, 300).c_str());
  answer.status = plain;
  if (explain) explain->words_ = std::move(reason.words);
  return meaning;
}

AERROR ResultOf(Refused refusal) {
  switch (refusal) {
    case Refused::kPassesSoon:
      return AERROR::TIMEDOUT;
    case Refused::kNoRight:
      return AERROR::ACCESS_DENIED;
    case Refused::kTaken:
      return AERROR::ALREADY_EXISTS;
    case Refused::kGone:
      return AERROR::FILE_NOT_FOUND;
    case Refused::kInTheWay:
      return AERROR::SHARING_VIOLATION;
  }
  return AERROR::FAILED;
}

ExplainRefusals::ExplainRefusals(char** message)
    : message_(message), outer_(std::exchange(current_, this)) {}

ExplainRefusals::~ExplainRefusals() {
  current_ = outer_;
  http_error_message::Put(message_, std::move(words_));
}
