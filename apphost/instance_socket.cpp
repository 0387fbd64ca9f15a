#include "apphost/instance_socket.h"

#include <cstdio>

#include "common/places.h"
#include "common/text.h"
#include "platform/unicode.h"
#include "platform/user_socket.h"

namespace apphost {
namespace {

using SendResult = InstanceSocket::SendResult;

constexpr std::chrono::seconds kSendLimit(1);

bool asks(const std::vector<std::string>& arguments, const char* option) {
  return arguments.size() >= 2 && EqualsIgnoreCase(arguments[1], option);
}

}  // namespace

SendResult InstanceSocket::send(const ui::InstanceOp& op, const std::string& path) {
  const std::string line = ui::encodeInstanceOp(op) + "\n";
  const platform::UniqueFd socket = platform::ConnectToOwnUser(path, kSendLimit);
  if (!socket && (errno == ENOENT || errno == ECONNREFUSED)) return {SendResult::noListener};
  if (socket && platform::SendAll(socket.get(), line, kSendLimit)) return {SendResult::lineSent};
  return {SendResult::sendFailed, errno};
}

std::optional<int> QuickQuit::runIfRequested(const std::vector<std::string>& arguments) {
  const std::string product = asks(arguments, "--quit") ? GetSDKName() : "";
  if (product.empty()) return std::nullopt;
  const std::string path = ui::instanceSocketName(product);
  const SendResult result = InstanceSocket::send(ui::InstanceQuit(), path);
  std::string message = "실행 중인 인스턴스에 종료를 요청했다 (" + path + ")";
  if (result.outcome == SendResult::noListener) {
    message = "실행 중인 인스턴스가 없다 (" + path + ")";
  } else if (result.outcome == SendResult::sendFailed) {
    message = "종료 요청을 보내지 못했다 (" + path + "): errno " + std::to_string(result.error);
  }
  std::fprintf(stderr, "%s --quit: %s\n", product.c_str(), message.c_str());
  return 0;
}

std::optional<int> FileLockListForward::runIfRequested(const std::vector<std::string>& arguments) {
  if (!asks(arguments, "--filelocklist") || arguments.size() < 3 || arguments[2].empty()) {
    return std::nullopt;
  }
  const std::string product = GetSDKName();
  if (product.empty()) return std::nullopt;
  const SendResult result = InstanceSocket::send(ui::InstanceFileLockList(unicodeNFC(arguments[2])),
                                                 ui::instanceSocketName(product));
  if (result.outcome == SendResult::lineSent) return 0;
  if (result.error != EACCES && result.error != EPERM) return std::nullopt;
  std::fprintf(stderr,
               "%s --filelocklist: 인스턴스 소켓 접근이 거부되어 창 없이 끝낸다 (errno %d)\n",
               product.c_str(), result.error);
  return 0;
}

}  // namespace apphost
