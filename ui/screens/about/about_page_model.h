// The About page: the version, the result of a manual check, and the last releases.
#pragma once

#include "ui/about/release_notes.h"
#include "ui/about/update_scheduler.h"
#include "ui/flavor/flavor.h"
#include "ui/state/view.h"

namespace ui {

class Dialogs;
class LocalizationScope;
struct Desktop;

QString aboutReleaseNoteKey(const QString& version);

struct UpdateLineView {
  Q_GADGET

 public:
  TS_FIELD(QString, key)  // Empty while there is nothing to say.
  TS_FIELD(QString, text)
  TS_FIELD(bool, offer)
  TS_FIELD(bool, beta)
};

struct ReleaseItemView {
  Q_GADGET

 public:
  TS_FIELD(QString, kind)
  TS_FIELD(QString, tone)
  TS_FIELD(QString, text)
};

struct ReleaseNoteView {
  Q_GADGET

 public:
  TS_FIELD(QString, key)
  TS_FIELD(QString, version)
  TS_FIELD(bool, beta)
  TS_FIELD(QString, meta)
  TS_FIELD(QString, summary)
  TS_FIELD(QVariantList, items)
};

struct ReleaseHistory {
  ReleaseNotes notes;
  QString url;  // Where all of them can be read.
};

class AboutPageModel : public QObject {
  Q_OBJECT
  Q_PROPERTY(QString product READ product CONSTANT)
  Q_PROPERTY(QString version READ version CONSTANT)
  Q_PROPERTY(ui::UpdateLineView updateLine READ updateLine NOTIFY checkChanged)
  Q_PROPERTY(bool notesLoading READ notesLoading NOTIFY notesChanged)
  Q_PROPERTY(QVariantList notes READ notes NOTIFY notesChanged)
  Q_PROPERTY(bool moreNotes READ moreNotes NOTIFY notesChanged)

 public:
  struct Needs {
    const LocalizationScope& l10n;
    const Desktop& desktop;
    Dialogs& dialogs;
    const Flavor& flavor;
    ManualVersionCheck& check;
    OnDemand<ReleaseHistory>& history;
  };

  explicit AboutPageModel(Needs needs);

  QString product() const { return needs_.flavor.productName; }
  QString version() const;
  UpdateLineView updateLine() const;
  bool notesLoading() const { return needs_.history.state().loading; }
  QVariantList notes() const;
  bool moreNotes() const;

  Q_INVOKABLE void checkForUpdates() { needs_.check.invalidate(); }
  Q_INVOKABLE void download() const;
  Q_INVOKABLE void openLicenses() const;
  Q_INVOKABLE void openAllNotes() const;

 signals:
  void checkChanged();
  void notesChanged();

 private:
  UpdateCheckResult checkResult() const;

  const Needs needs_;
};

}  // namespace ui

Q_DECLARE_METATYPE(ui::UpdateLineView)
Q_DECLARE_METATYPE(ui::ReleaseItemView)
Q_DECLARE_METATYPE(ui::ReleaseNoteView)
