// The block cache library: the content of a drive's files on the local disk, fetched as it is read.
// Every call may come from any thread.
#pragma once

#include <memory>
#include <string>

#include <functional>
#include "common/aerror.h"
#include "common/fs_event.h"
#include "common/host_interfaces.h"
#include "common/records.h"
#include "platform/export.h"
#include "platform/logger.h"
#include "taskq/taskq.h"

// The server has all of the content, so any part may be dropped and fetched again.
inline constexpr char kCacheRead = 'r';
// Holds local changes. They are never dropped, and nothing is once the object is complete.
inline constexpr char kCacheWrite = 'w';
// Off its key, which can be opened afresh; serves its holders until it is closed and drops nothing.
inline constexpr char kCacheDetached = 'd';

// Where an object's missing bytes come from.
//
// The cache calls it on threads of its own and on the data queue, several times at once, and also
// after the read that named it has returned. It must stay alive, and must not need a lock that the
// closing thread holds, until ICacheObj::Close has returned: that waits for these calls.
struct IFetch {
  // Delivers the range to `sink` in order; closing `handle` cancels. SUCCESS says that whatever was
  // not delivered lies beyond the end of the server's copy, and the cache takes it for zeros; so a
  // download that ended early must answer FILE_READ_FAILED.
  virtual AERROR Fetch(long long offset, long long length, std::shared_ptr<_FS_HANDLE> handle,
                       IFetchCallback* sink) = 0;
  virtual std::string GetContext() = 0;

 protected:
  ~IFetch() = default;
};

// The cached content of one file. While it is closed, what can fail gives CACHE_NOT_OPENED.
struct ICacheObj {
  virtual ~ICacheObj() = default;

  // Copies the range and sets `done`, which is short only at the end of the file. Missing bytes
  // come through the request's `fetch`. A read-only object that is shorter than the `file_size` of
  // a request with a `fetch` follows the server's file to that size.
  //   FILE_READ_FAILED  bytes are missing and there is no `fetch`, or the disk can't hold them
  //   INVALID_HANDLE    the request's handle (which may be null) is closed, or is closed meanwhile
  //   TIMEDOUT          for the request's wait budget the source has brought nothing
  //   any other         the result of the fetch; the next read tries again
  virtual AERROR Read(_READDATA* request) = 0;

  // Stores the range and sets `done`; a gap before it becomes zeros. Never asks the server, and
  // goes on beyond the cache's limit. CACHE_INVALID_OPEN_MODE unless the object is writable,
  // CACHE_WRITE_FAILED when the disk is full: the size is then as before.
  virtual AERROR Write(_WRITEDATA* request) = 0;

  // Writable objects only. What is cut off is gone for good; growing adds zeros.
  virtual AERROR Truncate(long long size) = 0;

  // Fetches all that is missing, with the results of Read; TIMEDOUT when that takes longer than
  // `limit_ms`, unless that is 0. Only a writable or detached object is sure to stay complete
  // afterwards.
  virtual AERROR FillEmptySectors(IFetch* fetch, std::shared_ptr<_FS_HANDLE> handle = {},
                                  long long limit_ms = 0) = 0;

  // The same for the bytes before `end`. It is CANCEL as soon as `give_up` says so, which is asked
  // every few milliseconds and may call nothing of this object but GetCachedBytes; and TIMEDOUT by
  // the rule of Read, unless `longest_silence_ms` is 0. Without a `fetch` it only tells whether
  // they are there. CACHE_WRITE_FAILED when the disk can't hold them.
  virtual AERROR FillUpTo(long long end, IFetch* fetch, const std::function<bool()>& give_up,
                          long long longest_silence_ms = 0) = 0;

  // For who is about to read from the beginning: has as much fetched as a first read asks for, or
  // all of a small file on a distant server, and returns at once. A failure shows in that read,
  // which tries again.
  virtual void FetchHead(IFetch* fetch) = 0;

  // Nobody has the file open any more: until the next read nothing more is fetched unasked.
  virtual void EndReadAhead() = 0;

