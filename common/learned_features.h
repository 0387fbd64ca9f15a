#pragma once

// Bits of IProtocol_V2::GetFeature that a connector learns from its server, so that they may change
// while a drive is mounted. Those that stay are in protocol.h.

// The sign-in is refused. Every call answers AUTH_FAILED, and nothing is sent until the user has
// signed in again.
inline constexpr unsigned long long kFeatureSignInRefused = 0x80000;
// What a move replaces is deleted, with the shares and versions that hang on it. An upload over the
// file keeps them.
inline constexpr unsigned long long kFeatureMoveDropsReplaced = 0x100000;
// Bytes have just moved to or from the server: if it answers nothing, it is busy, and not silent.
inline constexpr unsigned long long kFeatureLineMoves = 0x400000;
// A download doesn't tell the file's time and size, as it does from most such servers.
inline constexpr unsigned long long kFeatureDownloadsTellLess = 0x800000;
