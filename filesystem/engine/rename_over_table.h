// The names that a rename is taking from one file and giving to another just now.
#pragma once

#include <condition_variable>
#include <map>
#include <mutex>
#include <string>
#include <thread>

// Takes exact paths. Thread-safe.
class RenameOverTable {
 public:
  // The name is entered for as long as this lives.
  class Guard {
   public:
    Guard(RenameOverTable& table, const std::string& path);
    Guard(const Guard&) = delete;
    Guard& operator=(const Guard&) = delete;
    ~Guard();

   private:
    RenameOverTable& table_;
    std::multimap<std::string, std::thread::id>::iterator entry_;
  };

  // Waits, at most 30 s, until no other thread has the name entered. The texts are for the log.
  void WaitSettled(const std::string& path, const char* operation, const std::string& process);

 private:
  std::mutex mutex_;
  std::condition_variable ended_;
  std::multimap<std::string, std::thread::id> entries_;
};
