#pragma once

#include "common/http/backoff.h"
#include "common/records.h"

// What a plug-in makes of its connector's class, which need not know of kAttrNoLongPause.
template <class Class>
class MarkedCalls final : public Class {
 public:
  using Class::Class;

  AERROR GetFileInfo(const char* id, _FS_FILE_V2* out, char** msg) override {
    return Heed(out, [&] { return Class::GetFileInfo(id, out, msg); });
  }
  AERROR Rename(const char* id, const char* folder, _FS_FILE_V2* record, char** msg) override {
    return Heed(record, [&] { return Class::Rename(id, folder, record, msg); });
  }
  AERROR Move(const char* id, const char* folder, _FS_FILE_V2* record, char** msg) override {
    return Heed(record, [&] { return Class::Move(id, folder, record, msg); });
  }
  AERROR MoveDir(const char* id, const char* folder, _FS_FILE_V2* record, char** msg) override {
    return Heed(record, [&] { return Class::MoveDir(id, folder, record, msg); });
  }
  AERROR CreateDirectory(const char* parent, _FS_FILE_V2* record, char** msg) override {
    return Heed(record, [&] { return Class::CreateDirectory(parent, record, msg); });
  }
  AERROR Delete(_FS_FILE_V2* record, char** msg) override {
    return Heed(record, [&] { return Class::Delete(record, msg); });
  }
  AERROR DeleteDirectory(_FS_FILE_V2* record, char** msg) override {
    return Heed(record, [&] { return Class::DeleteDirectory(record, msg); });
  }

 private:
  template <class Call>
  static AERROR Heed(_FS_FILE_V2* record, Call call) {
    if (!record || !(record->attr & kAttrNoLongPause)) return call();
    record->attr &= ~kAttrNoLongPause;
    const NoLongPause no_long_pause(true);
    const AERROR result = call();
    if (result != AERROR::SUCCESS) record->attr |= kAttrNoLongPause;  // For the next attempt.
    return result;
  }
};
