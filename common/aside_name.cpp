#include "common/aside_name.h"

#include "common/crypto.h"

namespace {

constexpr std::string_view kAsideMark = ".replaced-";
constexpr size_t kAsideRandomLetters = 8;
constexpr size_t kLongestNameKeptAside = 200;

std::string MakeName(const std::string& name, std::string_view mark) {
  return (name.size() <= kLongestNameKeptAside ? name : "file") + std::string(mark) +
         NewUUID().substr(0, kAsideRandomLetters);
}

}  // namespace

std::string MakeAsideName(const std::string& name) { return MakeName(name, kAsideMark); }

std::string MakeDraftName(const std::string& name) { return MakeName(name, ".upload-"); }

bool IsAsideName(const std::string& name) {
  return name.size() > kAsideRandomLetters &&
         std::string_view(name).substr(0, name.size() - kAsideRandomLetters).ends_with(kAsideMark);
}
