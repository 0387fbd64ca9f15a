#include "tests/support/sanitizer_reports.h"

#include <gtest/gtest.h>

#include <cstdlib>
#include <filesystem>

#include "common/path.h"
#include "common/text.h"
#include "tests/support/support.h"

namespace test {
namespace {

namespace fs = std::filesystem;

constexpr char kReportPrefix[] = "/tmp/sanitizer_report";

}  // namespace

SanitizerReports::SanitizerReports() {
  for (const char* variable : {"ASAN_OPTIONS", "TSAN_OPTIONS", "UBSAN_OPTIONS"}) {
    const std::string options = OrEmpty(getenv(variable));
    if (options.find("log_path") != std::string::npos) continue;
    setenv(variable, (options + " log_path=" + kReportPrefix).c_str(), /*replace=*/1);
  }
}

SanitizerReports::~SanitizerReports() {
  for (const fs::path& file : fs::directory_iterator(ParentPath(kReportPrefix))) {
    if (!file.native().starts_with(kReportPrefix)) continue;
    ADD_FAILURE() << ReadFile(file);
    fs::remove(file);
  }
}

}  // namespace test
