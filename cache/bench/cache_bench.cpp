// Prints what a cold file of 256 MiB costs three kinds of reader, with a source that answers after
// 0, 1 and 20 ms and then delivers at the speed of memory.
//
//   build/tests/cache_bench [folder for the cache files]
#include <chrono>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <filesystem>
#include <optional>
#include <string>

#include "cache/cache.h"
#include "cache/tests/fake_source.h"
#include "common/scope_exit.h"

namespace cache {
namespace {

constexpr long long kFileSize = 256 * kMiB;
constexpr long long kLimit = 4096 * kMiB;
constexpr long long kBlock = 4 * kKiB;

struct Reader {
  const char* name;
  long long reads;
  long long length;
  long long step;  // From one read to the next, wrapping round at the end of the file.
};

constexpr Reader kReaders[] = {
    {"sequential, 128 KiB", kFileSize / (128 * kKiB), 128 * kKiB, 128 * kKiB},
    {"strided, 4 of 64 KiB", kFileSize / (64 * kKiB), kBlock, 64 * kKiB},
    {"strided, 4 KiB of 1 MiB", kFileSize / kMiB, kBlock, kMiB},
    {"random, 3 x 4 KiB", 3, kBlock, 40503 * kBlock},
    {"random, 1000 x 4 KiB", 1000, kBlock, 40503 * kBlock},
};

// The seconds it took, or nothing when a read failed or gave wrong bytes.
std::optional<double> TimeReads(ICacheObj& object, FakeSource& source, const Reader& reader) {
  const auto content = source.content();
  std::string buffer(reader.length, '\0');
  const auto began = std::chrono::steady_clock::now();
  for (long long i = 0; i < reader.reads; ++i) {
    _READDATA request = {.buffer = buffer.data(),
                         .offset = i * reader.step % kFileSize,
                         .length = reader.length,
                         .fetch = &source};
    if (object.Read(&request) != AERROR::SUCCESS ||
        content->compare(request.offset, reader.length, buffer, 0, request.done) != 0) {
      return std::nullopt;
    }
  }
  return std::chrono::duration<double>(std::chrono::steady_clock::now() - began).count();
}

// Each row has a cache of its own, which knows nothing of the link yet.
bool PrintRow(const std::string& folder, FakeSource& source, const Reader& reader, int delay_ms) {
  ICache_V2* cache = nullptr;
  if (InitCache(folder.c_str(), kLimit, &cache) != AERROR::SUCCESS) return false;
  const ScopeExit release([&] { ReleaseCache(folder.c_str()); });
  source.SetDelay(std::chrono::milliseconds(delay_ms));
  const size_t requests_before = source.requests().size();
  const long long bytes_before = source.bytes_requested();

  const auto object = cache->Open("file", kCacheRead, kFileSize, &source);
  const auto cold = TimeReads(*object, source, reader);
  const auto warm = TimeReads(*object, source, reader);
  if (!cold || !warm) return false;
  const double mib_read = static_cast<double>(reader.reads * reader.length) / kMiB;
  std::printf("%-24s %5d %8.3f %8.1f %9zu %12.2f %9.3f\n", reader.name, delay_ms, *cold,
              mib_read / *cold, source.requests().size() - requests_before,
              static_cast<double>(source.bytes_requested() - bytes_before) / kMiB, *warm);
  return true;
}

std::string NumberedBytes() {
  std::string bytes(kFileSize, '\0');
  for (long long at = 0; at < kFileSize; at += sizeof at) std::memcpy(&bytes[at], &at, sizeof at);
  return bytes;
}

bool PrintTable(const std::string& folder) {
  IAsyncQ* queue = nullptr;
  InitAsyncQ(4, &queue, 2);
  const auto data_queue = ShareRefObject(queue);
  if (!Cache_BindDataAsyncQ(queue)) return false;
  const ScopeExit unbind(Cache_UnbindDataAsyncQ);

  FakeSource source(NumberedBytes());
  std::printf("%-24s %5s %8s %8s %9s %12s %9s\n", "reader", "ms", "seconds", "MiB/s", "requests",
              "MiB fetched", "again, s");
  for (const int delay_ms : {0, 1, 20}) {
    for (const Reader& reader : kReaders) {
      if (!PrintRow(folder, source, reader, delay_ms)) return false;
    }
  }
  return true;
}

}  // namespace
}  // namespace cache

int main(int argc, char** argv) {
  const std::string folder = argc > 1 ? argv[1] : std::filesystem::temp_directory_path().string();
  if (cache::PrintTable(folder)) return EXIT_SUCCESS;
  std::fprintf(stderr, "Reading through a cache in %s failed\n", folder.c_str());
  return EXIT_FAILURE;
}
