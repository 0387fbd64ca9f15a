#include "agent/accounts/push_link.h"

#include <QCoreApplication>
#include <QTimer>

#include "agent/base/log.h"
#include "agent/tscore/tscore.h"
#include "common/guarded.h"
#include "common/json_of.h"
#include "common/places.h"
#include "common/trust.h"
#include "push/socket_setup.h"

namespace agent {
namespace {

constexpr std::chrono::milliseconds kPauseBetweenConnections = std::chrono::seconds(5);

void OnMainThread(std::function<void()> job) {
  QMetaObject::invokeMethod(qApp, std::move(job), Qt::QueuedConnection);
}

}  // namespace

PushLink::PushLink(std::string token, Handlers handlers)
    : token_(std::move(token)), handlers_(std::move(handlers)) {}

void PushLink::Start() {
  if (stopped_) return;
  RunDetached(kLogAgent, "push check", [self = shared_from_this()] {
    const bool may_connect = self->handlers_.may_connect();
    OnMainThread([self, may_connect] { may_connect ? self->Connect() : self->StartAgainLater(); });
  });
}

void PushLink::Stop() {
  stopped_ = true;
  OnMainThread([self = shared_from_this()] {
    if (self->client_) self->client_->Close();
    self->client_.reset();
  });
}

void PushLink::Connect() {
  if (stopped_) return;
  void* made = nullptr;
  if (MaySendSecretsTo(vivovoz::PushServerAddress().toStdString()) && GetPush(nullptr, &made)) {
    client_ = ShareRefObject(static_cast<vivovoz::IPush*>(made));
    if (client_->Connect(this) == AERROR::SUCCESS) return;
    client_.reset();
  }
  StartAgainLater();
}

void PushLink::StartAgainLater() {
  QTimer::singleShot(kPauseBetweenConnections, qApp, [self = shared_from_this()] {
    self->client_.reset();  // Not earlier: it may still report an error.
    self->Start();
  });
}

void PushLink::Connected() {
  const JsonObject report = JsonOf({{"op", "report"},
                                    {"device_guid", TSCore::QueryDeviceID()},
                                    {"app_name", qApp->applicationName().toStdString()},
                                    {"version", kProductVersion}});
  if (const AERROR result = client_->Send(report.ToText().c_str())) Error(result);
  if (!stopped_) handlers_.connected();
}

void PushLink::Error(AERROR code) { TS_LOG(WARNING, kLogAgent, "Push: %s", GetAERRORA(code)); }

void PushLink::MessageReceived(const char* text) {
  if (!stopped_) handlers_.message(text);
}

}  // namespace agent
