// The interface of a storage connector, and the exports of the plug-in that makes one.
// connectors/tests/ holds every connector to what is promised here.
#pragma once

#include <memory>
#include <string>

#include "common/aerror.h"
#include "common/host_interfaces.h"
#include "common/records.h"
#include "common/ref_object.h"

struct ILog;

// The message of an upload that the server has confirmed, and whose file it doesn't have any more.
inline constexpr char kGoneOnArrival[] = "It was sent, but is no longer on the server.";

// Bits of IProtocol_V2::GetFeature that hosts act on.
enum PT_FEATURE : unsigned long long {
  kFeatureWholeFileReads = 0x8,     // Read requests carry _READDATA::kWholeFile.
  kFeatureUploadOnCreate = 0x10,    // A file created empty is written to the server at once.
  kFeatureProbeWritable = 0x20,     // A folder's first new file tells whether it takes any.
  kFeatureTrueTimes = 0x40,         // Time texts name the true instant, not the local wall clock.
  kFeatureServerTimes = 0x100,      // The server keeps its own times; listings may round them.
  kFeatureReportsChanges = 0x200,   // Calls the change sink, so a folder is listed only once.
  kFeatureSkipEmptyUpload = 0x400,  // A zero-byte file closes without an upload.
  kFeatureLocalTimes = 0x800,       // Times are local wall-clock times.
  kFeatureLaggingListing = 0x2000,  // Listings lag behind the connector's own writes.
  kFeatureAsyncListing = 0x4000,    // Can list folders in the background, into the change sink.
  kFeaturePathIds = 0x8000,         // An item's id is its parent's id, "/" and its name.
  kFeatureStoredPathIds = 0x10000,  // Ids are stored paths: they end in the item's name.
};

// Every call may come from any thread, several at once, and may throw an AERROR.
// `msg` may be null; a text left there is the server's own word on a failure and goes back through
// FreeMsg. Calls with `buf` and `len` follow the buffer convention (text_result.h).
// The order of the operations is part of the plug-in interface.
//
// Of any call these say nothing about the item:
//   RETRY        The server is there, but too busy. Who repeats the call pauses before.
//   PENDING      Nothing was sent: the call has waited for its turn for so long that somebody may
//                have changed the item. Who looks and calls again at once is the next.
//   AUTH_RETRY   It refuses a sign-in that it has taken before, which may pass. The connector tries
//                that again by itself, a minute later; till then nothing is sent.
//   AUTH_FAILED  The user has to sign in anew.
// Services may ask for pauses of minutes, which a connector makes itself. With kAttrNoLongPause in
// its record a call makes none that is longer than the connector's own (1, 2, 4, 8 s), but gets
// RETRY at once; so do, unsent, all such calls until that time is over. The mark may come back in
// the record.
struct IProtocol_V2 : IRefObject {
  virtual AERROR GetUserInfo(char* buf, int* len) = 0;
  // Either pointer may be null.
  virtual AERROR GetQuota(unsigned long long* total, unsigned long long* used) = 0;
  virtual AERROR SetQuota(unsigned long long total, unsigned long long used) = 0;
  // A static text; several types are joined by ";".
  virtual AERROR GetType(char** out) = 0;
  // Every entry reaches the sink before the call returns, unless background listing is on. Its size
  // is that of its content, asked for apart if need be: hosts never read beyond it.
  virtual AERROR GetFileList(const char* id, IFileList* sink, char** msg) = 0;
  virtual AERROR GetChanges(IFileChanges* sink, char** msg) = 0;
  // FILE_NOT_FOUND or PATH_NOT_FOUND mean "missing"; any other failure means "don't know".
  // The caller sets out->attr first: some services look files and folders up differently.
  virtual AERROR GetFileInfo(const char* id, _FS_FILE_V2* out, char** msg) = 0;

