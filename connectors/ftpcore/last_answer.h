#pragma once

#include <optional>
#include <string>
#include <string_view>

namespace _FTP {

// The last answer that an FTP server has given, heard line by line.
class LastAnswer {
 public:
  void Hear(std::string_view line);

  // Its last line. But of a refusal the first, which says why; what follows may be a farewell.
  const std::string& words() const { return words_; }
  // How much a download brings, where its server says that as it begins.
  std::optional<long long> TransferSize() const;

 private:
  std::string words_;
  std::string open_code_;  // of an answer that has more lines to come
};

}  // namespace _FTP
