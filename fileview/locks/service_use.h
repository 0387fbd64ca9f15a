#pragma once

// One user of the library that reaches the mount service. All windows share one opening of it,
// since closing it ends every wait in it: it is opened, in the background, for the first user and
// closed with the last.
class ServiceUse {
 public:
  ServiceUse();
  ServiceUse(const ServiceUse&) = delete;
  ServiceUse& operator=(const ServiceUse&) = delete;
  ~ServiceUse();  // No thread may be in AwaitOpen.

  // Waits until the service answers, however long. False when it is the wrong one, or on Cancel.
  bool AwaitOpen() const;
  void Cancel();  // Any thread.

 private:
  bool cancelled_ = false;
};
