// Decides whether there is an update to offer. Event loop only.
#pragma once

#include <variant>

#include "ui/about/version_api.h"
#include "ui/settings/agent_settings.h"
#include "ui/state/clock.h"

namespace ui {

// Nothing is to be said: a failure, or the user's wish.
struct UpdateUnknown {
  bool operator==(const UpdateUnknown&) const = default;
};

struct UpToDate {
  bool operator==(const UpToDate&) const = default;

  QString current;
};

struct UpdateOffer {
  bool operator==(const UpdateOffer&) const = default;

  QString latest, current;
  QString downloadUrl;  // Never empty.
  QString releaseNoteUrl;
  bool beta = false;
  bool force = false;
};

using UpdateCheckResult = std::variant<UpdateUnknown, UpToDate, UpdateOffer>;

class UpdateChecker : public QObject {
 public:
  struct Needs {
    Clock& clock;
    VersionApi api;
    QString version;
    std::function<std::optional<QString>()> token;
    // These two may throw, and are waited for 5 s.
    std::function<Task<AgentSettings>()> settings;
    std::function<Task<QString>()> deviceGuid;
  };

  explicit UpdateChecker(Needs needs) : needs_(std::move(needs)) {}

  // A manual check ignores "no automatic checks" and the skipped version.
  Task<UpdateCheckResult> check(bool manual);
  // Asked for once; again only after a failure.
  Task<std::optional<CurrentBuildInfo>> currentInfo();

 private:
  using Info = std::optional<CurrentBuildInfo>;

  Task<UpdateCheckResult> decide(bool manual);
  Task<Info> fetchInfo(QString token);
  Task<QString> guidOrEmpty();

  const Needs needs_;
  QString guid_;
  std::optional<Completer<Info>> info_;  // Under way, or known.
};

}  // namespace ui
