#pragma once

#include <QStackedWidget>

#include "widgets/pages/flat_base_content.h"

struct FlatBaseData;

// A page window: a title row with the back button and the tabs, one stack of pages for each tab,
// and a button area. Pages slide in from the right and out again, one switch at a time; a switch
// that is asked for meanwhile waits its turn. It owns its pages and deletes those that leave.
// GUI thread only.
class TS_VISIBLE FlatBase : public FlatBaseContent {
  Q_OBJECT

 public:
  explicit FlatBase(QWidget* parent = nullptr, FLATBASE_FLAG flags = FLATBASE_NONE);

  // `page` becomes the first page of a new tab. A width of -1 leaves the tab's button as it is.
  void AddTabContent(FlatBaseContent* page, int minimum_width = -1);

  QLayout* GetButtonLayout() const;  // Where a subclass puts its buttons.

  virtual void TranslateUI() {}  // Runs after a change of the language.

  // Shows that page of the current tab at once, and ends those above it as `action` says.
  virtual void SetPage(int index, FLATBASE_BACK_ACTION action);

 signals:
  void animswitchmove(FlatBaseContent* to);
  void animswitchback(FLATBASE_BACK_ACTION action);

 protected slots:
  virtual void OnMove(FlatBaseContent* to);
  virtual void OnAnimSwitchMove(FlatBaseContent* to);
  virtual void OnAnimSwitchBack(FLATBASE_BACK_ACTION action);
  virtual void OnBack(FLATBASE_BACK_ACTION action);
  virtual void OnTitleChanged();
  virtual void OnTabActivated(QStackedWidget* obj);

 protected:
  void paintEvent(QPaintEvent* event) override;
  void changeEvent(QEvent* event) override;

 private:
  FlatBaseData& d() const;
  void ApplyFlags();
  void ShowFooter(bool show);
  FlatBaseContent* MakeHolder(FlatBaseContent* page, QStackedWidget* stack);
  void OnBackButton();

  OVUIData* const data_;
};
