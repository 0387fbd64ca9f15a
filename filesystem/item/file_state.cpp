#include "filesystem/item/file_state.h"

const char* FileState::GetUploadStateStr() const {
  switch (GetUploadState()) {
    case UPLOAD_STATE::NONE:
      return "NONE";
    case UPLOAD_STATE::WAITING:
      return "WAITING";
    case UPLOAD_STATE::UPLOADING:
      return "UPLOADING";
    case UPLOAD_STATE::BUFFERED:
      return "BUFFERED";
    case UPLOAD_STATE::UPLOADED:
      return "UPLOADED";
    case UPLOAD_STATE::FAILED:
      return "FAILED";
  }
  return "";
}
