// Keeping the spool under its cap. It counts the files at the top level, without the intents, and
// the bytes that are promised to writes under way.
#pragma once

#include <string>

namespace tsspool {

bool HasRoom(const std::string& dir, long long need, long long cap);
// The same, and a positive `need` is then reserved: hand it to exactly one Write or RoomClaim.
[[nodiscard]] bool ReserveRoom(const std::string& dir, long long need, long long cap);
long long ReservedBytes();

// Entries that are being uploaded again are about to go, so their bytes count as free meanwhile.
void BeginResume(long long bytes);
void EndResume(long long bytes);
long long ResumeCreditBytes();

// Counts the versions that the spool could not take.
void NoteRefusal();
long long RefusalCount();

// Owns a reservation, and gives it back at its end.
class RoomClaim {
 public:
  explicit RoomClaim(long long bytes) : bytes_(bytes > 0 ? bytes : 0) {}
  RoomClaim(const RoomClaim&) = delete;
  RoomClaim& operator=(const RoomClaim&) = delete;
  ~RoomClaim();

  // From now on the claim and this growing file count once, with the larger of their sizes.
  void Bind(const std::string& partial);
  // Renames the finished file and gives the reservation back in one step: no room test finds the
  // bytes under neither name. False with errno set.
  [[nodiscard]] bool RenameAndRelease(const std::string& partial, const std::string& payload);

 private:
  void ReleaseLocked();

  long long bytes_;
  std::string path_;
};

}  // namespace tsspool
