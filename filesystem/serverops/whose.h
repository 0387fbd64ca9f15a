// Whose is the copy of a file that the server has? It is replaced or deleted only if it is ours,
// never because it looks old: clocks differ, and restored backups bring old times.
#pragma once

#include <string>

#include "common/aerror.h"

enum class Whose {
  kOurs,             // A version that was known here, or content that was sent.
  kToStay,           // Whosever it is, who asks has nothing to take there.
  kOthers,           // Somebody else has saved it.
  kOthersSinceRead,  // So he has since the program that asks has read the file.
  kOthersName,       // It is another file, which has taken the name.
  kUnknown,          // The server doesn't give its content.
  kUndecided,        // Only all of it would tell, and a program waits (ReadBack).
};

// How much of a copy is read to know it. While a program waits only the end is: that tells most of
// others' work, and whose a small copy is. Nothing else is deleted or replaced before all of it has
// been read, in a job for which no program waits.
enum class ReadBack { kAll, kEnd };
inline constexpr long long kReadBackEnd = 32 << 10;

// What becomes of a change that would replace or delete it, and `why`: in the window's own words,
// where that tells of it.
inline AERROR ResultFor(Whose whose, std::string* why = nullptr) {
  const auto refuse = [why](const char* text) {
    if (why) *why = text;
    return AERROR::ALREADY_EXISTS;
  };
  switch (whose) {
    case Whose::kOurs:
      return AERROR::SUCCESS;
    case Whose::kToStay:
      return AERROR::CANCEL;
    case Whose::kOthers:
      return refuse("Somebody else has saved this file in the meantime.");
    case Whose::kOthersSinceRead:
      return refuse("Somebody else has saved this file since it was read.");
    case Whose::kOthersName:
      return refuse("An item with the same name already exists on the server.");
    case Whose::kUnknown:
    case Whose::kUndecided:
      break;
  }
  return AERROR::FILE_READ_FAILED;
}
