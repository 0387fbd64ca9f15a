#pragma once

#include <QPointer>
#include <QStackedWidget>

#include "widgets/pages/flat_base_content.h"

class PageHolder;
class QVariantAnimation;

// Emits what going back means for the page that is left.
void EndPage(FlatBaseContent* page, FLATBASE_BACK_ACTION action);

// The pages of one tab. A page is on top, or gone, from the moment that it is asked for: the slide
// only shows it, and the next switch cuts it short. A page that ends leaves, wherever it lies; the
// first can't, so its back() takes away the one on top. The stack owns its pages, and a host may
// delete any of them. GUI thread only.
class PageStack : public QStackedWidget {
  Q_OBJECT

 public:
  PageStack(FlatBaseContent* first, bool dims_covered, QWidget* parent);

  FlatBaseContent* page() const;  // The one on top. Null when the host has deleted it.
  bool IsOnFirst() const { return top_ == 0; }

  void Push(FlatBaseContent* next);
  void Back(FLATBASE_BACK_ACTION action);
  void ReturnTo(int index, FLATBASE_BACK_ACTION action);  // At once; all above it leave.

 signals:
  void changed();  // The page on top, or its title.
  void backFromFirst(FLATBASE_BACK_ACTION action);
  void closeui();  // From any of the pages.

 protected:
  void resizeEvent(QResizeEvent* event) override;

 private:
  PageHolder* HolderAt(int index) const;
  bool Has(const FlatBaseContent* page) const;
  void Add(FlatBaseContent* page);
  void Leave(PageHolder* holder, FLATBASE_BACK_ACTION action);
  QPointer<FlatBaseContent> Remove(PageHolder* holder);
  void SlideTo(int index, FLATBASE_BACK_ACTION action);
  void Place();
  [[nodiscard]] bool Settle();
  void EndSlide();
  void ShowTop(FLATBASE_BACK_ACTION action);

  // Gone before the pages are, so that a dying one sets nothing off.
  QObject* const context_ = new QObject(this);
  const bool dims_covered_;
  int top_ = 0;  // While a slide runs, the current index is still that of the page that it leaves.
  QPointer<QVariantAnimation> slide_;
  FLATBASE_BACK_ACTION slide_action_ = FLATBASE_BACK_NONE;
};
