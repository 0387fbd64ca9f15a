#include "platform/standard_streams.h"

#include <fcntl.h>

#include "platform/unique_fd.h"

namespace platform {

bool SilenceStreams(std::initializer_list<int> streams) {
  UniqueFd null(open("/dev/null", O_RDWR));
  if (!null) return false;
  bool silenced = true;
  for (const int stream : streams) silenced &= dup2(null.get(), stream) >= 0;
  // A stream that was closed has just been opened, and must stay so.
  if (null.get() <= STDERR_FILENO) null.release();
  return silenced;
}

}  // namespace platform
