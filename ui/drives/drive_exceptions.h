// What the agent's drive commands throw.
#pragma once

#include <QString>
#include <exception>
#include <optional>
#include <stdexcept>

namespace ui {

// There is no token, or the agent doesn't know it: the session is over.
class DrivesAuthException : public std::runtime_error {
 public:
  explicit DrivesAuthException(const std::string& message)
      : std::runtime_error("DrivesAuthException: " + message) {}

  static DrivesAuthException noToken() { return DrivesAuthException("저장된 토큰이 없다"); }
  static DrivesAuthException unknownOwner() {
    return DrivesAuthException("owner 토큰의 사용자를 찾지 못했다 (-1002)");
  }
};

class DrivesFetchException : public std::runtime_error {
 public:
  explicit DrivesFetchException(const std::string& message, std::optional<int> code = std::nullopt)
      : std::runtime_error("DrivesFetchException: " + message +
                           (code ? " (code=" + std::to_string(*code) + ")" : "")),
        code(code) {}

  const std::optional<int> code;
};

class DriveCommandFailedException : public std::runtime_error {
 public:
  DriveCommandFailedException(const std::string& command, int code)
      : std::runtime_error("DriveCommandFailedException(" + command +
                           ", code=" + std::to_string(code) + ")"),
        command(QString::fromStdString(command)),
        code(code) {}

  const QString command;
  const int code;
};

// These two: the command did not reach the agent, or its reply is of no use.
class AddDriveSendException : public std::runtime_error {
 public:
  explicit AddDriveSendException(const std::string& message, std::exception_ptr cause = nullptr)
      : std::runtime_error("AddDriveSendException: " + message), cause(std::move(cause)) {}

  const std::exception_ptr cause;
};

class DriveEditSendException : public std::runtime_error {
 public:
  explicit DriveEditSendException(const std::string& message, std::exception_ptr cause = nullptr)
      : std::runtime_error("DriveEditSendException: " + message), cause(std::move(cause)) {}

  const std::exception_ptr cause;
};

}  // namespace ui
