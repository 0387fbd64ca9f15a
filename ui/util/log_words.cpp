#include "ui/util/log_words.h"

#include <cxxabi.h>

#include <cstdlib>
#include <memory>

namespace ui {

QString errorTypeName(const std::exception_ptr& error) {
  if (!error) return {};
  const char* const mangled = error.__cxa_exception_type()->name();
  const std::unique_ptr<char, decltype(&free)> name(
      abi::__cxa_demangle(mangled, nullptr, nullptr, nullptr), free);
  return QString(name ? name.get() : mangled).section("::", -1);
}

}  // namespace ui
