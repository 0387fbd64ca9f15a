#pragma once

// Makes all upload waits of one kernel request share one deadline, so that they never add up.
// It belongs to its thread; while one is armed, an inner one changes nothing.
class UploadWaitBudget {
 public:
  explicit UploadWaitBudget(unsigned long long ms);  // 0: the default of upload_drain_timeout.
  UploadWaitBudget(const UploadWaitBudget&) = delete;
  UploadWaitBudget& operator=(const UploadWaitBudget&) = delete;
  ~UploadWaitBudget();

  static bool Armed();
  // What is left, at least 1; `fallback` (0: the default) when none is armed.
  static unsigned long long RemainingMs(unsigned long long fallback);

 private:
  const bool owner_;
};
