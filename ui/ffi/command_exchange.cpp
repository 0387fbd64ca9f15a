#include "ui/ffi/command_exchange.h"

#include <cstring>

#include "clientlib/tsagentdll.h"
#include "ui/ffi/agent_channel.h"

namespace ui {
namespace {

constexpr int kSmallBuffer = 4096;
constexpr int kLargeBuffer = 1024 * 1024;
constexpr int kLargestMessage = 64 * 1024 * 1024;
constexpr int kMostRegrowths = 3;

QString overLimit(long long size) {
  return QString(" 상한을 넘었습니다 (%1 > %2 바이트).").arg(size).arg(kLargestMessage);
}

}  // namespace

int firstReplyBufferSize(std::string_view command) {
  return command.starts_with("get_") && command != "get_drives_list" ? kSmallBuffer : kLargeBuffer;
}

std::string sendCommandWithRetry(const SendCommand& send, const std::string& request,
                                 int first_size, int timeout_ms) {
  if (request.size() > kLargestMessage) {
    throw AgentChannelException("요청이" + overLimit(static_cast<long long>(request.size())));
  }
  int size = first_size;
  for (int call = 0; call <= kMostRegrowths; ++call) {
    const auto reply = std::make_unique_for_overwrite<char[]>(size);
    int needed = size;
    const int rc = send(request.c_str(), reply.get(), &needed, timeout_ms);
    if (rc == agent_result::kSuccess) return std::string(reply.get(), strnlen(reply.get(), size));
    if (rc != agent_result::kReplyTooLong) {
      throw AgentChannelException(
          QString("SEND_COMMAND 가 실패했습니다. tsagent 연결이 끊겼거나 요청이 "
                  "타임아웃(%1ms)됐습니다.")
              .arg(timeout_ms),
          rc);
    }
    if (needed > kLargestMessage) {
      throw AgentChannelException("SEND_COMMAND 가 알린 필요 크기가" + overLimit(needed), rc);
    }
    if (needed <= size) {
      throw AgentChannelException(
          QString("SEND_COMMAND 가 버퍼 부족을 알렸지만 필요 크기가 늘지 않았습니다 "
                  "(%1 → %2 바이트).")
              .arg(size)
              .arg(needed),
          rc);
    }
    size = needed;
  }
  throw AgentChannelException(
      QString("응답 버퍼 재할당을 %1회 했는데도 부족합니다 (마지막 %2 바이트).")
          .arg(kMostRegrowths)
          .arg(size));
}

}  // namespace ui
