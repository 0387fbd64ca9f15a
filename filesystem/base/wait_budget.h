#pragma once

// Makes all upload waits of one kernel request share one deadline, so that they never add up.
// It belongs to its thread; while one is armed, an inner one changes nothing.
class UploadWaitBudget {
 public:
  explicit UploadWaitBudget(unsigned long long ms);
  UploadWaitBudget(const UploadWaitBudget&) = delete;
  UploadWaitBudget& operator=(const UploadWaitBudget&) = delete;
  ~UploadWaitBudget();

  static bool Armed();
  // What is left, at least 1; `fallback` when none is armed.
  static unsigned long long RemainingMs(unsigned long long fallback);

 private:
  const bool owner_;
};
