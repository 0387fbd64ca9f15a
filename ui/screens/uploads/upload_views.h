// What the rows and notes of the uploads page and of the pop-up say.
#pragma once

#include "ui/state/view.h"
#include "ui/uploads/spool_controller.h"
#include "ui/uploads/upload_rows.h"

namespace ui {

class AppLocalizations;

// One line of text. Without a text it is not shown.
struct UploadLine {
  Q_GADGET
 public:
  TS_FIELD(QString, text)
  TS_FIELD(QString, tone)
  TS_FIELD(QString, tooltip)
  TS_FIELD(QString, key)
  bool operator==(const UploadLine&) const = default;
};

// Without a label it is not shown. Its control key is the row's, a dot and `action`.
struct UploadButton {
  Q_GADGET
 public:
  TS_FIELD(QString, action)
  TS_FIELD(QString, label)
  TS_FIELD(bool, enabled)
  TS_FIELD(bool, danger)
  bool operator==(const UploadButton&) const = default;
};

// An upload, a transfer of the browser, a finished download or an entry of the spool.
struct UploadEntryView {
  Q_GADGET
 public:
  TS_FIELD(bool, selectable)
  TS_FIELD(bool, selected)
  TS_FIELD(QVariant, avatar)  // Of its drive; else the icon stands there.
  TS_FIELD(QString, icon)
  TS_FIELD(QString, iconTone)
  TS_FIELD(ui::UploadLine, title)
  TS_FIELD(QString, savedTooltip)  // With one, it has the badge.
  TS_FIELD(QString, driveLabel)
  TS_FIELD(ui::UploadLine, subtitle)  // Figures or a path.
  TS_FIELD(ui::UploadLine, reason)    // Why it has failed.
  TS_FIELD(ui::UploadLine, remark)
  TS_FIELD(double, progress)  // Below 0 without a bar.
  TS_FIELD(ui::UploadLine, status)
  TS_FIELD(ui::UploadButton, first)
  TS_FIELD(ui::UploadButton, second)
  TS_FIELD(ui::UploadButton, last)
  TS_FIELD(QString, buttonsTooltip)
  TS_FIELD(bool, dismissible)
};

// The failed section's buttons or, while they are at work, how far they are.
struct UploadBatchView {
  Q_GADGET
 public:
  TS_FIELD(QString, progress)
  TS_FIELD(QString, retry)
  TS_FIELD(QString, save)
  TS_FIELD(QString, cancel)
  TS_FIELD(bool, allSelected)
  TS_FIELD(bool, someSelected)
  bool operator==(const UploadBatchView&) const = default;
};

struct UploadPopupRow {
  Q_GADGET
 public:
  TS_FIELD(QString, key)
  TS_FIELD(QString, name)
  TS_FIELD(ui::UploadLine, status)
  TS_FIELD(double, progress)
  TS_FIELD(QString, barTone)
  bool operator==(const UploadPopupRow&) const = default;
};

UploadEntryView uploadView(const AppLocalizations& texts, const UploadRowItem& row);
UploadEntryView downloadedView(const AppLocalizations& texts, const UploadItem& item);
UploadEntryView spoolView(const AppLocalizations& texts, const UploadRowItem& row,
                          std::optional<SpoolAction> running);
QString sectionTitle(const AppLocalizations& texts, const UploadRowItem& row);
UploadBatchView batchView(const AppLocalizations& texts, const UploadsState& state);
QString commandErrorText(const AppLocalizations& texts, const UploadCommandError& error);
UploadLine spoolNoticeView(const AppLocalizations& texts, const SpoolNotice& notice);
UploadPopupRow popupRowView(const AppLocalizations& texts, const UploadItem& item);

}  // namespace ui

Q_DECLARE_METATYPE(ui::UploadLine)
Q_DECLARE_METATYPE(ui::UploadButton)
Q_DECLARE_METATYPE(ui::UploadEntryView)
Q_DECLARE_METATYPE(ui::UploadBatchView)
Q_DECLARE_METATYPE(ui::UploadPopupRow)
