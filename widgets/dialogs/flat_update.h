#pragma once

#include <QDialog>

#include "widgets/ovui_data.h"

class TSCore;
struct FlatUpdateData;

// Announces a newer version with its release notes. It decides nothing: the host shows it on
// found(), installs, and keeps the skipped version and the choice of automatic updates.
class TS_VISIBLE FlatUpdate : public QDialog {
  Q_OBJECT

 public:
  // `core` must outlive the dialog and every check.
  explicit FlatUpdate(TSCore* core, QWidget* parent = nullptr, Qt::WindowFlags flags = {});

  void SetSkipVersion(QString version);

  // Waits for up to two requests, on whichever thread calls it. The outcome follows from the GUI
  // thread's event loop: found(), latest(), or update() for a forced one. Once it has begun, the
  // dialog may be deleted.
  Q_INVOKABLE void CheckUpdate(bool update_to_beta);

  virtual void TranslateUI() {}

 signals:
  void autoupdate(bool autoupdate);  // Before the signal of each of the three buttons.
  void skip(QString version);
  void remind();
  void update(QString url);
  void found(QString version);
  void latest();  // There is nothing newer, or it was skipped.

 protected:
  void changeEvent(QEvent* event) override;
  void paintEvent(QPaintEvent* event) override;

 private:
  FlatUpdateData& d() const;
  void Announce();

  OVUIData* const data_;
};
