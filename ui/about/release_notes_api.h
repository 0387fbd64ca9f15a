#pragma once

#include "ui/about/release_notes.h"
#include "ui/net/app_http.h"

namespace ui {

// A value. Every failure is logged and gives no notes. Event loop only.
class ReleaseNotesApi {
 public:
  ReleaseNotesApi(const QString& accountsServer, AppRequestClient client);

  QString listUrl() const { return list_url_; }  // The whole history.
  Task<ReleaseNotes> fetch(QString url) const;
  // The whole history when `url` is empty or has no notes.
  Task<ReleaseNotes> fetchPreferring(QString url) const;

 private:
  QString list_url_;
  AppRequestClient client_;
};

}  // namespace ui
