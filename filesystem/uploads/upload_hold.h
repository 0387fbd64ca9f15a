#pragma once

class FileUpload;

// While it lives, no upload or time push of the node, or of any file below it, starts; those that
// run go on. Whoever changes a file's content, name or existence takes one and then calls
// WaitIfUploading: without it, the close that the kernel delivers late could start an upload in the
// middle of the change. The holding thread's own UploadNow is let through.
//
// Never wait for queued uploads to finish while holding one. The node must outlive it.
class UploadHold {
 public:
  explicit UploadHold(FileUpload& node);
  UploadHold(const UploadHold&) = delete;
  UploadHold& operator=(const UploadHold&) = delete;
  ~UploadHold();

  static int CountOnThisThread(const FileUpload& node);

 private:
  FileUpload& node_;
  const UploadHold* const outer_;  // The one that this thread took before.
};
