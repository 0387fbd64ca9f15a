// How background work reaches a file window: it never touches a widget or the tree, but posts
// these.
#pragma once

#include <QEvent>
#include <QPointer>
#include <QStringList>
#include <QTimer>

#include "fileview/parts/remote.h"

class FileTreeItem;

// With the members of FBPayload that each kind uses.
enum FBEvent : int {
  // To the browser's controller.
  FBEVENT_INIT_MENU = 0,  // number: whether the connector has links
  FBEVENT_START_LOADING = 4,
  FBEVENT_STOP_LOADING = 5,
  FBEVENT_MESSAGE = 6,           // text1: title, text2
  FBEVENT_ERROR = 7,             // the same
  FBEVENT_TRANSFER_STATUS = 8,   // text1: key, percent, text2
  FBEVENT_TIMER = 9,             // timer, number: milliseconds, or 0 to delete it
  FBEVENT_TRANSFER_REMOVE = 10,  // text1: key
  FBEVENT_TRANSFER_DONE = 12,    // text1: key, item: the folder that got the file
  FBEVENT_INSERT_ROWS = 13,      // item: the folder, number: of its listing, records
  FBEVENT_REMOVE_ROWS = 14,      // folder_id, item_id
  FBEVENT_MULTI_FACTOR = 22,
  FBEVENT_SIGNED_IN = 23,
  FBEVENT_LISTING_FAILED = 24,  // item: the folder, number: of its listing, text1, text2
  FBEVENT_ITEM_REPORTED = 25,   // folder_id, records: the new or changed item
  FBEVENT_RELOAD = 26,          // item: the folder
  FBEVENT_UPLOAD_CHECKED = 27,  // item, file, folder_path; records: what it holds, paths
  FBEVENT_LINK = 28,            // text1
  FBEVENT_OPEN_COPY = 29,       // text1: the transfer's key, number: whether all of it has arrived

  // To the folder picker. `number` names the row.
  FBEVENT_FOLDER_ROOT = 1,  // text1: the user's information, records: the root, if it was found
  FBEVENT_FOLDER_LIST = 2,  // the listing has ended; number; text1 and text2 when it failed
  FBEVENT_FOLDER_ADD = 3,   // number, records

  // To the locked-files window.
  FBEVENT_LOCKED_START_LOADING = 15,
  FBEVENT_LOCKED_STOP_LOADING = 16,
  FBEVENT_LOCKED_ADD_ROW = 17,        // paths: the three texts of the row, number: it exists
  FBEVENT_LOCKED_TITLE = 18,          // text1
  FBEVENT_LOCKED_ERROR = 19,          // text1
  FBEVENT_LOCKED_PROTOCOL_ICON = 20,  // text1: the storage type
  FBEVENT_LOCKED_UNLOCKED = 30,       // text1: path
  FBEVENT_LOCKED_REFUSED = 31,        // text1: path, number: the code, force
};

struct FBPayload {
  // By the time it is handled the item may have left the tree: the handler looks.
  std::weak_ptr<FileTreeItem> item;
  FileRecord file;
  FileRecords records;
  std::string folder_id, folder_path, item_id;
  QString text1, text2;
  QStringList paths;
  QPointer<QTimer> timer;
  int number = 0;
  double percent = 0;
  bool force = false;
};

class QFBEvent : public QEvent {
 public:
  // From any thread. A receiver waits for its workers before it goes, so they need no guard.
  static void Post(QObject* receiver, FBEvent kind, FBPayload payload = {});
  static QFBEvent* From(QEvent* event);  // Null for any other event.

  const FBEvent kind;
  const FBPayload payload;

 private:
  QFBEvent(FBEvent kind, FBPayload payload);
};
