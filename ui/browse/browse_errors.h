// What can go wrong in the browser, and the words for it. what() is the text for the log.
#pragma once

#include <QString>
#include <exception>
#include <optional>
#include <stdexcept>

namespace ui {

class AppLocalizations;

// A refusal of the browse library. `code` is a tsbr_code.
struct TsbrException : std::runtime_error {
  TsbrException(int code, const QString& msg, int aerror = 0);

  int code;
  QString msg;
  int aerror;
};

enum class FileListErrorKind {
  network,
  authInvalid,
  pathNotFound,
  timeout,
  unsupportedType,
  certificateInvalid,
  unknown
};

struct FileListException : std::runtime_error {
  explicit FileListException(FileListErrorKind kind, const QString& detail = {},
                             std::exception_ptr cause = nullptr);

  FileListErrorKind kind;
  QString detail;
  std::exception_ptr cause;
};

enum class FileOpErrorKind {
  network,
  alreadyExists,
  notEmpty,
  notFound,
  permissionDenied,
  unsupportedType,
  unknown
};

struct FileOpException : std::runtime_error {
  explicit FileOpException(FileOpErrorKind kind, const QString& detail = {},
                           std::exception_ptr cause = nullptr);

  FileOpErrorKind kind;
  QString detail;
  std::exception_ptr cause;
};

enum class BrowseAuthRequirement { password, twoFactor };

// The drive's storage wants a new sign-in.
struct ReauthRequiredException : std::runtime_error {
  ReauthRequiredException(const QString& driveGuid, const QString& message,
                          std::optional<BrowseAuthRequirement> requirement = std::nullopt);

  QString driveGuid;
  std::optional<BrowseAuthRequirement> requirement;  // Set in a BrowseAuthException.
};

struct BrowseAuthException : ReauthRequiredException {
  BrowseAuthException(BrowseAuthRequirement required, const QString& guid, const QString& message)
      : ReauthRequiredException(guid, message, required) {}
};

// Somebody has locked the file.
struct BrowseLockedException : std::runtime_error {
  explicit BrowseLockedException(bool overwrites)
      : runtime_error("BrowseLockedException"), overwrites(overwrites) {}

  bool overwrites;  // Else it was to be renamed.
};

struct BrowseTeamSetupRequiredException : std::runtime_error {
  BrowseTeamSetupRequiredException() : runtime_error("BrowseTeamSetupRequiredException") {}
};

// The two ends of a new sign-in that did not succeed.
struct BrowseCredentialsRejectedException : std::runtime_error {
  BrowseCredentialsRejectedException() : runtime_error("BrowseCredentialsRejectedException") {}
};
struct BrowseReauthFailedException : std::runtime_error {
  BrowseReauthFailedException() : runtime_error("BrowseReauthFailedException") {}
};

// A copy of the error when it is of that type.
template <class Exception>
std::optional<Exception> errorAs(const std::exception_ptr& error) {
  try {
    if (error) std::rethrow_exception(error);
  } catch (const Exception& exception) {
    return exception;
  } catch (...) {
  }
  return std::nullopt;
}

bool isReauthRequired(const std::exception_ptr& error);
bool isFileOpError(const std::exception_ptr& error, FileOpErrorKind kind);
std::exception_ptr fileOpError(FileOpErrorKind kind);

// Any error as the failure of a listing, or of a change. Those about the session stay as they are.
std::exception_ptr asListError(const std::exception_ptr& error, const QString& driveGuid);
std::exception_ptr asOpError(const std::exception_ptr& error, const QString& driveGuid);

// For a folder that can't be shown, and for an item that can't be changed.
QString browseErrorText(const AppLocalizations& texts, const std::exception_ptr& error);
QString browseOpErrorText(const AppLocalizations& texts, const std::exception_ptr& error);
// Why a file was not locked or unlocked. Empty where only the locks can tell, by their holder.
QString browseLockErrorText(const AppLocalizations& texts, const std::exception_ptr& error);
// Who has locked a file, when it is somebody else. Either name may be empty.
QString browseLockedByText(const AppLocalizations& texts, const QString& user,
                           const QString& device);
// One short line of a text that may be a server's HTML page.
QString browseErrorDetail(QString text);

}  // namespace ui
