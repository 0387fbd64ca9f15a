#pragma once

#include <QWidget>

#include "widgets/ovui_data.h"

class QRadioButton;
struct FlatSideBarData;

// The menu that slides in over the main frame's pages. It is open while its left edge is not left
// of 0, and closes when an entry is clicked or the focus goes elsewhere.
class TS_VISIBLE FlatSideBar : public QWidget {
  Q_OBJECT

 public:
  explicit FlatSideBar(QWidget* parent = nullptr);

  // Both return the new entry, for the host to connect to; without a text it shows its name.
  // The page entry that was chosen last stays checked, a static one never does.
  QRadioButton* AddPageMenu(QString name, QPixmap icon, QString text = {});
  QRadioButton* AddStaticMenu(QString name, QPixmap icon, QString text = {});

  Q_INVOKABLE void SetNotifyMessage(QString msg);
  Q_INVOKABLE void HideNotifyMessage();

  virtual void TranslateUI() {}

 signals:
  void MenuClicked();  // For the host to emit.

 public slots:
  virtual void TriggerSideBar();

 protected slots:
  void OnMenuClicked();

 protected:
  void mousePressEvent(QMouseEvent* event) override;
  void mouseReleaseEvent(QMouseEvent* event) override;
  void focusInEvent(QFocusEvent* event) override;
  void focusOutEvent(QFocusEvent* event) override;
  void paintEvent(QPaintEvent* event) override;
  void changeEvent(QEvent* event) override;

 private:
  FlatSideBarData& d() const;
  bool IsOpen() const { return x() >= 0; }
  QRadioButton* MakeEntry(const QString& name, const QPixmap& icon, const QString& text);

  OVUIData* const data_;
};
