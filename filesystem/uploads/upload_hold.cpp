#include "filesystem/uploads/upload_hold.h"

#include "filesystem/uploads/file_upload.h"

namespace {

thread_local const UploadHold* t_innermost = nullptr;

}  // namespace

UploadHold::UploadHold(FileUpload& node) : node_(node), outer_(t_innermost) {
  t_innermost = this;
  node_.jobs().Hold();
}

UploadHold::~UploadHold() {
  t_innermost = outer_;
  node_.jobs().Release();
}

int UploadHold::CountOnThisThread(const FileUpload& node) {
  int count = 0;
  for (const UploadHold* hold = t_innermost; hold; hold = hold->outer_) {
    count += &hold->node_ == &node;
  }
  return count;
}
