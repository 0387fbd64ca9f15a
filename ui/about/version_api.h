// What the account server knows of the product's builds. Event loop only.
#pragma once

#include "ui/net/app_http.h"

namespace ui {

// By the first three numbers; false when either has not three.
bool isNewerVersion(const QString& candidate, const QString& current);

// In both, an address that is not http or https reads as empty.
struct VersionCheck {
  QString toString() const;
  bool operator==(const VersionCheck&) const = default;

  QString version, build, downloadUrl, releaseNoteUrl;
  bool beta = false;
  bool force = false;
};

struct CurrentBuildInfo {
  QString toString() const;
  bool operator==(const CurrentBuildInfo&) const = default;

  bool beta = false;
  QString releaseNoteUrl;
};

// A value. Every failure is logged and gives nothing. `guid` may be empty.
class VersionApi {
 public:
  VersionApi(QString apiServer, AppRequestClient client);

  Task<std::optional<VersionCheck>> latest(QString version, QString guid, bool includeBeta,
                                           QString token) const;
  Task<std::optional<CurrentBuildInfo>> currentInfo(QString version, QString guid,
                                                    QString token) const;

 private:
  // Null for a failure.
  Task<JsonObject> getJson(QString name, HttpFields query, QString guid, QString token,
                           QString label) const;

  QString api_server_;
  AppRequestClient client_;
};

}  // namespace ui
