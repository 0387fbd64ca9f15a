#include "ui/helper/helper_transport.h"

#include <QSocketNotifier>
#include <system_error>

#include "common/deadline.h"
#include "platform/system.h"
#include "platform/user_socket.h"
#include "ui/log/ts_log.h"

namespace ui {
namespace {

using namespace std::chrono_literals;
using platform::Received;

constexpr auto kStepLimit = 1s;

[[noreturn]] void throwErrno(const char* step) {
  throw std::system_error(errno, std::generic_category(), step);
}

platform::UniqueFd bind(const std::string& path) {
  if (platform::ConnectToOwnUser(path, 0ms) || errno == EAGAIN) throw HelperSocketBusy(path);
  if (platform::UniqueFd listener = platform::ListenForOwnUser(path)) return listener;
  unlink(path.c_str());  // The second try tells what is wrong.
  if (platform::UniqueFd listener = platform::ListenForOwnUser(path)) return listener;
  throwErrno("bind");
}

}  // namespace

HelperConnection::HelperConnection(const std::string& path)
    : socket_(platform::ConnectToOwnUser(path, kStepLimit)) {
  if (!socket_) throwErrno("connect");
}

void HelperConnection::write(const JsonObject& message) const {
  if (!platform::SendAll(socket_.get(), encodeHelperFrame(message), kStepLimit))
    throwErrno("write");
}

QString HelperConnection::read() const {
  HelperFrameDecoder decoder;
  for (const Deadline deadline(kStepLimit);;) {
    std::string bytes;
    const Received received =
        platform::Receive(socket_.get(), bytes, std::chrono::milliseconds(deadline.LeftMs()));
    if (received == Received::kEnd) errno = ECONNRESET;
    if (received != Received::kBytes) throwErrno("read");
    if (const QStringList bodies = decoder.add(bytes); !bodies.isEmpty()) return bodies.front();
  }
}

// An accepted connection. It ends itself once it has had whole frames.
class HelperServerHandle::Client : public QObject {
 public:
  Client(HelperServerHandle& server, platform::UniqueFd socket)
      : QObject(&server), server_(server), socket_(std::move(socket)) {
    connect(&readable_, &QSocketNotifier::activated, this, [this] {
      if (readOn()) return;
      readable_.setEnabled(false);
      socket_.reset();
      deleteLater();
    });
  }

 private:
  bool readOn() {
    std::string bytes;
    const Received received = platform::Receive(socket_.get(), bytes);
    if (received == Received::kError) {
      const std::string error = platform::ErrorText(errno);
      TsLog::w("helper", "헬퍼 연결 오류", error);
    }
    if (received != Received::kBytes) return received == Received::kNothing;
    try {
      const QStringList bodies = decoder_.add(bytes);
      for (const QString& body : bodies) handle(body);
      return bodies.isEmpty();
    } catch (const HelperFrameError& error) {
      TsLog::w("helper", "프레임 규약 위반 — 연결을 끊는다", error);
    } catch (...) {
      TsLog::w("helper", "헬퍼 메시지 처리 실패", std::current_exception());
    }
    return false;
  }

  void handle(const QString& body) {
    TsLog::v("helper", "recv payload=" + body);
    const std::optional<JsonObject> message = JsonObject::Parse(body.toStdString());
    if (!message) return TsLog::w("helper", "헬퍼 메시지가 JSON 이 아니다 — 버린다");
    if (!message->IsObject()) return TsLog::w("helper", "헬퍼 메시지가 객체가 아니다 — 버린다");
    if (!(*message)["op"].IsText()) return TsLog::w("helper", "헬퍼 메시지에 op 가 없다 — 버린다");
    const QString op = QString::fromStdString(message->TextAt("op"));
    TsLog::d("helper", "recv op=" + op);
    const std::optional<JsonObject> reply = server_.handler_(op, *message);
    // A reply fits into the socket's buffer, so this doesn't wait.
    if (reply && !platform::SendAll(socket_.get(), encodeHelperFrame(*reply), kStepLimit)) {
      const std::string error = platform::ErrorText(errno);
      TsLog::w("helper", op + " 응답 실패", error);
    }
  }

  HelperServerHandle& server_;
  platform::UniqueFd socket_;
  QSocketNotifier readable_{socket_.get(), QSocketNotifier::Read};
  HelperFrameDecoder decoder_;
};

HelperServerHandle::HelperServerHandle(const std::string& path, Handler handler)
    : handler_(std::move(handler)), listener_(bind(path)) {
  connect(new QSocketNotifier(listener_.get(), QSocketNotifier::Read, this),
          &QSocketNotifier::activated, this, &HelperServerHandle::accept);
}

// The notifier must go before its descriptor.
HelperServerHandle::~HelperServerHandle() { qDeleteAll(QObjectList(children())); }

void HelperServerHandle::accept() {
  if (platform::UniqueFd socket = platform::AcceptOwnUser(listener_.get())) {
    new Client(*this, std::move(socket));
  } else if (errno != EAGAIN) {
    const std::string error = platform::ErrorText(errno);
    TsLog::w("helper", "헬퍼 소켓 오류", error);
  }
}

}  // namespace ui
