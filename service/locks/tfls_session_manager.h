#pragma once

#include <map>
#include <memory>
#include <mutex>
#include <string>

#include "service/locks/tfls_session.h"

// The open channels of the file-lock service. Drives and clients share the session of a channel,
// which is closed when the last of them has let go. Any thread.
class TFLSessionManager {
 public:
  // The process's; it is never destroyed.
  static TFLSessionManager& GetInstance();

  // Counts one more user of the channel and connects when it is the first. Null for an empty name.
  std::shared_ptr<TFLSession> CreateSession(const std::string& channel, const std::string& token);
  void CloseSession(const std::string& channel);
  std::shared_ptr<TFLSession> FindSession(const std::string& channel) const;

  // For the next connection and the next call of every session, also of those made later.
  void SetProxy(const LockProxy& proxy);

 private:
  struct Entry {
    std::shared_ptr<TFLSession> session;
    int clients = 0;
  };

  mutable std::mutex mutex_;  // Never held while a session connects or closes.
  std::map<std::string, Entry> channels_;
  LockProxy proxy_;
};
