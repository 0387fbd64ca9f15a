// A told size is a claim; what arrives is the truth. Hosts end a file where its record says, so a
// wrong size cuts copies short, and the original is deleted after a move. A connector whose service
// may tell one wraps its class where it makes its plug-in, and has nothing else to do:
//
//   TESSARA_PLUGIN(SizedFiles<BOX::Box>)
//
// Where the service tells none at all, the connector gives its records kUntoldSize.
#pragma once

#include <condition_variable>
#include <functional>
#include <map>
#include <memory>
#include <mutex>
#include <string>
#include <utility>
#include <vector>

#include "common/host_interfaces.h"
#include "connectors/common/true_sizes.h"

inline constexpr long long kUntoldSize = -1;

// Compares what a service tells of its files with what their reads give. Thread-safe.
class SizeCheck {
 public:
  // Reads the first `length` bytes of a file, or all of it for 0.
  using Reader =
      std::function<AERROR(const std::string& id, long long length, IFetchCallback& sink)>;

  // `doubts_unread`, where wrong sizes are common: a look-up asks also files that nobody has read
  // yet, and an upload's record is looked at too.
  SizeCheck(bool doubts_unread, Reader reader)
      : doubts_unread_(doubts_unread), reader_(std::move(reader)) {}

  // Hands a listing on to `sink` with the sizes that are known, and the untold ones at its end.
  class Listing final : public IFileList {
   public:
    Listing(SizeCheck& check, IFileList& sink) : check_(check), sink_(sink) {}
    AERROR AddFile(const _FS_FILE_V2* record) override;
    AERROR Finish();

   private:
    SizeCheck& check_;
    IFileList& sink_;
    std::vector<_FS_FILE_V2> untold_;
  };

  // Gives a record from a look-up its true size. Asks the file itself only where the last read gave
  // another, or none is told.
  AERROR Correct(_FS_FILE_V2& record);

  // Runs `download` with a sink that hears how long the file is, and sees to it that `sink` does.
  AERROR Read(const std::string& id, IFetchCallback& sink,
              const std::function<AERROR(IFetchCallback& sink)>& download);

  // What was read of it says nothing about the version that comes.
  void ForgetRead(const std::string& id) { sizes_.ForgetRead(id); }
  // The service may tell another size of what it has just been sent.
  void CorrectStored(_FS_FILE_V2& record, long long sent);

 private:
  bool TakeKnown(_FS_FILE_V2& record) const;
  AERROR Measure(const std::string& id, long long* size);
  // Who opens a file mostly reads it at once, and that tells as well.
  void AwaitReads(const std::string& id);

  const bool doubts_unread_;
  const Reader reader_;
  TrueSizes sizes_;

  std::mutex mutex_;  // guards the reads
  std::condition_variable read_has_told_;
  std::map<std::string, int> silent_reads_;  // that have yet to tell how long the file is
};

template <class Class>
class SizedFiles : public Class {
 public:
  using Class::Class;

  AERROR GetFileList(const char* id, IFileList* sink, char** msg) override {
    if (!sink) return Class::GetFileList(id, sink, msg);
    SizeCheck::Listing listing(check_, *sink);
    const AERROR result = Class::GetFileList(id, &listing, msg);
    return result == AERROR::SUCCESS ? listing.Finish() : result;
  }

  AERROR GetFileInfo(const char* id, _FS_FILE_V2* out, char** msg) override {
    const AERROR result = Class::GetFileInfo(id, out, msg);
    return result == AERROR::SUCCESS ? check_.Correct(*out) : result;
  }

  AERROR Read(const char* id, long long offset, long long length,
              std::shared_ptr<_FS_HANDLE> handle, IFetchCallback* sink, char** msg) override {
    if (!id || !sink) return Class::Read(id, offset, length, std::move(handle), sink, msg);
    return check_.Read(id, *sink, [&](IFetchCallback& heard) {
      return Class::Read(id, offset, length, handle, &heard, msg);
    });
  }

  AERROR Upload(const char* parent, std::shared_ptr<_FS_HANDLE> handle, ICacheIO* source,
                _FS_FILE_V2* record, UPLOAD_FLAG flag, char** msg) override {
    if (!record) return Class::Upload(parent, std::move(handle), source, record, flag, msg);
    const long long sent = record->size;
    check_.ForgetRead(record->id);
    const AERROR result = Class::Upload(parent, std::move(handle), source, record, flag, msg);
    if (result == AERROR::SUCCESS) check_.CorrectStored(*record, sent);
    return result;
  }

 private:
  // A class says `static constexpr bool kMisstatesSizes = true` when wrong sizes are common.
  static constexpr bool kDoubtsUnread = requires { Class::kMisstatesSizes; };

  SizeCheck check_{
      kDoubtsUnread, [this](const std::string& id, long long length, IFetchCallback& sink) {
        return Class::Read(id.c_str(), 0, length, std::make_shared<_FS_HANDLE>(), &sink, nullptr);
      }};
};
