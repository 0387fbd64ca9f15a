#pragma once

#include <QWidget>
#include <chrono>

#include "common/json_object.h"
#include "platform/export.h"

class FileBrowserManager;
class TSCore;

struct FileBrowserTimes {
  std::chrono::milliseconds download_progress{2000};  // Between two status texts.
  std::chrono::milliseconds upload_progress{1000};
  std::chrono::milliseconds completion{1000};    // For which a finished transfer stays in its list.
  std::chrono::milliseconds opened_copy{10000};  // Between two tries to remove an opened copy.
};

// The file browser of one drive, for the host. It opens a window of its own at once. From the event
// loop it then asks for the credentials that the drive doesn't keep, and connects. GUI thread only.
//
// `parent` must have the slots OnCloseFileBrowser(), on which it deletes the browser, and
// OnItemSettingsChanged(QString), which gets the drive's new "protocol_info" as JSON text. That may
// still come after the browser has gone, as a request that ends late can bring new tokens.
// `core` and `drive` must outlive the browser.
class TS_VISIBLE FileBrowser : public QWidget {
  Q_OBJECT

 public:
  // Throws an AERROR for a record that is malformed, or lacks the name or the user's information.
  FileBrowser(TSCore* core, JsonObject& drive, QWidget* parent, FileBrowserTimes times = {});
  // The window goes at once. Requests and transfers that still run end without it, and before the
  // application does. Closing the window cancels the transfers.
  ~FileBrowser() override;

  void ActivateFBWindow();
  // {"info": {"protocol_info"}}, after the drive's tokens were renewed elsewhere.
  void UpdateInfo(JsonObject info);

 private:
  FileBrowserManager* const manager_;  // It may outlive this, and then deletes itself.
};
