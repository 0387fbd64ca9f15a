#pragma once

#include "widgets/pages/flat_base_content.h"

class QStackedWidget;
struct FlatBaseData;

// A page window: a title row with the back button and the tabs, one stack of pages for each tab,
// and a button area. Pages slide in from the right and out again. It owns its pages and deletes
// those that leave. Its own move() and back() act on the tab that is shown. GUI thread only.
class TS_VISIBLE FlatBase : public FlatBaseContent {
  Q_OBJECT

 public:
  explicit FlatBase(QWidget* parent = nullptr, FLATBASE_FLAG flags = FLATBASE_NONE);

  // `page` becomes the first page of a new tab. A width of -1 leaves the tab's button as it is.
  void AddTabContent(FlatBaseContent* page, int minimum_width = -1);

  FlatBaseContent* GetCurrentPage() const;  // On top in the tab that is shown; may be null.
  QLayout* GetButtonLayout() const;         // Where a subclass puts its buttons.

  virtual void TranslateUI() {}  // Runs after a change of the language.

  // Shows that page of the current tab at once, and ends those above it as `action` says.
  virtual void SetPage(int index, FLATBASE_BACK_ACTION action);

 protected:
  void paintEvent(QPaintEvent* event) override;
  void changeEvent(QEvent* event) override;

 private:
  FlatBaseData& d() const;
  void ApplyFlags();
  void FollowPage();
  void OnTabActivated(QStackedWidget* obj);
  void OnBackFromFirst(FlatBaseContent* page, FLATBASE_BACK_ACTION action);

  OVUIData* const data_;
};
