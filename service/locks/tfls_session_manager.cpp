#include "service/locks/tfls_session_manager.h"

#include "common/log.h"

TFLSessionManager& TFLSessionManager::GetInstance() {
  static auto* const instance = new TFLSessionManager;
  return *instance;
}

std::shared_ptr<TFLSession> TFLSessionManager::CreateSession(const std::string& channel,
                                                             const std::string& token) {
  if (channel.empty()) return nullptr;
  std::unique_lock lock(mutex_);
  if (const auto open = channels_.find(channel); open != channels_.end()) {
    ++open->second.clients;
    return open->second.session;
  }
  const auto session = std::make_shared<TFLSession>(channel, token, proxy_);
  channels_[channel] = {session, 1};
  lock.unlock();
  session->Connect();
  return session;
}

void TFLSessionManager::CloseSession(const std::string& channel) {
  std::unique_lock lock(mutex_);
  const auto open = channels_.find(channel);
  if (open == channels_.end()) {
    TS_LOG(DEBUG, kLogService, "There is no TFLS channel");
  } else if (--open->second.clients > 0) {
    TS_LOG(DEBUG, kLogService, "There is another client.");
  } else {
    const auto session = channels_.extract(open).mapped().session;
    lock.unlock();
    session->Close();
  }
}

std::shared_ptr<TFLSession> TFLSessionManager::FindSession(const std::string& channel) const {
  const std::lock_guard lock(mutex_);
  const auto open = channels_.find(channel);
  return open == channels_.end() ? nullptr : open->second.session;
}

void TFLSessionManager::SetProxy(const LockProxy& proxy) {
  const std::lock_guard lock(mutex_);
  proxy_ = proxy;
  for (const auto& [channel, entry] : channels_) entry.session->api().SetProxy(proxy);
}
