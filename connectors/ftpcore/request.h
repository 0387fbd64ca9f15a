#pragma once

#include <curl/curl.h>

#include <chrono>
#include <ctime>
#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "common/aerror.h"
#include "common/http/upload_context.h"
#include "common/records.h"

namespace _FTP {

// An FTP server's answers from here on are refusals: first those that may pass, then the final
// ones.
inline constexpr long kFirstRefusal = 400, kFirstFinalRefusal = 500;

// One exchange with the server. With neither `receive` nor `upload` no content is transferred:
// `commands` are run, or the item at `path` is only looked at.
struct Request {
  // What follows the server's address in the URL, not encoded. A final "/" means a folder.
  std::string path = "/";
  std::vector<std::string> commands;
  std::string list_command;  // FTP: sent in place of LIST
  bool names_only = false;   // SFTP: the receiver gets a name and a line break in turn
  bool want_time = false;

  // Gets the file's or listing's bytes; false ends the transfer with CURLE_WRITE_ERROR. An SFTP
  // listing comes one entry a call.
  std::function<bool(std::string_view)> receive;
  // Hears the whole file's size before its bytes, from servers that tell it; with SFTP only when
  // the file doesn't go on after `length`. May be empty.
  std::function<void(long long)> hear_size;
  std::function<void(time_t)> hear_time;  // The same for its time, with `want_time`.
  // Hears of each answer before the first byte: a distant server gives several. May be empty.
  std::function<void()> hear_answer;
  long long offset = 0;
  long long length = 0;  // 0: up to the end

  _UPLOADCTX* upload = nullptr;
  long new_file_mode = 0644;    // SFTP
  long new_folder_mode = 0755;  // SFTP

  std::shared_ptr<_FS_HANDLE> handle;  // hears of the progress and cancels; may be null
  long long speed_limit = 0;           // bytes per second; 0: none
  // So long without a byte moved ends the request with CURLE_OPERATION_TIMEDOUT.
  std::chrono::seconds stall_limit{60};
  bool may_answer_late = false;  // An upload may always.
  // Of what deletes or replaces a file: while a session is long waited for, also until it has
  // signed in, somebody else may save that file. Then nothing is sent, and the code is
  // Reply::kTooLate.
  bool only_soon = false;

  // Whether it changes nothing on the server, and can be repeated.
  bool OnlyAsks() const { return !upload && commands.empty(); }

  // Whether it may take as long as a large file does.
  bool MovesFile() const { return upload || (receive && !path.ends_with('/')); }

  // Whether it reads more of a file than who only looks into it, or opens a small one.
  bool ReadsOn() const {
    constexpr long long kFirstRead = 128 * 1024;
    return MovesFile() && !upload && (length == 0 || length > kFirstRead);
  }
};

struct Reply {
  // The code of a request for which no session could be had.
  static constexpr CURLcode kNoSession = CURLE_FAILED_INIT;
  static constexpr CURLcode kTooLate = CURLE_AGAIN;
  // The server has done its part, but its listing shows only some of the items, or none.
  static constexpr CURLcode kIncomplete = CURLE_FTP_BAD_FILE_LIST;

  CURLcode code = kNoSession;
  AERROR sign_in = AERROR::SUCCESS;  // why there was no session, as connection::connect tells it
  long status = 0;                   // FTP: the server's last answer
  std::string words;                 // FTP: the last line of that answer; else why it failed
  std::optional<long long> size;     // of the file that was looked at
  std::optional<time_t> time;        // of the same, with `want_time`

  bool ok() const { return code == CURLE_OK; }

  // Whether its session is as good as before.
  bool SparesSession() const {
    switch (code) {
      case CURLE_OK:
      case CURLE_REMOTE_ACCESS_DENIED:
      case CURLE_REMOTE_FILE_NOT_FOUND:
      case CURLE_QUOTE_ERROR:
      case CURLE_WRITE_ERROR:
      case kTooLate:
        return true;
      default:
        return false;
    }
  }

  // Whether it has failed without the server's last word: that is neither trouble which passes, nor
  // a line that broke. We may have broken it off, too, and that is as good as a word.
  bool IsUnanswered() const {
    if (sign_in != AERROR::SUCCESS) return true;
    switch (code) {
      case CURLE_OK:
      case kIncomplete:
      case CURLE_WRITE_ERROR:
      case CURLE_ABORTED_BY_CALLBACK:
        return false;
      case CURLE_REMOTE_ACCESS_DENIED:
      case CURLE_REMOTE_FILE_NOT_FOUND:
      case CURLE_REMOTE_DISK_FULL:
      case CURLE_REMOTE_FILE_EXISTS:
      case CURLE_QUOTE_ERROR:
      case CURLE_UPLOAD_FAILED:
      case CURLE_FTP_COULDNT_RETR_FILE:
      case CURLE_PARTIAL_FILE:
      case CURLE_SSH:
        return status > 0 && status < kFirstFinalRefusal;
      default:
        return true;
    }
  }
};

}  // namespace _FTP
