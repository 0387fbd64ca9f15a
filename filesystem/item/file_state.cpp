#include "filesystem/item/file_state.h"

bool FileState::IsUploading() const {
  const UPLOAD_STATE state = GetUploadState();
  return state == UPLOAD_STATE::UPLOADING || state == UPLOAD_STATE::BUFFERED;
}

const char* FileState::GetStateStr(FILE_STATE state) {
  switch (state) {
    case FILE_STATE::NEW:
      return "NEW";
    case FILE_STATE::NORMAL:
      return "NORMAL";
    case FILE_STATE::DELETE_PENDING:
      return "DELETE_PENDING";
  }
  return "N/A";
}

const char* FileState::GetUploadStateStr(UPLOAD_STATE state) {
  switch (state) {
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