  // These three put the item into `folder` under rec->name; rec->parent names the folder it leaves.
  // On success `rec` describes it. What has the name stays (ALREADY_EXISTS) where the server can
  // see to that. With kFeaturePathIds a move replaces it, unless `rec` has kAttrMustBeNew. RETRY,
  // also of Delete and Upload: the server was too busy, or its answer was lost. It may have been
  // carried out, or somebody may save the file meanwhile, so who repeats it looks first. PENDING:
  // nothing was changed, as that look had become too old; after another it can be repeated at once.
  virtual AERROR Rename(const char* id, const char* folder, _FS_FILE_V2* rec, char** msg) = 0;
  virtual AERROR Move(const char* id, const char* folder, _FS_FILE_V2* rec, char** msg) = 0;
  virtual AERROR MoveDir(const char* id, const char* folder, _FS_FILE_V2* rec, char** msg) = 0;
  // The name goes in, id and times come out.
  virtual AERROR CreateDirectory(const char* parent, _FS_FILE_V2* rec, char** msg) = 0;
  // These two use rec's id, attr, parent and ctx. DIR_NOT_EMPTY for a folder with unlisted items.
  virtual AERROR Delete(_FS_FILE_V2* rec, char** msg) = 0;
  virtual AERROR DeleteDirectory(_FS_FILE_V2* rec, char** msg) = 0;

  // Returns when the range is delivered or has failed. READ_CANCELED: the handle was closed.
  // TIMEDOUT: the line broke, or led nowhere; nobody has repeated it yet.
  virtual AERROR Read(const char* id, long long offset, long long length,
                      std::shared_ptr<_FS_HANDLE> handle, IFetchCallback* sink, char** msg) = 0;
  // Sends rec->size bytes, read in order, until the handle is closed or a read fails: over rec->id,
  // or as a new file. Where ids aren't paths, that replaces no other: ALREADY_EXISTS comes with the
  // id of what has the name. On success `rec` is the server's item.
  virtual AERROR Upload(const char* parent, std::shared_ptr<_FS_HANDLE> handle, ICacheIO* source,
                        _FS_FILE_V2* rec, UPLOAD_FLAG flag, char** msg) = 0;
  // An empty text leaves that time alone. NOT_SUPPORTED: the service keeps its own times.
  virtual AERROR SetFileTime(const char* id, const char* ctime, const char* atime,
                             const char* mtime, _FS_FILE_V2* out, char** msg) = 0;

  virtual AERROR SetOpt(const char* key, const char* value) = 0;
  virtual AERROR GetCredential(char* buf, int* len) = 0;
  virtual unsigned long long GetFeature() = 0;
  virtual void FreeMsg(char* text) = 0;
  // Signs in. MULTI_FACTOR_REQUIRED: connect again with the code as the value "passphrase".
  virtual AERROR Connect(IProtocolAuth* auth, const char* sign_in_json) = 0;
  virtual AERROR GetIdentifier(char* buf, int* len) = 0;
  virtual AERROR GetRootID(char* buf, int* len) = 0;
  virtual std::string GetPID() = 0;
  virtual AERROR SetChangesCallback(IFileChanges* sink) = 0;
  virtual AERROR SetLocalConfiguration(ILocalConfiguration* configuration) = 0;
  // NOT_SUPPORTED when the service has no links, also for a null record.
  virtual AERROR GetShareableLink(_FS_FILE_V2* rec, std::string& link) = 0;

 protected:
  ~IProtocol_V2() = default;
};

// The answer of a plug-in's GetAuthType.
enum PT_AUTH : int { kAuthNone = 0, kAuthOAuth1 = 1, kAuthOAuth2 = 2, kAuthForm = 4 };

// The types of a plug-in's exports, which hosts look up by these names.
namespace plugin_abi {
using GetProtocol = bool(IProtocolManager* manager, IProtocol_V2** out);
using GetSupportProtocol = void(char** out);  // Types joined by ";"; goes back through FreeP.
using FreeP = void(void* text);
using GetAuthType = int();
using GetAuthFields = int(char* buf, int* len);
// In its place, from a library that serves types with different forms.
using GetAuthFieldsForType = int(const char* type, char* buf, int* len);
using GetOptFields = int(char* buf, int* len);
using BindLogger = bool(ILog* log);
using UnbindLogger = void();
using LibraryVersion = int();
}  // namespace plugin_abi
