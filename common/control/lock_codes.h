#pragma once

// What the lock server answers to a request for a lock, beside 0. The mount service passes them on
// as a "ret_code" (result_codes.h).
namespace lock_code {

inline constexpr int kPushServerError = 10001;
inline constexpr int kAlreadyLocked = 10002;
inline constexpr int kNoSuchDrive = 10003;
inline constexpr int kNotLocked = 10004;
inline constexpr int kLockedByOtherUser = 10005;
inline constexpr int kLockedOnOtherDevice = 10006;

}  // namespace lock_code
