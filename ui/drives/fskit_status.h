// How this machine mounts, as the mount service tells it, and whether a mount may start.
#pragma once

#include <QString>
#include <functional>
#include <optional>

#include "ui/state/clock.h"

namespace ui {

enum class FskitEffective { fskit, fuse, unavailable, unknown };
enum class FskitOnboarding { none, enableExtension, notRegistered, unknown };

struct FskitStatusResult {
  enum Kind { kStatus, kFailed, kMissing };  // Missing: the library is too old to be asked.

  static FskitStatusResult failed(QString reason) { return {.kind = kFailed, .reason = reason}; }
  // Then the extension manages the cache, and a local folder can't be mounted.
  bool mountsThroughFskit() const { return effective == FskitEffective::fskit; }

  Kind kind = kStatus;
  FskitEffective effective = FskitEffective::unknown;
  FskitOnboarding onboarding = FskitOnboarding::unknown;
  std::optional<bool> platformSupported;
  QString reason;  // Of a failure.
};

// Never throws.
using FskitStatusSource = std::function<Task<FskitStatusResult>()>;

Task<bool> usesFskit(FskitStatusSource source);

FskitStatusResult parseFskitStatus(const std::string& text);

struct FskitStatusAnswer {
  static constexpr int kNoFunction = -2147483647;

  int code = 0;
  std::string text;
};

// Asks the service, on a worker.
Task<FskitStatusAnswer> fskitStatusCall();
// Waits 10 s for `run`.
Task<FskitStatusResult> queryFskitStatus(Clock& clock,
                                         std::function<Task<FskitStatusAnswer>()> run);
// Callers share the query in flight, and an answer that can't change during this run is kept.
FskitStatusSource cachingFskitStatusSource(FskitStatusSource query);

enum class FsExtensionStatus {
  ready,
  notLoaded,
  unsupportedOs,
  unknown,
  fskitDisabled,
  fskitNotRegistered,
};

const char* nameOf(FsExtensionStatus status);

std::optional<int> macosMajorOf(const QString& version_text);
// Of FUSE on this machine.
FsExtensionStatus fsExtensionStatusOf();
FsExtensionStatus decideConnectGate(const FskitStatusResult& status);

enum class FskitMountFailureReason {
  serverUnreachable,
  signInRejected,
  staleMountRecord,
  extensionStartFailed,
  mountTimeout,
  twoFactorRequired,
};

const char* nameOf(FskitMountFailureReason reason);
std::optional<FskitMountFailureReason> fskitMountFailureReasonOf(const QString& text);

}  // namespace ui
