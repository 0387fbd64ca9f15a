#include "standins/fskit/script.h"

#include <algorithm>
#include <cstdlib>
#include <fstream>

#include "common/files.h"
#include "common/text.h"

namespace tsfsext {
namespace {

std::string ScriptPath() { return OrEmpty(std::getenv("TSFSEXT_SCRIPT")); }
std::string JournalPath() { return ScriptPath() + ".journal"; }

}  // namespace

JsonObject ReadScript() {
  if (ScriptPath().empty()) return {};
  return JsonObject::Parse(ReadWholeFile(ScriptPath()).value_or("")).value_or(JsonObject());
}

void Journal(const std::string& line) {
  if (!ScriptPath().empty()) std::ofstream(JournalPath(), std::ios::app) << line + "\n";
}

size_t CountJournalLines(const std::string& beginning) {
  return std::ranges::count_if(
      tokenize(ReadWholeFile(JournalPath()).value_or(""), '\n'),
      [&](const std::string& line) { return line.starts_with(beginning); });
}

}  // namespace tsfsext
