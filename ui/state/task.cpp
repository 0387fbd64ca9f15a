#include "ui/state/task.h"

#include "common/aerror.h"

namespace ui {
namespace {

std::function<void(std::exception_ptr)>& UnhandledErrorHandler() {
  static std::function<void(std::exception_ptr)> handler;
  return handler;
}

Task<> Supervise(Task<> flow) {
  try {
    co_await flow;
  } catch (...) {
    if (UnhandledErrorHandler()) {
      UnhandledErrorHandler()(std::current_exception());
    } else {
      qWarning("Unhandled error in a flow: %s",
               qUtf8Printable(ErrorText(std::current_exception())));
    }
  }
}

}  // namespace

void Spawn(Task<> flow) { Supervise(std::move(flow)); }

void SetUnhandledErrorHandler(std::function<void(std::exception_ptr)> handler) {
  UnhandledErrorHandler() = std::move(handler);
}

QString ErrorText(const std::exception_ptr& error) {
  if (!error) return {};
  try {
    std::rethrow_exception(error);
  } catch (const std::exception& exception) {
    return QString::fromUtf8(exception.what());
  } catch (AERROR code) {
    return QString::fromUtf8(GetAERRORA(code));
  } catch (...) {
    return QStringLiteral("unknown error");
  }
}

}  // namespace ui
