// For our addition to the MEGA SDK: an upload's source that is a function instead of a file. These
// headers have its pieces; what joins them inside the SDK is still to be written:
// - startUploadTS queues a transfer with such a source.
// - What takes transfers from the queue gets size, time and fingerprint from the source. It needs
//   no local file, and leaves local files alone at the end.
// - A transfer's slot hands the source to its file access, by set_tsfile.
// - The client's way to the disk is a TSFileSystemAccess.
#pragma once

#include <cstddef>
#include <cstdint>

namespace mega {

// Fills `buffer` with the `size` bytes at `position`: their count, or kTSReadFailed.
using TSReadCallback = size_t (*)(char* buffer, int64_t position, int64_t size, void* context);
inline constexpr size_t kTSReadFailed = static_cast<size_t>(-1);

struct TSData {
  int64_t size = 0;
  int64_t mtime = 0;
  TSReadCallback read = nullptr;
  void* context = nullptr;
};

// What a transfer gains.
struct Cacheable {
  void set_ts_data(int64_t size, int64_t mtime, TSReadCallback read, void* context) {
    ts_data = {size, mtime, read, context};
    callback_fed = true;
  }

  TSData ts_data;
  bool callback_fed = false;
};

}  // namespace mega
