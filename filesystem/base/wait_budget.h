#pragma once

// The upload waits of one kernel request. They share one deadline, so that they never add up, and
// one grace: so long the request lets uploads go on that are in its way, before it ends them.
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
  // What is left of the grace, at least 1; all of it when none is armed.
  static unsigned long long GraceMs();
  // 0 stands for the usual 2 s.
  static void SetGraceForTest(unsigned long long ms);

 private:
  const bool owner_;
};
