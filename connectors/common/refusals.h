// What a service's refusals mean. Their numbers don't tell: one service says 403 to who has no
// right and to who asks too often, another 409 to all that it won't do. So each service has one
// table of its reasons. A connector names it once, and every request of its goes by it:
//
//   constexpr RefusalTable::Row kRows[] = {{409, "too_many_write_operations",
//   Refused::kPassesSoon},
//                                          {409, "path/not_found", Refused::kGone}};
//   const RefusalTable kRefusals = {[](const _CURLRTN& answer) -> RefusalTable::Reason {
//                                     return {.code = ErrorTextAt(answer, "error_summary")};
//                                   }, kRows};
//   const RefusalTable* refusals() const override { return &kRefusals; }  // in the connector
#pragma once

#include <optional>
#include <span>
#include <string>
#include <string_view>

#include "common/aerror.h"
#include "common/http/curl_result.h"
#include "common/http/http_status.h"

// Each is the HTTP status that says the same plainly. A request's own handlers get that one, and
// may still decide otherwise.
enum class Refused : int {
  kPassesSoon = http::kTooManyRequests,  // waits and repeats; TIMEDOUT in the end
  kNoRight = http::kForbidden,           // ACCESS_DENIED
  kTaken = http::kConflict,              // ALREADY_EXISTS
  kGone = http::kNotFound,               // FILE_NOT_FOUND
  kInTheWay = http::kLocked,             // SHARING_VIOLATION: a lock, a hold, a snapshot
};

struct RefusalTable {
  struct Reason {
    std::string code;        // the service's name for it; empty when the answer gives none
    std::string words = {};  // for the user; empty: the message in a JSON body
  };

  struct Row {
    int status;             // or http::kAnyStatus
    std::string_view code;  // "a" also stands for "a/b"
    Refused meaning;
  };
  static constexpr std::string_view kAnyCode = "*";

  std::optional<Refused> Find(int status, std::string_view code) const;

  Reason (*read)(const _CURLRTN& refusal);
  std::span<const Row> rows;  // the first that fits holds
};

// Gives `answer` the status that says plainly what the table knows of it.
std::optional<Refused> Translate(const RefusalTable& table, const char* request, _CURLRTN& answer);

AERROR ResultOf(Refused refusal);

// While it lives, the words of a refusal go from this thread's requests to an operation's
// `message`:
//
//   AERROR Box::Delete(_FS_FILE_V2* record, char** msg) {
//     const ExplainRefusals explain(msg);
class ExplainRefusals {
 public:
  explicit ExplainRefusals(char** message);
  ExplainRefusals(const ExplainRefusals&) = delete;
  ExplainRefusals& operator=(const ExplainRefusals&) = delete;
  ~ExplainRefusals();

 private:
  friend std::optional<Refused> Translate(const RefusalTable&, const char*, _CURLRTN&);

  static thread_local ExplainRefusals* current_;

  char** const message_;
  ExplainRefusals* const outer_;
  std::string words_;  // of the last answer
};