  virtual std::string GetHashIndex() = 0;  // The key.

  // Cancels the object's fetches and waits until they have ended. With `remove` the content is
  // deleted (its file is unlinked, never emptied); without, the next Open of the key goes on with
  // it.
  virtual void Close(bool remove) = 0;

  virtual long long GetFileSize() = 0;
  virtual char GetMode() = 0;
  virtual long long GetCachedBytes() = 0;  // What it takes up of the cache's limit.
  virtual bool IsComplete() = 0;           // Whether every byte can be read without a fetch.

  // For a complete, writable object: the zero-terminated path of a plain file with its content,
  // which outlives the process and keeps that path until the object is removed. Later writes go to
  // the same file; once the object is read-only, parts of it may be punched out.
  virtual bool GetCompleteFilePath(char* buffer, unsigned long capacity) = 0;

  // While the answer lives, what is cached can be read even if somebody deletes the cache's folder.
  // Null when that has happened already. Close ends it too.
  virtual std::shared_ptr<const void> HoldFile() = 0;
};

// The cache of one mount. Keys are any text. An object fetches only through the source that its
// latest request named, so the `fetch` of Open and SetCacheMode is not kept.
struct ICache_V2 {
  virtual long long GetLimit() = 0;

  // The object under the key, or a new one of which nothing is present yet; empty for an unknown
  // mode. An existing one is switched as by SetCacheMode, except that kCacheRead leaves a writable
  // object writable, and empties a read-only one of another size.
  virtual std::shared_ptr<ICacheObj> Open(const std::string& key, char mode, long long size,
                                          IFetch* fetch) = 0;

  // Forgets the object, after its own Close. Always 0.
  virtual int Close(std::shared_ptr<ICacheObj> object) = 0;

  // Moves the object known as `index`, also a detached one, to `new_key`. An object that is there
  // already is closed and deleted. CACHE_NOT_OPENED for an unknown index. `name` is for the log.
  virtual AERROR Rehash(const std::string& index, const std::string& new_key,
                        const std::string& name) = 0;

  // kCacheWrite: keeps the content. A larger `size` adds zeros, so tell a read-only object first
  //   when the server's file has grown. A smaller one does not shrink what is writable already.
  // kCacheRead: says that the server has this content, with this size. Never with unsent changes!
  // kCacheDetached: cancels the fetches and waits for them. The object stays writable or read-only
  //   and can still be switched between the two.
  // INVALID_PARAMETER for an empty object, CACHE_INVALID_OPEN_MODE for an unknown mode.
  virtual AERROR SetCacheMode(std::shared_ptr<ICacheObj> object, char mode, long long size,
                              IFetch* fetch) = 0;

  // Who is told, once for each crossing, that the cache reached its limit or that its disk is
  // nearly full. The sink is called on a thread of the cache and dropped by ReleaseCache.
  virtual void SetFSEventInformation(std::shared_ptr<IFSEvent> sink,
                                     const std::string& volume_name) = 0;

 protected:
  ~ICache_V2() = default;
};

// The cache in `folder`, which must exist; the same one until ReleaseCache. `limit` is in bytes.
TS_EXPORT AERROR InitCache(const char* folder, unsigned long long limit, ICache_V2** out);

// Closes every object and ends the cache's threads. Files with unsent content stay. Always SUCCESS.
TS_EXPORT AERROR ReleaseCache(const char* folder);

// A null argument changes nothing and gives false. What is bound stays the binder's. Read-ahead
// runs on the data queue.
TS_EXPORT bool Cache_BindLogger(ILog* log);
TS_EXPORT bool Cache_BindDataAsyncQ(IAsyncQ* queue);
TS_EXPORT bool Cache_BindMetaAsyncQ(IAsyncQ* queue);
TS_EXPORT void Cache_UnbindLogger();
TS_EXPORT void Cache_UnbindDataAsyncQ();
TS_EXPORT void Cache_UnbindMetaAsyncQ();
