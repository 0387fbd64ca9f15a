#include "common/aside_name.h"

#include "common/crypto.h"

namespace {

constexpr std::string_view kAsideMark = ".replaced-";
constexpr size_t kAsideRandomLetters = 8;
constexpr size_t kLongestNameKeptAside = 200;

}  // namespace

std::string MakeAsideName(const std::string& name) {
  return (name.size() <= kLongestNameKeptAside ? name : "file") + std::string(kAsideMark) +
         NewUUID().substr(0, kAsideRandomLetters);
}

bool IsAsideName(const std::string& name) {
  return name.size() > kAsideRandomLetters &&
         std::string_view(name).substr(0, name.size() - kAsideRandomLetters).ends_with(kAsideMark);
}
