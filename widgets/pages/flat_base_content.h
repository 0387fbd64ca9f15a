#pragma once

#include <QWidget>
#include <cstdint>

#include "widgets/ovui_data.h"

enum FLATBASE_FLAG : uint32_t {
  FLATBASE_NONE = 0,
  FLATBASE_BUTTONS = 1,  // The button area shows while the first page of a tab does.
  FLATBASE_COMPACT = 2,
  FLATBASE_NO_HEADER = 4,     // Only together with FLATBASE_COMPACT.
  FLATBASE_DIM = 8,           // A covered page is darkened.
  FLATBASE_BACK_BUTTON = 16,  // Also on the first page, where going back ends the window.
};

constexpr FLATBASE_FLAG operator|(FLATBASE_FLAG a, FLATBASE_FLAG b) {
  return static_cast<FLATBASE_FLAG>(uint32_t{a} | uint32_t{b});
}
constexpr FLATBASE_FLAG operator&(FLATBASE_FLAG a, FLATBASE_FLAG b) {
  return static_cast<FLATBASE_FLAG>(uint32_t{a} & uint32_t{b});
}

// What going back emits on the page that is left: nothing, accepted() or rejected().
enum FLATBASE_BACK_ACTION : int32_t {
  FLATBASE_BACK_NONE = 0,
  FLATBASE_BACK_ACCEPT = 1,
  FLATBASE_BACK_REJECT = 2,
};
Q_DECLARE_METATYPE(FLATBASE_BACK_ACTION)

// A page: a plain widget that tells the window which holds it, by signals, what it wants.
class TS_VISIBLE FlatBaseContent : public QWidget {
  Q_OBJECT

 public:
  explicit FlatBaseContent(FLATBASE_FLAG flags = FLATBASE_NONE, QWidget* parent = nullptr);

  // Also emits titleChanged().
  Q_INVOKABLE void setWindowTitle(QString title);

  FLATBASE_FLAG GetFlags() const;
  bool HasFlags(FLATBASE_FLAG flags) const { return (GetFlags() & flags) == flags; }

  // What the window's back button means for this page; to reject it, at first.
  FLATBASE_BACK_ACTION GetBackAction() const;
  void SetBackAction(FLATBASE_BACK_ACTION action);

 signals:
  // The page emits move, back, accepted, rejected and closeui, from any thread. The others are
  // emitted to it.
  void beginmove();
  void move(FlatBaseContent* next);  // The window takes `next` over and slides it in.
  void endmove();
  void beginback();
  void back(FLATBASE_BACK_ACTION action);
  void endback();
  void accepted();
  void rejected();
  void titleChanged();
  void closeui();  // Asks the main frame to close the window that the page sits in.
  void activated();
  void deactivated();

 protected:
  void paintEvent(QPaintEvent* event) override;

 private:
  OVUIData* const data_;
};
