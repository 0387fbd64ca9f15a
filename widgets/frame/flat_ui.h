#pragma once

#include <QFuture>
#include <QMainWindow>
#include <functional>

#include "widgets/ovui_data.h"

class FlatBase;
class FlatBaseContent;
class FlatMemberInfo;
class QThreadPool;
struct FlatUIData;

// The main window: the menu bar, and below it either one of the pages or a page window that runs as
// a dialog. It owns every widget that it is given. GUI thread only, but for ReloadDynamicHelp.
class TS_VISIBLE FlatUI : public QMainWindow {
  Q_OBJECT

 public:
  explicit FlatUI(QWidget* parent = nullptr, Qt::WindowFlags flags = {});

  int AddPage(QWidget* page);  // Returns its index. A page window gets a shadow and a margin.
  FlatBaseContent* GetFlatBaseContentFromCurrentPage() const;

  // Shows the dialog in place of the pages until it ends, and then deletes it. As long as it is
  // there, one with FLATBASE_BUTTONS locks the menu, further dialogs and ChangePage.
  void ExecuteDialog(FlatBase* dialog);

  void AttachSideBar(QWidget* bar);  // It must have a slot TriggerSideBar().
  FlatMemberInfo* GetMemberInfo() const;
  void HideMenubar(bool animated);
  void ShowMenubar(bool animated);
  // Each replaces what its place in the menu bar held.
  void AttachCustomMenuWidget(QWidget* widget);
  void AttachCustomButtonWidget(QWidget* widget);

  // A widget that floats over the pages' bottom right corner, and an image above it.
  void AttachFloatWidget(QWidget* widget);
  void AttachFloatDescription(const QPixmap& pixmap);
  void DetachFloatDescription();

  void ReloadDynamicHelp();  // Waits for the server.

  // Runs the task on the pool; the menu bar's spinner turns meanwhile.
  QFuture<void> run(QThreadPool* pool, std::function<void()> task);

  virtual void TranslateUI() {}

 signals:
  void help();  // The help button, unless the dynamic help answers to it.

 public slots:
  virtual void ChangePage(int page);
  virtual void ConcurrentStarted();
  virtual void ConcurrentFinished();
  void ClearDialog();
  void AdjustSizeBarAndFloat();

 protected:
  bool eventFilter(QObject* watched, QEvent* event) override;
  void changeEvent(QEvent* event) override;

 private:
  FlatUIData& d() const;
  void ActivateCurrentPage();
  void OnHelp();

  OVUIData* const data_;
};
