#pragma once

// What the lock server answers to a request for a lock, beside 0. The mount service passes them on
// as a "ret_code" (result_codes.h). `ReasonOf` in fileview/ has a sentence for each of them, and
// `browseLockErrorText` in ui/ only for a missing drive: else ui/ tells who has locked the file.
namespace lock_code {

enum Refusal : int {
  kPushServerError = 10001,
  kAlreadyLocked = 10002,
  kNoSuchDrive = 10003,
  kNotLocked = 10004,
  kLockedByOtherUser = 10005,
  kLockedOnOtherDevice = 10006,
};

}  // namespace lock_code
