#pragma once

#include "common/http/backoff.h"
#include "common/records.h"

// What a plug-in makes of its connector's class, which need not know of kAttrNoLongPause, nor that
// a change may not pause (see FreshLook), nor how to tell who waits that the service stays busy.
template <class Class>
class MarkedCalls final : public Class {
 public:
  using Class::Class;

  AERROR GetFileList(const char* id, IFileList* sink, char** msg) override {
    return TellIfBusy([&] { return Class::GetFileList(id, sink, msg); });
  }
  AERROR GetFileInfo(const char* id, _FS_FILE_V2* out, char** msg) override {
    return Heed(out, [&] { return Class::GetFileInfo(id, out, msg); });
  }
  AERROR Rename(const char* id, const char* folder, _FS_FILE_V2* record, char** msg) override {
    const FreshLook look(IsMarkedFile(record), record);  // Not all other hosts repeat a move.
    return FreshLook::ForHost(Heed(record, [&] { return Class::Rename(id, folder, record, msg); }));
  }
  AERROR Move(const char* id, const char* folder, _FS_FILE_V2* record, char** msg) override {
    const FreshLook look(IsMarkedFile(record), record);
    return FreshLook::ForHost(Heed(record, [&] { return Class::Move(id, folder, record, msg); }));
  }
  AERROR MoveDir(const char* id, const char* folder, _FS_FILE_V2* record, char** msg) override {
    return Heed(record, [&] { return Class::MoveDir(id, folder, record, msg); });
  }
  AERROR CreateDirectory(const char* parent, _FS_FILE_V2* record, char** msg) override {
    return Heed(record, [&] { return Class::CreateDirectory(parent, record, msg); });
  }
  AERROR Delete(_FS_FILE_V2* record, char** msg) override {
    const FreshLook look(true, record);
    return FreshLook::ForHost(Heed(record, [&] { return Class::Delete(record, msg); }));
  }
  AERROR DeleteDirectory(_FS_FILE_V2* record, char** msg) override {
    return Heed(record, [&] { return Class::DeleteDirectory(record, msg); });
  }
  AERROR Upload(const char* parent, std::shared_ptr<_FS_HANDLE> handle, ICacheIO* source,
                _FS_FILE_V2* record, UPLOAD_FLAG flag, char** msg) override {
    const bool has_path = Class::GetFeature() & (kFeaturePathIds | kFeatureStoredPathIds);
    const bool replaces = record && (has_path || !record->id.empty());
    const FreshLook look(flag == UPLOAD_FLAG::kFileSystem && replaces, record);
    return FreshLook::ForHost(Class::Upload(parent, std::move(handle), source, record, flag, msg));
  }

 private:
  static bool IsMarked(const _FS_FILE_V2* record) {
    return record && record->attr & kAttrNoLongPause;
  }

  // A folder's move may take thousands of requests, and begins with what it can't lose.
  static bool IsMarkedFile(const _FS_FILE_V2* record) {
    return IsMarked(record) && !(record->attr & kAttrFolder);
  }

  template <class Call>
  static AERROR TellIfBusy(Call call) {
    StayedBusy::Note(false);
    const AERROR result = call();
    const bool is_vague =
        result == AERROR::FAILED || result == AERROR::TIMEDOUT || result == AERROR::CAN_NOT_MAKE;
    return is_vague && StayedBusy::Is() ? AERROR::RETRY : result;
  }

  template <class Call>
  static AERROR Heed(_FS_FILE_V2* record, Call call) {
    if (!IsMarked(record)) return call();
    record->attr &= ~kAttrNoLongPause;
    const NoLongPause no_long_pause(true);
    const AERROR result = TellIfBusy(call);
    if (result != AERROR::SUCCESS) record->attr |= kAttrNoLongPause;  // For the next attempt.
    return result;
  }
};
