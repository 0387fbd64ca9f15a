#pragma once

// The values of "ret_code" in the mount service's control protocol and of its client library.
// Some commands pass on a drive's `AERROR` instead, which is never negative.
namespace ret_code {

inline constexpr int kSuccess = 0;
inline constexpr int kFailed = -1;  // also: the storage denied the sign-in
inline constexpr int kPathNotFound = -2;
inline constexpr int kConnectFailed = -3;  // the storage, or a lock channel
inline constexpr int kAlreadyMounted = -4;
inline constexpr int kMountFailed = -5;
inline constexpr int kNoSession = -6;  // the drive's child failed, or no drive holds the path
inline constexpr int kNoAnswer = -8;
inline constexpr int kBufferTooSmall = -9;
inline constexpr int kUploadsRunning = -11;
inline constexpr int kTimedOut = -12;
inline constexpr int kSecondFactorRequired = -16;
inline constexpr int kConnectorMissing = -17;
inline constexpr int kCertificateError = -18;
inline constexpr int kNotOpen = -100;
inline constexpr int kException = -102;
inline constexpr int kBadArgument = -103;  // an incomplete record, or an unreadable reply
inline constexpr int kCacheUnusable = -105;
inline constexpr int kUnknownType = -106;
inline constexpr int kFSKitUnavailable = -110;
inline constexpr int kHelperUnreachable = -111;
inline constexpr int kExtensionBusy = -113;

// Whether the drive is off after an unmount with this answer: also when its child has ended.
constexpr bool IsOff(int unmount_code) {
  return unmount_code == kSuccess || unmount_code == kTimedOut || unmount_code == kNoSession;
}

}  // namespace ret_code
