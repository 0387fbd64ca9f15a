#include "ui/wizard/protocol_calls.h"

#include "common/control/result_codes.h"
#include "ui/ffi/bindings.h"
#include "ui/state/worker.h"

namespace ui {
namespace {

// A second attempt is a second sign-in, when a two-factor code or a refresh token is spent already.
constexpr int kCreateCapacity = 65536;
constexpr int kProbeCapacity = 65536;

// One call that fills a buffer.
struct Attempt {
  Attempt(int capacity, const std::function<int(char*, int*)>& call) : length(capacity) {
    const auto buffer = std::make_unique<char[]>(capacity + 1);  // Zeroed, and so ended.
    code = call(buffer.get(), &length);
    text = buffer.get();
  }

  int length, code;
  std::string text;
};

ProtocolCreateRaw rawCreate(const ProtocolCreateRequest& request) {
  const auto call = [&](char* out, int* length) {
    return Ts3ApiBindings().TS3_PROTOCOL_CREATE(request.type.c_str(), request.connectInfo.c_str(),
                                                request.optionInfo.c_str(),
                                                request.protocolInfo.c_str(), out, length);
  };
  Attempt attempt(kCreateCapacity, call);
  if (attempt.code == ret_code::kBufferTooSmall) {
    attempt = Attempt(attempt.length < 1 ? 2 * kCreateCapacity : attempt.length, call);
  }
  return {attempt.code, attempt.text};
}

ProtocolCommandRaw rawCommand(int id, const ProtocolCommand& command) {
  const auto call = [&](char* out, int* length) {
    return Ts3ApiBindings().TS3_PROTOCOL_COMMAND(
        id, command.cmd.c_str(), command.param ? command.param->c_str() : nullptr, out, length);
  };
  Attempt attempt(command.bufferSize, call);
  if (attempt.code == ret_code::kBufferTooSmall && command.retryOnInsufficient) {
    attempt = Attempt(attempt.length < 1 ? 2 * command.bufferSize : attempt.length + 1, call);
  }
  return {attempt.code, attempt.text};
}

int rawDestroy(int id) { return Ts3ApiBindings().TS3_PROTOCOL_DESTROY(id); }

int rawProbe() {
  const auto call = [](char* out, int* length) {
    return Ts3ApiBindings().TS3_GET_DRIVE_LIST(out, length, 0, 0);
  };
  return Attempt(kProbeCapacity, call).code;
}

template <class Result, class... Arguments>
auto onWorker(Result (*function)(Arguments...)) {
  return [function](std::decay_t<Arguments>... arguments) {
    return runOnWorker([=] { return function(arguments...); });
  };
}

}  // namespace

ProtocolCalls ProtocolCalls::ofService() {
  return {onWorker(rawCreate), onWorker(rawCommand), onWorker(rawDestroy), onWorker(rawProbe)};
}

}  // namespace ui
