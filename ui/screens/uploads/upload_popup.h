// The small window that shows the first uploads at the screen's lower right corner. It appears with
// its first row, follows its content in size, and never takes the focus.
#pragma once

#include <QSize>

#include "ui/screens/common/screen_window.h"
#include "ui/screens/uploads/upload_views.h"
#include "ui/state/list_model.h"

namespace ui {

QSize uploadPopupWindowSize(bool more, int rowCount);

class UploadPopup : public QObject {
  Q_OBJECT
  Q_PROPERTY(QObject* rows READ rows CONSTANT)
  Q_PROPERTY(int hidden MEMBER hidden_ NOTIFY changed)

 public:
  UploadPopup(const StateHolder<UploadsState>& uploads, Theme& theme,
              const LocalizationScope& l10n);

  QQuickWindow& window() const { return window_.window(); }
  QObject* rows() { return &rows_; }

 signals:
  void changed();
  void openMainRequested();
  // Its last row is gone, or the user has closed it.
  void ended();

 private:
  void update();

  const StateHolder<UploadsState>& uploads_;
  const LocalizationScope& l10n_;
  ListModel<UploadPopupRow> rows_;
  int hidden_ = 0;
  QSize size_;
  ScreenWindow window_;
};

}  // namespace ui
