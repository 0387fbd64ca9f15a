// Brings the content that an unmount would lose to the keep folder.
#pragma once

#include <chrono>
#include <memory>
#include <vector>

class FileUpload;

// One for each drive, used by one thread at a time. Nothing happens while keeping is off. A content
// that was kept is not kept again, so a node may be given to both passes.
class UnsentRescue {
 public:
  using Nodes = std::vector<std::shared_ptr<FileUpload>>;

  // Those of the nodes that have an upload queued or running. Call it before they are aborted.
  void KeepOutstandingUploads(const Nodes& nodes);
  // Those that are modified, whatever their uploads do.
  void KeepUnsaved(const Nodes& nodes);

 private:
  void KeepAll(Nodes nodes, void (*keep)(FileUpload&));

  // Files that are only partly cached come last and are completed from the server, which may be
  // silent: all passes together spend at most upload_drain_timeout on that.
  std::chrono::milliseconds spent_fetching_{0};
};
