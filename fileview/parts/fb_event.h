// How background work reaches the browser's controller: it never touches a widget or the tree, but
// posts these. Each kind has a payload of its own.
#pragma once

#include <QCoreApplication>
#include <QEvent>
#include <QPointer>
#include <QStringList>
#include <QTimer>
#include <chrono>

#include "common/json_object.h"
#include "fileview/parts/remote.h"

class FileTreeItem;

enum FBEvent : int {
  FBEVENT_INIT_MENU = 0,
  FBEVENT_START_LOADING = 4,
  FBEVENT_STOP_LOADING = 5,
  FBEVENT_MESSAGE = 6,
  FBEVENT_ERROR = 7,
  FBEVENT_TRANSFER_STATUS = 8,
  FBEVENT_TIMER = 9,
  FBEVENT_TRANSFER_REMOVE = 10,
  FBEVENT_TRANSFER_DONE = 12,
  FBEVENT_INSERT_ROWS = 13,
  FBEVENT_REMOVE_ROWS = 14,
  FBEVENT_MULTI_FACTOR = 22,
  FBEVENT_SIGNED_IN = 23,
  FBEVENT_LISTING_FAILED = 24,
  FBEVENT_ITEM_REPORTED = 25,
  FBEVENT_RELOAD = 26,
  FBEVENT_UPLOAD_CHECKED = 27,
  FBEVENT_LINK = 28,
  FBEVENT_OPEN_COPY = 29,
};

// By the time that an event is handled its folder may have left the tree: the handler looks.
using WeakFolder = std::weak_ptr<FileTreeItem>;

template <FBEvent>
struct FBPayload {};  // Of the kinds that say all by themselves.

template <>
struct FBPayload<FBEVENT_INIT_MENU> {
  bool has_links;  // Whether the connector can make them.
};
template <>
struct FBPayload<FBEVENT_MESSAGE> {
  QString title, text;
};
template <>
struct FBPayload<FBEVENT_ERROR> {
  QString title, text;
};
template <>
struct FBPayload<FBEVENT_TRANSFER_STATUS> {
  QString key;
  double percent;
  QString text;
};
template <>
struct FBPayload<FBEVENT_TIMER> {
  QPointer<QTimer> timer;
  std::chrono::milliseconds interval;  // 0 deletes it.
};
template <>
struct FBPayload<FBEVENT_TRANSFER_REMOVE> {
  QString key;
};
template <>
struct FBPayload<FBEVENT_TRANSFER_DONE> {
  QString key;
  WeakFolder folder;  // That got the file.
};
template <>
struct FBPayload<FBEVENT_INSERT_ROWS> {
  WeakFolder folder;
  int listing;  // Its number.
  FileRecords records;
};
template <>
struct FBPayload<FBEVENT_LISTING_FAILED> {
  WeakFolder folder;
  int listing;
  QString title, text;
};
template <>
struct FBPayload<FBEVENT_REMOVE_ROWS> {
  std::string folder_id, item_id;
};
template <>
struct FBPayload<FBEVENT_ITEM_REPORTED> {
  std::string folder_id;
  FileRecord item;  // New or changed.
};
template <>
struct FBPayload<FBEVENT_MULTI_FACTOR> {
  JsonObject sign_in;  // That lacks the code.
};
template <>
struct FBPayload<FBEVENT_RELOAD> {
  WeakFolder folder;
};
template <>
struct FBPayload<FBEVENT_UPLOAD_CHECKED> {
  WeakFolder folder;
  FileRecord record;  // Of the folder.
  std::string path;
  FileRecords present;  // What the folder holds.

  struct Chosen {
    QString path;
    FileRecord replaced;  // What has its name on the server; null when that is free.
  };
  std::vector<Chosen> chosen;
};
template <>
struct FBPayload<FBEVENT_LINK> {
  QString link;
};
template <>
struct FBPayload<FBEVENT_OPEN_COPY> {
  QString key;
  bool whole;  // Whether all of it has arrived.
};

template <FBEvent kind>
class QFBEvent : public QEvent {
 public:
  explicit QFBEvent(FBPayload<kind> payload)
      : QEvent(RegisteredType()), payload(std::move(payload)) {}

  static Type RegisteredType() {
    static const int type = registerEventType();
    return static_cast<Type>(type);
  }

  const FBPayload<kind> payload;
};

// From any thread. A receiver waits for its workers before it goes, so they need no guard.
template <FBEvent kind>
void Post(QObject* receiver, FBPayload<kind> payload = {}) {
  QCoreApplication::postEvent(receiver, new QFBEvent<kind>(std::move(payload)));
}

// Gives an event to the one handler that is there for its kind. That may run a dialog under which
// the receiver is deleted.
class FBDispatch {
 public:
  explicit FBDispatch(QEvent* event) : event_(event) {}

  template <FBEvent kind, class Handler>
  void On(Handler handle) {
    if (taken_ || event_->type() != QFBEvent<kind>::RegisteredType()) return;
    taken_ = true;
    handle(static_cast<QFBEvent<kind>*>(event_)->payload);
  }

  bool taken() const { return taken_; }

 private:
  QEvent* const event_;
  bool taken_ = false;
};
