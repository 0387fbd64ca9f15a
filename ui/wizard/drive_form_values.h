// All that the user enters for a drive. The text forms hide what may be a secret.
#pragma once

#include "ui/protocols/form_values.h"

namespace ui {

inline constexpr char kNetworkDrive[] = "network drive", kLocalDrive[] = "local drive";
inline constexpr char kTeamPrefix[] = "TEAM_";  // Of a team drive's stored name.

struct MountOptions {
  QString toString() const;
  bool operator==(const MountOptions&) const = default;

  QString mountType = kNetworkDrive;
  QString mountPath = "Auto";
  qint64 autoConnect = 0;  // Never, at the system's start, at log-in.
  bool backgroundUpload = true;
  bool onthefly = false;
  bool writable = true;
  bool noDelayedListing = true;
  bool supportDesktopIni = false;
  bool removable = false;
  bool global = false;
  bool asHidden = false;
  bool preventOfficeTemp = false;
  bool preventHwpTemp = false;
  bool allowUploadTmp = false;
  bool useFileProvider = false;
};

// The options that a record holds as they are, under that key. filesystem/file_system_api.h says
// what the drive makes of most; the controls are in ui/screens/wizard/MountSections.qml.
struct MountSwitch {
  const char* key;
  const char* name;
  bool MountOptions::*field;
};
inline constexpr MountSwitch kMountSwitches[] = {
    {"no_delayed_listing", "noDelayedListing", &MountOptions::noDelayedListing},
    {"support_desktop_ini", "supportDesktopIni", &MountOptions::supportDesktopIni},
    {"removable", "removable", &MountOptions::removable},
    {"global", "global", &MountOptions::global},
    {"as_hidden", "asHidden", &MountOptions::asHidden},
    {"prevent_office_temp", "preventOfficeTemp", &MountOptions::preventOfficeTemp},
    {"prevent_hwp_temp", "preventHwpTemp", &MountOptions::preventHwpTemp},
    {"allow_upload_tmp", "allowUploadTmp", &MountOptions::allowUploadTmp},
    {"use_fileprovider", "useFileProvider", &MountOptions::useFileProvider}};

struct ProxySettings {
  static constexpr char kSystem[] = "default", kNone[] = "No proxy";
  static constexpr char kHttp[] = "HTTP with TUNNEL", kSocks5[] = "SOCKS5";

  QString storedType() const { return type.isEmpty() ? kNone : type; }
  QString toString() const;
  bool operator==(const ProxySettings&) const = default;

  QString type;  // Empty while none is chosen.
  QString host;
  qint64 port = 0;
  QString user;
  QString password;
  // "None" was chosen. Else the environment's proxy counts, which may be the only way out.
  bool direct = false;
};

struct DriveFormValues {
  QString toString() const;
  bool operator==(const DriveFormValues&) const = default;

  QString name;  // Without a team drive's prefix.
  QString colorName = "blue";
  std::optional<QString> type;
  QString remoteRoot;  // The id of the folder that the drive shows,
  QString remotePath;  // and its path.
  bool localItem = false;
  bool saveAuth = true;
  bool useTeamAdminCredentials = false;
  MountOptions mount;
  ProxySettings proxy;
  FormValues auth;
  FormValues options;
};

}  // namespace ui
