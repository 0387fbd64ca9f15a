// The `vm` of UploadsPage.qml.
#pragma once

#include "ui/desktop/desktop.h"
#include "ui/screens/uploads/upload_views.h"
#include "ui/shell/dialogs.h"
#include "ui/state/async_value.h"
#include "ui/state/list_model.h"
#include "ui/uploads/uploads_controller.h"

namespace ui {

class LocalizationScope;
class UploadsPageModel;

// There may be ten thousand, so a row is put into words only when it is drawn.
struct UploadsPageRow {
  Q_GADGET
  Q_PROPERTY(QString shape READ shape CONSTANT)  // "header", "entry", "more" or "note".
  Q_PROPERTY(QString title READ title CONSTANT)
  Q_PROPERTY(int count READ count CONSTANT)
  Q_PROPERTY(bool expanded READ expanded CONSTANT)
  Q_PROPERTY(bool warns READ warns CONSTANT)
  Q_PROPERTY(ui::UploadEntryView entry READ entry CONSTANT)

 public:
  bool operator==(const UploadsPageRow&) const = default;
  bool isHeading() const { return !row.item && !row.spooled; }

  TS_FIELD(QString, key)
  UploadRowItem row;
  bool selected = false;
  std::optional<SpoolAction> running;
  const UploadsPageModel* page = nullptr;
  int revision = 0;  // Of the language and the drives.

 private:
  QString shape() const;
  QString title() const;
  int count() const { return row.count; }
  bool expanded() const { return row.expanded; }
  bool warns() const { return row.warns; }
  UploadEntryView entry() const;
};

class UploadsPageModel : public QObject {
  Q_OBJECT
  Q_PROPERTY(QObject* rows READ rows CONSTANT)
  Q_PROPERTY(ui::UploadBatchView batch MEMBER batch_ NOTIFY changed)
  Q_PROPERTY(QString commandError MEMBER command_error_ NOTIFY changed)
  Q_PROPERTY(ui::UploadLine spoolNotice MEMBER spool_notice_ NOTIFY changed)

 public:
  struct Transfers {
    const StateHolder<BrowseTransferState>& state;
    std::function<void(const QString&key)> cancel, retry, dismiss;
    std::function<void()> dismissFinishedDownloads;
  };
  struct Needs {
    UploadsController& uploads;
    SpoolController& spool;
    Transfers transfers;
    const StateHolder<AsyncValue<std::vector<Drive>>>& drives;
    const StateHolder<bool>& windowActive;
    const LocalizationScope& l10n;
    Dialogs& dialogs;
    const Desktop& desktop;
  };
  explicit UploadsPageModel(Needs needs);

  QObject* rows() { return &rows_; }

  // `action` is that of one of the row's buttons, or "check", or "dismiss".
  Q_INVOKABLE void press(const QString& rowKey, const QString& action);
  Q_INVOKABLE void toggleAll();
  Q_INVOKABLE void toggleWaiting();
  Q_INVOKABLE void retryMany();
  Q_INVOKABLE void saveMany();
  Q_INVOKABLE void cancelMany();
  Q_INVOKABLE void clearDownloads();

 signals:
  void changed();

 private:
  friend struct UploadsPageRow;

  void rebuild();
  void reword();
  void pressOnUpload(const UploadRowItem& row, const QString& action);
  void pressOnTransfer(const UploadItem& item, const QString& action);
  Task<> pressOnSpool(SpoolEntry entry, QString action);
  Task<> saveOne(UploadItemPtr item);
  Task<> cancelOne(UploadItemPtr item, QString name);
  Task<> saveManyFlow(QStringList keys);
  Task<> cancelManyFlow(QStringList keys);
  void openRecovered(const UploadItem& item);

  const Needs needs_;
  BrowseTransferRows transfers_;
  bool waiting_expanded_ = false;
  int revision_ = 0;
  ListModel<UploadsPageRow> rows_;
  UploadBatchView batch_;
  QString command_error_;
  UploadLine spool_notice_;
};

}  // namespace ui

Q_DECLARE_METATYPE(ui::UploadsPageRow)
