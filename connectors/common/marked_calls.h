#pragma once

#include "common/http/host_call.h"
#include "common/records.h"

// What a plug-in makes of its connector's class: each call of the host's becomes a HostCall. The
// class itself need not know of kAttrNoLongPause, nor that a change may not pause, nor how to tell
// who waits that the service stays busy.
template <class Class>
class MarkedCalls final : public Class {
 public:
  using Class::Class;

  AERROR GetFileList(const char* id, IFileList* sink, char** msg) override {
    const HostCall host{HostCall::Terms()};
    return host.OrBusy(Class::GetFileList(id, sink, msg));
  }
  AERROR GetFileInfo(const char* id, _FS_FILE_V2* out, char** msg) override {
    return Make(out, {}, [&] { return Class::GetFileInfo(id, out, msg); });
  }
  AERROR Rename(const char* id, const char* folder, _FS_FILE_V2* record, char** msg) override {
    const auto rename = [&] { return Class::Rename(id, folder, record, msg); };
    return HostCall::OrGoneBack(Make(record, TermsOfMove(record), rename));
  }
  AERROR Move(const char* id, const char* folder, _FS_FILE_V2* record, char** msg) override {
    const auto move = [&] { return Class::Move(id, folder, record, msg); };
    return HostCall::OrGoneBack(Make(record, TermsOfMove(record), move));
  }
  AERROR MoveDir(const char* id, const char* folder, _FS_FILE_V2* record, char** msg) override {
    return Make(record, {}, [&] { return Class::MoveDir(id, folder, record, msg); });
  }
  AERROR CreateDirectory(const char* parent, _FS_FILE_V2* record, char** msg) override {
    return Make(record, {}, [&] { return Class::CreateDirectory(parent, record, msg); });
  }
  AERROR Delete(_FS_FILE_V2* record, char** msg) override {
    const auto remove = [&] { return Class::Delete(record, msg); };
    return HostCall::OrGoneBack(Make(record, {.file = record, .has_looked = true}, remove));
  }
  AERROR DeleteDirectory(_FS_FILE_V2* record, char** msg) override {
    return Make(record, {}, [&] { return Class::DeleteDirectory(record, msg); });
  }
  AERROR Upload(const char* parent, std::shared_ptr<_FS_HANDLE> handle, ICacheIO* source,
                _FS_FILE_V2* record, UPLOAD_FLAG flag, char** msg) override {
    const bool has_path = Class::GetFeature() & (kFeaturePathIds | kFeatureStoredPathIds);
    const bool replaces = record && (has_path || !record->id.empty());
    const HostCall host(
        {.file = record, .has_looked = flag == UPLOAD_FLAG::kFileSystem && replaces});
    return HostCall::OrGoneBack(
        Class::Upload(parent, std::move(handle), source, record, flag, msg));
  }

 private:
  static bool IsMarked(const _FS_FILE_V2* record) {
    return record && record->attr & kAttrNoLongPause;
  }

  // Not all other hosts repeat a move. And that of a folder may take thousands of requests, and
  // begins with what it can't lose.
  static HostCall::Terms TermsOfMove(const _FS_FILE_V2* record) {
    return {.file = record, .has_looked = IsMarked(record) && !(record->attr & kAttrFolder)};
  }

  template <class Call>
  static AERROR Make(_FS_FILE_V2* record, HostCall::Terms terms, Call call) {
    terms.is_in_haste = IsMarked(record);
    const HostCall host(terms);
    if (!terms.is_in_haste) return call();
    record->attr &= ~kAttrNoLongPause;
    const AERROR result = host.OrBusy(call());
    if (result != AERROR::SUCCESS) record->attr |= kAttrNoLongPause;  // For the next attempt.
    return result;
  }
};
