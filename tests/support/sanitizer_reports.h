#pragma once

namespace test {

// Fails the running test, at its own end, for each report of a sanitizer in the programs that were
// started in its lifetime: nobody reads their standard error, or minds how they end.
class SanitizerReports {
 public:
  SanitizerReports();
  SanitizerReports(const SanitizerReports&) = delete;
  SanitizerReports& operator=(const SanitizerReports&) = delete;
  ~SanitizerReports();
};

}  // namespace test
