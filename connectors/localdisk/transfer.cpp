#include <fcntl.h>
#include <sys/stat.h>

#include <algorithm>

#include "common/log.h"
#include "common/path.h"
#include "common/rfc3339.h"
#include "connectors/localdisk/items.h"
#include "connectors/localdisk/local_disk.h"
#include "connectors/localdisk/upload_target.h"
#include "platform/disk.h"

namespace LOCALDISK {
namespace {

std::unique_ptr<char[]> PieceBuffer(long long length) {
  return std::make_unique_for_overwrite<char[]>(std::min(length, kFetchPieceSize));
}

void ReportProgress(const _FS_HANDLE& handle, long long total, long long done) {
  if (handle.progress) handle.progress(total, done, 0, handle.progress_context);
}

AERROR CopyFromSource(ICacheIO& source, const std::shared_ptr<_FS_HANDLE>& handle, long long size,
                      int file) {
  const auto buffer = PieceBuffer(size);
  for (long long done = 0; done < size;) {
    if (!handle->IsOpened()) return AERROR::UPLOAD_CANCELED;
    _READDATA piece{.buffer = buffer.get(),
                    .offset = done,
                    .length = std::min(size - done, kFetchPieceSize),
                    .handle = handle,
                    .file_size = size};
    const bool has_read = source.Read(&piece) == AERROR::SUCCESS && piece.done > 0;
    handle->position = done + piece.done;
    if (!has_read) return handle->IsOpened() ? AERROR::FAILED : AERROR::UPLOAD_CANCELED;
    if (platform::WriteAt(file, buffer.get(), piece.done, done) != 0)
      return AERROR::FILE_WRITE_FAILED;
    done += piece.done;
    ReportProgress(*handle, size, done);
  }
  return AERROR::SUCCESS;
}

}  // namespace

AERROR LocalDisk::Read(const char* id, long long offset, long long length,
                       std::shared_ptr<_FS_HANDLE> handle, IFetchCallback* sink, char**) {
  if (!id || !handle || !sink || offset < 0 || length < 0) return AERROR::INVALID_PARAMETER;
  const Place item = ReachFile(GetPath(id));
  if (item.path.empty()) return LookUpError(errno);
  // Without O_NONBLOCK, opening a pipe would wait for its writer.
  const platform::UniqueFd file(open(item.path.c_str(), O_RDONLY | O_NONBLOCK | O_CLOEXEC));
  struct stat status;
  if (!file || fstat(file.get(), &status) != 0) return LookUpError(errno);
  if (S_ISDIR(status.st_mode)) return AERROR::ACCESS_DENIED;  // A link that is shown as a file.
  sink->FetchTime(TimeToRFC3339(status.st_mtime));
  if (S_ISREG(status.st_mode)) sink->FetchVersion(status.st_size, "");
  const auto buffer = PieceBuffer(length);
  for (long long done = 0; done < length;) {
    if (!handle->IsOpened()) return AERROR::READ_CANCELED;
    const long long count = platform::ReadAt(
        file.get(), buffer.get(), std::min(length - done, kFetchPieceSize), offset + done);
    if (count < 0) return AERROR::FILE_READ_FAILED;
    if (count == 0) break;
    if (const AERROR result = sink->FetchWrite(offset + done, buffer.get(), count, nullptr)) {
      return result;
    }
    done += count;
    ReportProgress(*handle, length, done);
  }
  return AERROR::SUCCESS;
}

AERROR LocalDisk::Upload(const char* parent, std::shared_ptr<_FS_HANDLE> handle, ICacheIO* source,
                         _FS_FILE_V2* record, UPLOAD_FLAG flag, char**) {
  if (!parent || !handle || !source || !record || record->size < 0)
    return AERROR::INVALID_PARAMETER;
  if (!IsPlainName(record->name)) return AERROR::INVALID_NAME;
  TS_LOG(MESSAGE, kLogProtocol, "Upload %s/%s", parent, record->name.c_str());
  const Place place = Reach(JoinPath(GetPath(parent), record->name));
  if (place.path.empty()) return LookUpError(errno);
  UploadTarget target;
  if (const int error = target.Open(place.path, flag == UPLOAD_FLAG::kNewName)) {
    return error == EEXIST ? AERROR::ALREADY_EXISTS : LookUpError(error);
  }
  if (const AERROR result = CopyFromSource(*source, handle, record->size, target.fd()))
    return result;
  if (const int error = target.Commit(record->size)) {
    return error == EEXIST ? AERROR::ALREADY_EXISTS : AERROR::FAILED;
  }
  return FillData(parent, record);
}

}  // namespace LOCALDISK
