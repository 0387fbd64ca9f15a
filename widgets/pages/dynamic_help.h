#pragma once

#include <QPushButton>
#include <string>

#include "widgets/ovui_data.h"

class FlatBaseContent;
class TSCore;
struct DynamicHelpData;

// The small button that stands beside a control which has a help topic.
class TS_VISIBLE HelpButton : public QPushButton {
  Q_OBJECT

 public:
  using QPushButton::QPushButton;
};

// Ties the maker's help pages to pages and controls by their object names. The main frame's help
// button opens that of the page on the screen; when a page becomes active, its controls get
// buttons. Init, Load and GetCore may run on any thread; the rest belongs to the GUI thread.
class DynamicHelp : public QObject {
  Q_OBJECT

 public:
  DynamicHelp();

  // Loads the topics and binds the pages that became active before. `frame` is the main frame.
  bool Init(TSCore* core, QWidget* frame);
  void Load();  // Waits for the server. A failure keeps the topics as they were.
  TSCore* GetCore() const;

  // False when the help has not started for that frame, or the page has no name of its own.
  bool OpenPageHelp(const QWidget* frame, const QString& page_name) const;
  void BindHelpInternal(FlatBaseContent* page);

 public slots:
  void BindHelp(FlatBaseContent* obj);

 private:
  DynamicHelpData& d() const;
  void BindPending();
  QString HelpAddress(const QString& query) const;

  OVUIData* const data_;
};

template <class T>
class Singleton : public T {
 public:
  static T& Instance() {
    static Singleton instance;
    return instance;
  }
};
