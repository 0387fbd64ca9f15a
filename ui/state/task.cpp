#include "ui/state/task.h"

#include "common/aerror.h"

namespace ui {
namespace {

std::function<void(std::exception_ptr)>& unhandledErrorHandler() {
  static std::function<void(std::exception_ptr)> handler;
  return handler;
}

Task<> supervise(Task<> flow) {
  try {
    co_await flow;
  } catch (...) {
    if (unhandledErrorHandler()) {
      unhandledErrorHandler()(std::current_exception());
    } else {
      qWarning("Unhandled error in a flow: %s",
               qUtf8Printable(errorText(std::current_exception())));
    }
  }
}

}  // namespace

void spawn(Task<> flow) { supervise(std::move(flow)); }

void setUnhandledErrorHandler(std::function<void(std::exception_ptr)> handler) {
  unhandledErrorHandler() = std::move(handler);
}

QString errorText(const std::exception_ptr& error) {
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
