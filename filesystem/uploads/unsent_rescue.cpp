#include "filesystem/uploads/unsent_rescue.h"

#include <algorithm>

#include "filesystem/keep/keep_store.h"
#include "filesystem/uploads/file_upload.h"

using std::chrono::milliseconds;

void UnsentRescue::KeepOutstandingUploads(const Nodes& nodes) {
  Nodes uploading;
  std::ranges::copy_if(nodes, std::back_inserter(uploading),
                       [](const auto& node) { return node->OutstandingUploadKind() != kNoUpload; });
  KeepAll(std::move(uploading), [](FileUpload& node) { node.unsent().KeepOutstandingUploads(); });
}

void UnsentRescue::KeepUnsaved(const Nodes& nodes) {
  KeepAll(nodes, [](FileUpload& node) { node.unsent().KeepUnsavedOnUnmount(); });
}

void UnsentRescue::KeepAll(Nodes nodes, void (*keep)(FileUpload&)) {
  if (!tskeep::IsConfigured()) return;
  // The process may be ended before all copies are made, so each file gets its record first.
  for (const auto& node : nodes) node->unsent().RecordUnsent();
  std::stable_partition(nodes.begin(), nodes.end(),
                        [](const auto& node) { return node->IsContentCached(); });

  for (const auto& node : nodes) {
    const milliseconds left =
        milliseconds(node->GetConfig().upload_drain_timeout) - spent_fetching_;
    if (left.count() > 0 && node->unsent().IsWorthKeeping() && !node->IsContentCached()) {
      const auto start = std::chrono::steady_clock::now();
      // After a failure the copy fails too, and is noted as not kept.
      static_cast<void>(node->FillEmptySectors(nullptr, left.count()));
      spent_fetching_ += std::chrono::ceil<milliseconds>(std::chrono::steady_clock::now() - start);
    }
    keep(*node);
  }
}
