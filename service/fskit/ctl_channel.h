// How a request of the service is put to the FSKit extension.
#pragma once

#include <chrono>
#include <memory>
#include <optional>
#include <string>

#include "common/json_object.h"
#include "service/fskit/control_xattr_client.h"

std::chrono::milliseconds FSKitCtlDeadlineFor(std::string_view method);

// A copy of the request. The extension doesn't know where it is mounted, so the path of a request
// that has one becomes relative to the volume; a path outside the volume stays as it is.
JsonObject RewritePathForExtension(const std::string& mount_point, const JsonObject& request);

// The requests to one mounted volume. Copies share the channel and may be used from any thread.
class CtlChannel {
 public:
  explicit CtlChannel(std::string mount_point, XattrBackend backend = LibcXattrBackend());

  // A `ret_code` as ControlXattrClient gives it; kNoAnswer also for a reply that is no JSON object.
  // It returns by the method's deadline even when the extension is stuck.
  int Request(const JsonObject& request, JsonObject& reply) const;
  int DrainEvents(std::string& text) const { return client_->DrainEvents(text); }

  const std::string& mount_point() const { return mount_point_; }

 private:
  std::string mount_point_;
  std::shared_ptr<ControlXattrClient> client_;
};
